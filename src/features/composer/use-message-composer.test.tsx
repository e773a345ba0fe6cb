import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { ChatConversation } from '@/chat/chat-message';
import { ChatStoreProvider } from '@/chat/store/chat-store';
import type { SendMessageInput } from '@/messaging/outgoing/message-input';
import type { MessageComposerApi } from './message-composer-api';
import { useMessageComposer } from './use-message-composer';

const service = vi.hoisted(() => ({ sendMessage: vi.fn(async (_: SendMessageInput) => 'sent' as const) }));
vi.mock('@/messaging/use-message-service', () => ({ useMessageService: () => service }));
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
      const take = () => new Promise<typeof photo>((done) => setTimeout(done, 50, photo));
      composer.addPicked({ files: [{ item: photo, take }], refusal });
    },
  ],
  ['a photo that is forwarded', () => {}, { initialData: { forwardContext }, mode: 'forward' }],
  ['a place', (composer) => composer.setLocation({ latitude: 59.3, longitude: 18, timestamp: 0 } as never)],
])('%s leaves once, however often "Send" is pressed', async (_, put, options) => {
  let composer: MessageComposerApi | undefined;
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
  await composer?.sendMessage().catch(() => {});
  expect(service.sendMessage).toHaveBeenCalledOnce();
});
