import type { ViewProps } from 'react-native';

const UNREAD_MS = 400;
const SAME_PLACE = 24;
const PRESSED = 'a, button, input, textarea, [role], [tabindex]';
let readAt = 0;
/** What came up last. People ask for a menu, and may know it by heart. */
let newest: { isMenu: boolean } | undefined;
let early: ReturnType<typeof setTimeout> | undefined;
/** When the press began that is under way. Keys and screen readers click without one. */
let begunAt: number | undefined;
/** What was pressed last, and what it was called then. */
let last: { at: number; x: number; y: number; on: Element; name: string } | undefined;

export function cameUp(kind?: 'menu' | 'sheet') {
  clearTimeout(early);
  const own = { isMenu: kind === 'menu' };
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
    if (newest !== own) return;
    readAt = 0;
    clearTimeout(early);
  };
}

let changedAt = 0;
/** Another screen, or a panel, has come where one was. Only the second half of a double press is held up there. */
export function changed() {
  changedAt = performance.now();
}

const nameOf = (element: Element) => element.getAttribute('aria-label') ?? element.textContent ?? '';

/** Whoever knows a menu by heart is there before it can have been read. Their press isn't lost, but taken as soon as it can. */
function takeLater({ clientX, clientY }: MouseEvent) {
  const press = () => {
    const click = new MouseEvent('click', { bubbles: true, cancelable: true });
    // It may still have been unfolding.
    document.elementFromPoint(clientX, clientY)?.dispatchEvent(click);
  };
  early = setTimeout(press, readAt - performance.now());
}

const isNearLast = ({ clientX, clientY }: MouseEvent) => last && Math.hypot(clientX - last.x, clientY - last.y) <= SAME_PLACE;

/** The second half of a double press is for what the first half pressed, and not for what lies there by now. */
function isLeftOver(on: Element, begunAt: number, event: MouseEvent) {
  if (!last || changedAt < last.at || begunAt - last.at > UNREAD_MS || !isNearLast(event)) return false;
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
  const isEarly = at < readAt || event.timeStamp < readAt;
  clearTimeout(early);
  if (isEarly || isLeftOver(on, at, event)) {
    event.stopPropagation();
    event.preventDefault();
    if (at < readAt && at > readAt - UNREAD_MS && newest?.isMenu && !isNearLast(event)) takeLater(event);
  } else last = { at: event.timeStamp, x: event.clientX, y: event.clientY, on, name: nameOf(on) };
};
globalThis.window?.addEventListener('pointerdown', began, true);
globalThis.window?.addEventListener('click', pressed, true);

export const firstTouches: ViewProps = {};
