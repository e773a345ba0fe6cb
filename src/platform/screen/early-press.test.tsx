import { expect, test, vi } from 'vitest';
import { cameUp } from './early-press';

test('a question takes no press before it can have been read, also when the sheet that it came from has gone', () => {
  const pressed = vi.fn();
  const button = document.body.appendChild(document.createElement('button'));
  button.onclick = pressed;
  const press = () => {
    button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  };
  const sheetHasGone = cameUp();
  const isAnswered = cameUp();
  sheetHasGone();
  press();
  expect(pressed).not.toHaveBeenCalled();
  isAnswered();
  press();
  expect(pressed).toHaveBeenCalledOnce();
  button.remove();
});
