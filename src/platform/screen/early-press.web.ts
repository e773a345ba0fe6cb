import type { ViewProps } from 'react-native';

const UNREAD_MS = 400;
const SAME_PLACE = 24;
const PRESSED = 'a, button, input, textarea, [role], [tabindex]';
let readAt = 0;
let newest = {};
/** When the press began that is under way. Keys and screen readers click without one. */
let begunAt: number | undefined;
/** What was pressed last, and what it was called then. */
let last: { at: number; x: number; y: number; on: Element; name: string } | undefined;

export function cameUp() {
  const own = {};
  newest = own;
  const hold = () => {
    readAt = performance.now() + UNREAD_MS;
  };
  hold();
  // A slow device draws it later.
  const drawn = globalThis.requestAnimationFrame?.(hold);
  return () => {
    cancelAnimationFrame(drawn);
    // What slides out may have made room for a question that nobody has read yet.
    if (newest === own) readAt = 0;
  };
}

let changedAt = 0;
/** Another screen, or a panel, has come where one was. Only the second half of a double press is held up there. */
export function changed() {
  changedAt = performance.now();
}

const nameOf = (element: Element) => element.getAttribute('aria-label') ?? element.textContent ?? '';

/** The second half of a double press is for what the first half pressed, and not for what lies there by now. */
function isLeftOver(on: Element, begunAt: number, { clientX, clientY }: MouseEvent) {
  if (!last || changedAt < last.at || begunAt - last.at > UNREAD_MS || Math.hypot(clientX - last.x, clientY - last.y) > SAME_PLACE)
    return false;
  return on !== last.on && nameOf(on) !== last.name;
}

// By the time at which the finger came, not at which a busy page hears of it.
const began = ({ timeStamp }: Event) => {
  begunAt = timeStamp;
};
const pressed = (event: MouseEvent) => {
  const at = begunAt;
  begunAt = undefined;
  if (at === undefined || event.detail === 0) return;
  const target = event.target as Element;
  const on = target.closest(PRESSED) ?? target;
  if (at < readAt || event.timeStamp < readAt || isLeftOver(on, at, event)) {
    event.stopPropagation();
    event.preventDefault();
  } else last = { at: event.timeStamp, x: event.clientX, y: event.clientY, on, name: nameOf(on) };
};
globalThis.window?.addEventListener('pointerdown', began, true);
globalThis.window?.addEventListener('click', pressed, true);

export const firstTouches: ViewProps = {};
