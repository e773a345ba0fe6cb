import { setTimeout as wait } from 'node:timers/promises';
import type { Locator } from 'playwright';

const FRAME_MS = 16;

/**
 * A finger pulls at something by so many points, at so many a second, through the browser's own input: only there the browser asks itself
 * whether it is to scroll.
 */
export async function pull(target: Locator, { right = 0, down = 0, speed = 800 }) {
  const box = await target.boundingBox();
  if (!box) throw new Error('There is nothing to pull at.');
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  const finger = await target.page().context().newCDPSession(target.page());
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    finger.send('Input.dispatchTouchEvent', { type, touchPoints });
  const steps = Math.ceil((Math.hypot(right, down) / speed) * (1000 / FRAME_MS));
  await send('touchStart', { x, y });
  for (let step = 1; step <= steps; step++) {
    await send('touchMove', { x: x + (right * step) / steps, y: y + (down * step) / steps });
    await wait(FRAME_MS);
  }
  await send('touchEnd');
  await finger.detach();
}
