import { useState } from 'react';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { startEdit } from '@/chat/editing';
import { type ChatStoreApi, ChatStoreProvider, useChatStoreApi, useMessages } from '@/chat/store/chat-store';
import type { SendMessageInput } from '@/messaging/outgoing/message-input';
import { features } from '@/platform/basics/features';
import { newId } from '@/platform/basics/ids';
import { MicrophonePermissionUtil } from '@/platform/calls/microphone-permission';
import { KeyboardProvider } from '@/platform/screen/keyboard-space';
import { Kit } from '../../../test/kit';
import { MessageInputV2 } from './MessageInputV2';

let store: ChatStoreApi;
let drawn = 0;
/**
 * Stands for the chat channel and records the typing signals that go out.
 */
const push = vi.fn<(event: string, payload: object) => void>();

/** Shows a message at once, as the real one does, and never hears that it has arrived. */
const service = vi.hoisted(() => ({
  sendMessage: (_: SendMessageInput) => new Promise<void>(() => {}),
  editMessage: (): Promise<'done' | 'refused'> => new Promise(() => {}),
}));
// `vi.mock` is moved above the imports, so `service` has to come from `vi.hoisted` to exist by
// then. Callers share this one object, so a test can swap or spy on its functions.
vi.mock('@/messaging/use-message-service', () => ({ useMessageService: () => service }));
/** A recording that takes its time to end. */
const recording = vi.hoisted(() => ({ path: '', end: (_: object) => {} }));
vi.mock('@/platform/media/sound', () => ({
  openSound: vi.fn(),
  readSound: vi.fn(),
  // The path is noted so that a test can name the finished file after it. `stop` leaves its
  // resolver in `recording.end`, and the recording stays unfinished until the test calls that.
  startRecording: async (path: string) => {
    recording.path = path;
    const stop = () => new Promise<object>((end) => Object.assign(recording, { end }));
    return { pause() {}, resume() {}, cancel: async () => {}, stop };
  },
}));
// The search never yields data, so a mention in these tests has to come from the conversation's
// own participants.
vi.mock('@/api/queries/mention-search', () => ({ useMentionSearchQuery: () => ({}) }));
vi.mock('@/device/device-provider', () => ({ useOwnDevice: () => ({}), useDeviceService: () => null }));
// `store` is read at the moment of sending, so the message lands in the store of the screen that
// is shown now.
service.sendMessage = ({ conversationId, content }) => {
  const message = { id: newId(), conversationId, content, createdAt: new Date().toISOString() };
  store.getState().addMessage(conversationId, message as never);
  return new Promise(() => {});
};

const anna = { id: 'c1', type: 'direct', name: 'Anna', participants: [{ userId: 'u1', userAlias: 'anna' }] } as ChatConversation;
/**
 * The label is built from the conversation's name; another name for `anna` would leave this
 * locator without a match.
 */
const field = page.getByRole('textbox', { name: 'Message Anna' });
const sendButton = page.getByRole('button', { name: 'Send' });
/**
 * Reads the list as it is now, without the retries of `expect.element`. What a test compares with
 * it has to be drawn already.
 */
const texts = () =>
  page
    .getByRole('listitem')
    .elements()
    .map((item) => item.textContent);
const height = () => field.element().getBoundingClientRect().height;

function Screen() {
  // The store lives in the provider above and can only be had while rendering, so it is taken out
  // here for the tests.
  store = useChatStoreApi();
  drawn++;
  // Leaving unmounts the input but keeps the provider, so a text that comes back can't have
  // survived in the input's own state.
  const [isOpen, setOpen] = useState(true);
  return (
    <div style={{ display: 'flex', flexDirection: 'column', flex: 1, width: '100%' }}>
      <button type="button" onClick={() => setOpen(!isOpen)}>
        {isOpen ? 'Leave' : 'Come back'}
      </button>
      <Messages />
      {isOpen && <MessageInputV2 conversation={anna} />}
    </div>
  );
}

function Messages() {
  // Shares the counter with `Screen`: if either of them renders, the count moves.
  drawn++;
  const messages = useMessages('c1');
  // The store gives the newest message first; turned round, the list reads in the order of
  // sending.
  return <ul style={{ flex: 1 }}>{messages.map(({ id, content }) => <li key={id}>{content}</li>).reverse()}</ul>;
}

beforeEach(async () => {
  await render(
    <SafeAreaProvider>
      <KeyboardProvider>
        <ChatStoreProvider>
          <Screen />
        </ChatStoreProvider>
      </KeyboardProvider>
    </SafeAreaProvider>,
    { wrapper: Kit },
  );
  // The mock outlives each test, so its calls are cleared. Both lines follow `render`, since only
  // that fills `store`.
  push.mockClear();
  store.getState().setChannel({ push } as never);
});

