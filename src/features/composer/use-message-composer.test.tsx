/*
 * Runs the real composer hook with a real chat store in a browser, with only the message service
 * and the device replaced, and counts what reaches the service. The first test presses "Send"
 * several times before a new drawing, for each kind of content. The second changes a group's
 * rights between recording and sending. Both read the hook's result through a variable that each
 * drawing sets anew.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { ChatConversation } from '@/chat/chat-message';
import { ChatStoreProvider } from '@/chat/store/chat-store';
import type { SendMessageInput } from '@/messaging/outgoing/message-input';
import type { MessageComposerApi } from './message-composer-api';
import { useMessageComposer } from './use-message-composer';

/**
 * Hoisted because the mock factory below is moved above the imports and needs it by then.
 */
const service = vi.hoisted(() => ({ sendMessage: vi.fn(async (_: SendMessageInput) => 'sent' as const) }));
vi.mock('@/messaging/use-message-service', () => ({ useMessageService: () => service }));
// Any device that isn't null will do: without one canSend stays false, and "ready" would never
// appear.
vi.mock('@/device/device-provider', () => ({ useOwnDevice: () => ({}), useDeviceService: () => null }));
afterEach(() => service.sendMessage.mockClear());

const photo = { id: 'p', name: 'lake.jpg', type: 'image/jpeg', size: 3, url: '' };
const anna = { id: 'c1', type: 'direct', name: 'Anna' } as ChatConversation;
const refusal = { title: '', message: '', complaint: '' };
const forwardContext = { type: 'media' as const, media: [photo], forwardCount: 1 };

test.each<[string, (composer: MessageComposerApi) => unknown, object?]>([
  ['a photo', (composer) => composer.addMedia([photo])],
  [
    'a photo that this device doesn’t have yet',
    (composer) => {
      // The photo has its place at once but arrives after 50 ms, so the first press waits for it,
      // and the other two return because one is already waiting.
      const take = () => new Promise<typeof photo>((done) => setTimeout(done, 50, photo));
      composer.addPicked({ files: [{ item: photo, take }], refusal });
    },
  ],
  ['a photo that is forwarded', () => {}, { initialData: { forwardContext }, mode: 'forward' }],
  ['a place', (composer) => composer.setLocation({ latitude: 59.3, longitude: 18, timestamp: 0 } as never)],
])('%s leaves once, however often "Send" is pressed', async (_, put, options) => {
  let composer: MessageComposerApi | undefined;
  // Made outside the component, so that each drawing passes the same array and the hook's memo
  // holds.
  const conversations = [anna];
  function Composer() {
    composer = useMessageComposer({ conversations, ...options });
    return <p>{composer.canSend ? 'ready' : 'empty'}</p>;
  }
  const screen = await render(
    <ChatStoreProvider>
      <Composer />
    </ChatStoreProvider>,
  );
  put(composer as unknown as MessageComposerApi);
  await expect.element(screen.getByText('ready')).toBeVisible();
  // Before anything is drawn anew.
  await Promise.allSettled([1, 2, 3].map(() => composer?.sendMessage()));
  await expect.element(screen.getByText('empty')).toBeVisible();
  // The composer is empty by now, so this press throws for want of content. That is expected here;
  // what counts is that the service isn't called again.
  await composer?.sendMessage().catch(() => {});
  expect(service.sendMessage).toHaveBeenCalledOnce();
});

test('a note that was recorded while the rules changed stays, and leaves once they allow it', async () => {
  let composer: MessageComposerApi | undefined;
  const own = { userId: 'me', status: 'active' };
  const choir = { id: 'c2', type: 'group', name: 'Choir', participants: [own], canSendVoiceMessages: false } as unknown as ChatConversation;
  const place = { latitude: 59.3, longitude: 18, timestamp: 0 } as never;
  function Composer({ conversation }: { conversation: ChatConversation }) {
    composer = useMessageComposer({ conversation });
    return <p>{composer.media.length ? 'ready' : 'empty'}</p>;
  }
  const at = (conversation: ChatConversation) => (
    <ChatStoreProvider>
      <Composer conversation={conversation} />
    </ChatStoreProvider>
  );
  const screen = await render(at(choir));
  composer?.addMedia([{ id: 'n', name: 'note.m4a', type: 'audio/mp4', size: 3, metadata: { waveform: [1] } }]);
  await expect.element(screen.getByText('ready')).toBeVisible();
  // The hook's sendMessage doesn't ask for the rules itself. Whoever calls it asks isRefused
  // first, as is done here.
  expect(composer?.isRefused()).toBe(true);
  await screen.rerender(at({ ...choir, canSendVoiceMessages: true }));
  // The new drawing has replaced composer, so this asks by the new rules, while the note is still
  // in the store.
  expect(composer?.isRefused()).toBe(false);
  await composer?.sendMessage();
  expect(service.sendMessage.mock.calls[0]?.[0].media).toHaveLength(1);
  // A place was being looked for while they changed.
  await screen.rerender(at({ ...choir, canSendMessages: false }));
  // A place doesn't pass through the composer's contents: sendSpecial asks for the rules itself
  // and gives false before anything is sent. The one call counted below is the note's.
  expect(await composer?.sendLocationMessage(place)).toBe(false);
  expect(service.sendMessage).toHaveBeenCalledOnce();
});
