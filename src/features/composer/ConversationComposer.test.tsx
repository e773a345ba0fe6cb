import { useState } from 'react';
import { KeyboardProvider } from 'react-native-keyboard-controller';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { ChatConversation } from '@/messaging/chat-message';
import { type ChatStoreApi, ChatStoreProvider, useChatStoreApi, useMessages } from '@/messaging/chat-store/chat-store';
import type { SendMessageInput } from '@/messaging/outgoing/new-message';
import { newId } from '@/platform/ids';
import { Kit } from '../../../test/kit';
import { ConversationComposer } from './ConversationComposer';

/**
 * Set by Screen on render, because the store exists only inside its provider; sendMessage uses it
 * from outside React.
 */
let store: ChatStoreApi;
/** Shows a message at once and never hears that it has arrived. */
const sendMessage = ({ conversationId, content }: SendMessageInput) => {
  const message = { id: newId(), conversationId, content, createdAt: new Date().toISOString() };
  store.getState().addMessage(conversationId, message as never);
  // A promise that never settles shows that neither the list nor the empty field waits for
  // delivery.
  return new Promise<void>(() => {});
};
// Vitest moves this call above the imports. That works because sendMessage is read only when the
// hook is called during a render, by which time the constant exists.
vi.mock('@/messaging/use-message-service', () => ({
  useMessageService: () => ({ sendMessage, retryMessage: vi.fn(), retryPendingMessages: vi.fn() }),
}));
vi.mock('@/realtime/channels-provider', () => ({ useDeviceListener: () => ({}) }));

const anna = { id: 'c1', type: 'direct', name: 'Anna' } as ChatConversation;
const field = page.getByRole('textbox', { name: 'Message Anna' });
const sendButton = page.getByRole('button', { name: 'Send' });
const nextFrame = () => new Promise(requestAnimationFrame);
/**
 * The texts in the order on the page, so the test checks sequence as well as content.
 */
const texts = () => page.getByRole('listitem').elements().map((item) => item.textContent);

function Screen() {
  store = useChatStoreApi();
  const [isOpen, setOpen] = useState(true);
  return (
    <div style={{ display: 'flex', flexDirection: 'column', flex: 1, width: '100%' }}>
      <button type="button" onClick={() => setOpen(!isOpen)}>
        {isOpen ? 'Leave' : 'Come back'}
      </button>
      <Messages />
      {isOpen && <ConversationComposer conversation={anna} />}
    </div>
  );
}

const Messages = () => (
  <ul style={{ flex: 1 }}>
    {[...useMessages('c1')].reverse().map(({ id, content }) => (
      <li key={id}>{content}</li>
    ))}
  </ul>
);

// Each test gets a freshly rendered provider, and store is set again with it.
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
});

// The spaces around 'hello' must be gone in the list. The second message is typed without a click
// on the field, so it arrives only if focus has really stayed there, and Enter must send it.
test('what is sent is in the list with the next frame, and the field is empty and ready for more', async () => {
  await field.fill('  hello ');
  await sendButton.click();
  await nextFrame();
  expect(texts()).toEqual(['hello']);
  expect(field.element()).toHaveValue('');
  expect(field.element()).toHaveFocus();
  await userEvent.keyboard('again{Enter}');
  expect(texts()).toEqual(['hello', 'again']);
});