test('what is sent is in the list with the next frame, and the field is empty and ready for more', async () => {
  await field.fill('  hello ');
  // A retrying check would also pass if the message came late. This listener looks exactly once,
  // in the frame after the click, and takes the list and the field together.
  const seen = new Promise((done) =>
    sendButton
      .element()
      .addEventListener('click', () => requestAnimationFrame(() => done([texts(), (field.element() as HTMLTextAreaElement).value]))),
  );
  await sendButton.click();
  expect(await seen).toEqual([['hello'], '']);
  await expect.element(field).toHaveFocus();
  // Filling the field is one change and gives one `true`; sending gives the `false` without
  // waiting for a pause in the typing.
  expect(push.mock.calls).toEqual([
    ['typing', { typing: true }],
    ['typing', { typing: false }],
  ]);
});

test('who writes fast loses nothing, and their keys draw neither the messages nor the screen', async () => {
  await field.click();
  const many = Array.from({ length: 10 }, (_, n) => `message ${n}`);
  // No pause lies between a text, its Enter and the next text: a field emptied too late would mix
  // `message 1` into `message 0` or swallow letters.
  await userEvent.keyboard(many.map((text) => `${text}{Enter}`).join(''));
  expect(texts()).toEqual(many);
  // Counted only now, since the ten messages themselves do draw the list.
  const before = drawn;
  await userEvent.keyboard('and more');
  await expect.element(field).toHaveValue('and more');
  expect(drawn).toBe(before);
});

test('a name typed in full is a mention, also when the text leaves at once', async () => {
  await field.fill('@anna, look');
  await userEvent.keyboard('{Enter}');
  // `anna` is the alias and `u1` the `userId` of the participant. The comma ends the name and
  // stays outside the mention.
  expect(texts()).toEqual(['@[anna](u1), look']);
});

test('nothing but blanks is not sent; a draft waits for its writer', async () => {
  await field.fill(' \n ');
  await userEvent.keyboard('{Enter}');
  await expect.element(sendButton).toBeDisabled();
  // A tap on it all the same leaves the keyboard where it is.
  await sendButton.click({ force: true });
  await expect.element(field).toHaveFocus();
  expect(texts()).toEqual([]);

  await field.fill('half a thought');
  await page.getByRole('button', { name: 'Leave' }).click();
  // Only when the old field is gone does a later match prove that a new one was given the draft.
  await expect.element(field).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'Come back' }).click();
  await expect.element(field).toHaveValue('half a thought');
  // They go on where they have stopped.
  (field.element() as HTMLElement).focus();
  await userEvent.keyboard(' and more');
  await expect.element(field).toHaveValue('half a thought and more');
});

test('Shift and Enter make a line, Enter takes what an input method offers, and the field grows until it scrolls', async () => {
  await field.click();
  // The height of a single line is the measure for the growth below and for the shrinking at the
  // end.
  const one = height();
  await userEvent.keyboard('a{Shift>}{Enter}{/Shift}');
  await expect.element(field).toHaveValue('a\n');
  const line = height() - one;
  expect(line).toBe(24);
  // While `isComposing` is true, Enter confirms the word that the input method suggests and must
  // not send.
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true, cancelable: true }));
  // One frame is left for a message sent by mistake to show up in the list.
  await new Promise(requestAnimationFrame);
  expect(texts()).toEqual([]);
  // The last line break opens one more line: 41 lines of 24 come to 984, far beyond the limit of
  // 200.
  await field.fill('line\n'.repeat(40));
  expect(height()).toBe(200);
  // The field has to be measured afresh for a shorter text, and not keep the height it once had.
  await field.fill('a');
  expect(height()).toBe(one);
});

test('a corrected text that is refused comes back into the field, unless that is in use or the message is gone', async () => {
  const banner = page.getByRole('group', { name: 'Editing message' });
  const message = { id: 'm1', conversationId: 'c1', content: 'See you at sevn', createdAt: new Date().toISOString() } as ChatMessage;
  // Each edit replaces this function, so `answer` settles the edit that was saved last.
  let answer = (_: 'done' | 'refused') => {};
  service.editMessage = () =>
    new Promise((done) => {
      answer = done;
    });
  // Leads to the same point each time: a corrected text is saved but unanswered, the banner is
  // closed, and the draft from before the edit is back in the field.
  const correct = async () => {
    // Puts the message back, since the case before may have deleted it or added others.
    store.getState().setMessages('c1', [message]);
    await field.fill('Half a thou');
    startEdit(store, 'c1', message);
    await expect.element(field).toHaveValue('See you at sevn');
    await field.fill('See you at seven');
    await page.getByRole('button', { name: 'Save' }).click();
    await expect.element(banner).not.toBeInTheDocument();
    await expect.element(field).toHaveValue('Half a thou');
  };
  await correct();
  // Nobody has touched the draft, so the edit opens again with the corrected text, and cancelling
  // it brings the draft back once more.
  answer('refused');
  await expect.element(banner).toBeVisible();
  await expect.element(field).toHaveValue('See you at seven');
  await page.getByRole('button', { name: 'Editing message: cancel' }).click();
  await expect.element(field).toHaveValue('Half a thou');

  // In each of these cases a late refusal must change nothing. The keys double as the messages
  // shown when a check fails.
  const meanwhile = {
    'somebody writes on': () => field.fill('Half a thought'),
    'something was sent': async () => {
      await field.fill('Half a thought');
      await userEvent.keyboard('{Enter}');
    },
    'it was deleted for everybody': () => store.getState().setMessages('c1', [{ ...message, deletedAt: message.createdAt }]),
    'it was deleted here': () => store.getState().setMessages('c1', []),
  };
  for (const [what, happens] of Object.entries(meanwhile)) {
    await correct();
    await happens();
    // Taken after the event and before the refusal: whatever stands in the field now has to stay
    // there.
    const written = (field.element() as HTMLTextAreaElement).value;
    answer('refused');
    // There is no change to wait for, so a fixed 50 ms gives a wrongly restored edit time to
    // appear.
    await new Promise((done) => setTimeout(done, 50));
    expect((field.element() as HTMLTextAreaElement).value, what).toBe(written);
    expect(banner.elements(), what).toEqual([]);
  }
});

