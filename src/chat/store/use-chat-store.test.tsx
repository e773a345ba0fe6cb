/*
 * Counts how often a component under the provider is drawn. Writes that leave its selection equal
 * must add nothing, and one write to a selected value must add exactly one.
 */
import { expect, it } from 'vitest';
import { render } from 'vitest-browser-react';
import { type ChatStoreApi, ChatStoreProvider, useChatStore, useChatStoreApi, useMessages } from './chat-store';

it('draws a component anew only for what it selects', async () => {
  let store: ChatStoreApi | undefined;
  let drawn = 0;
  function Reader() {
    store = useChatStoreApi();
    // A conversation without messages must not cause redraws either.
    useMessages('empty');
    // built afresh at every look
    const [text] = useChatStore((state) => [state.getComposerText('c1'), state.getComposerMedia('c1')] as const);
    drawn++;
    return <p>{text || 'nothing'}</p>;
  }
  const screen = await render(
    <ChatStoreProvider>
      <Reader />
    </ChatStoreProvider>,
  );
  await expect.element(screen.getByText('nothing')).toBeVisible();
  const before = drawn;
  store?.getState().setComposerText('c2', 'for somebody else');
  store?.getState().addTypingUser('c1', 'u');
  // Waits a frame, so that a redraw wrongly triggered above would be counted.
  await new Promise(requestAnimationFrame);
  expect(drawn).toBe(before);
  store?.getState().setComposerText('c1', 'hello');
  await expect.element(screen.getByText('hello')).toBeVisible();
  expect(drawn).toBe(before + 1);
});
