import type { ViewProps } from 'react-native';

const UNREAD_MS = 400;
let readAt = 0;
/** Whether the press that is under way began too early. Keys and screen readers click without one. */
let isEarly: boolean | undefined;

export function cameUp() {
  const hold = () => {
    readAt = performance.now() + UNREAD_MS;
  };
  hold();
  // A slow device draws it later.
  const drawn = requestAnimationFrame(hold);
  return () => {
    cancelAnimationFrame(drawn);
    readAt = 0;
  };
}

// By the time at which the finger came, not at which a busy page hears of it.
const began = ({ timeStamp }: Event) => {
  isEarly = timeStamp < readAt;
};
const pressed = (event: MouseEvent) => {
  const isHeldUp = isEarly !== undefined && event.detail > 0 && (isEarly || event.timeStamp < readAt);
  isEarly = undefined;
  if (!isHeldUp) return;
  event.stopPropagation();
  event.preventDefault();
};
globalThis.window?.addEventListener('pointerdown', began, true);
globalThis.window?.addEventListener('click', pressed, true);

export const firstTouches: ViewProps = {};