test('a recording joins a photo that waits, and there is one recording at most', async () => {
  const record = page.getByRole('button', { name: 'Record voice note' });
  // Puts an attachment straight into the store, without the file picker.
  const add = (type: string, name: string) => store.getState().addComposerMedia('c1', [{ id: newId(), name, type, size: 1, url: '' }]);
  // `features` is shared by all tests of this file; registered this way, the reset also happens
  // when the test fails.
  onTestFinished(() => void Object.assign(features, { media: false }));
  Object.assign(features, { media: true });
  // With a photo waiting, recording and sending are both offered, side by side.
  add('image/jpeg', 'lake.jpg');
  await expect.element(record).toBeVisible();
  await expect.element(sendButton).toBeEnabled();
  // Now a voice note is among the attachments, so the record button has to go although the photo
  // still waits.
  add('audio/mp4', '');
  await expect.element(record).not.toBeInTheDocument();
});

test('what was said goes along with what is written, also when that is sent before the recording has ended', async () => {
  onTestFinished(() => void Object.assign(features, { media: false }));
  Object.assign(features, { media: true });
  vi.spyOn(MicrophonePermissionUtil, 'checkMicrophonePermission').mockResolvedValue({
    isGranted: true,
    status: 'granted',
    canAskAgain: true,
  });
  // The spy still calls the function behind it, so the message also reaches the store.
  const send = vi.spyOn(service, 'sendMessage');
  // Typing and clearing brings the field back to empty, where the record button has to be on offer
  // again.
  for (const text of ['Hm', '']) await field.fill(text);
  await page.getByRole('button', { name: 'Record voice note' }).click();
  await page.getByRole('button', { name: 'Stop recording' }).click();
  await field.fill('Listen to this');
  // The recording has been stopped but hasn't delivered its file, so Enter only notes that the
  // message shall leave. The text stays until then.
  await userEvent.keyboard('{Enter}');
  // Now the recording ends: the note joins the attachments and the message that was held back goes
  // out.
  recording.end({ path: `${recording.path}.m4a`, mimeType: 'audio/mp4', waveform: [1] });
  // Comparing the whole list of calls also shows that the text wasn't sent a first time without
  // the note.
  await expect.poll(() => send.mock.calls.map(([{ content, media }]) => [content, media?.length])).toEqual([['Listen to this', 1]]);
  await expect.element(field).toHaveValue('');
});

test('the emojis open where they were left', async () => {
  const panel = page.getByRole('group', { name: 'Emojis and GIFs' });
  const button = page.getByRole('button', { name: 'Emojis', exact: false }).first();
  // Waits until the panel is unmounted, so what it shows afterwards was remembered outside of it.
  const reopen = async () => {
    await userEvent.keyboard('{Escape}');
    await expect.element(panel).not.toBeInTheDocument();
    await button.click();
  };
  await button.click();
  const food = page.getByRole('button', { name: 'food drink' });
  await expect.element(food).toBeVisible();
  // It lies where the button was pressed: so soon only a key gets there.
  (food.element() as HTMLElement).click();
  await expect.element(page.getByRole('heading', { name: 'FOOD DRINK' })).toBeInViewport();
  await reopen();
  await expect.element(page.getByRole('heading', { name: 'FOOD DRINK' })).toBeInViewport();
  // Besides the scroll position, the mark on the category has to come back.
  await expect.element(page.getByRole('button', { name: 'food drink' })).toHaveAttribute('aria-pressed', 'true');
  // The tab is remembered as well, not only the place among the emojis.
  await page.getByRole('tab', { name: 'Stickers' }).click();
  await reopen();
  await expect.element(page.getByText('Stickers coming soon')).toBeVisible();
});
