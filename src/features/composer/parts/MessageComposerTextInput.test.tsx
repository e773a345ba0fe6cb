/*
 * Checks in a real browser that insertText puts text at the cursor and leaves the cursor behind
 * it.
 */
import { createRef, useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import MessageComposer from '../MessageComposer';
import type { MessageComposerApi } from '../message-composer-api';
import type { ComposerTextInputHandle } from '../message-composer-context';

test('text that comes from elsewhere goes to the cursor, and typing goes on behind it', async () => {
  const input = createRef<ComposerTextInputHandle>();
  function Composer() {
    const [text, setText] = useState('hello');
    // Holds just what this test needs, hence the cast. The two conversation fields produce the
    // accessible name by which the field is found below.
    const composer = { text, setText, isMultiConversation: true, conversationCount: 3 } as MessageComposerApi;
    return (
      <MessageComposer composer={composer} textInputRef={input}>
        <MessageComposer.TextInput />
      </MessageComposer>
    );
  }
  await render(<Composer />, { wrapper: Kit });
  const field = page.getByRole('textbox', { name: 'Message 3 conversations' });

  // Nobody has been in the field yet.
  input.current?.insertText('!');
  // Without an earlier cursor position the text goes to the end.
  await expect.element(field).toHaveValue('hello!');
  await field.click();
  await userEvent.keyboard('{Home}{ArrowRight}{ArrowRight}{ArrowRight}');
  // Home and three steps to the right have put the cursor at 3, between "hel" and "lo!".
  input.current?.insertText('🎉');
  await expect.element(field).toHaveValue('hel🎉lo!');
  // Positions count UTF-16 units, and the emoji takes two: 3 + 2 = 5.
  expect(input.current?.getCursorPosition()).toBe(5);
  await userEvent.keyboard('p');
  await expect.element(field).toHaveValue('hel🎉plo!');
});
