import type { Locator } from 'playwright';

/** A finger pulls at something by so many points, at so many a second, through the browser's own input: made-up events can't tell what it would scroll. */
export async function pull(target: Locator, { right = 0, down = 0, speed = 800 }) {
  const box = await target.boundingBox();
  if (!box) throw new Error('There is nothing to pull at.');
  const page = target.page();
  const device = await page.context().newCDPSession(page);
  await device.send('Input.synthesizeScrollGesture', {
    x: box.x + box.width / 2,
    y: box.y + box.height / 2,
    xDistance: right,
    yDistance: down,
    speed,
    gestureSourceType: 'touch',
  });
  await device.detach();
}
