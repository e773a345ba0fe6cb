type Way = { from?: { x: number; y: number }; x?: number; y?: number; speed: number };

/**
 * Drags an element by so many points at so many points a second, and ends with the click that a browser adds. The events carry the
 * times of an undisturbed drag, so that a busy machine can't turn a flick into a slow one.
 */
export async function drag(element: Element, { from = { x: 5, y: 5 }, x = 0, y = 0, speed }: Way) {
  const { left, top } = element.getBoundingClientRect();
  const start = performance.now();
  const steps = Math.ceil((Math.hypot(x, y) / speed) * 100);
  const send = async (type: string, at: number) => {
    const place = { clientX: left + from.x + (x * at) / steps, clientY: top + from.y + (y * at) / steps };
    const buttons = type === 'pointerup' ? 0 : 1;
    const event = new PointerEvent(type, { ...place, buttons, bubbles: true, pointerId: 1, pointerType: 'mouse' });
    Object.defineProperty(event, 'timeStamp', { value: start + at * 10 });
    element.dispatchEvent(event);
    await new Promise(requestAnimationFrame);
  };
  await send('pointerdown', 0);
  for (let at = 1; at < steps; at += 1) await send('pointermove', at);
  // Whoever flicks doesn't wait before letting go.
  send('pointermove', steps);
  send('pointerup', steps);
  element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
}
