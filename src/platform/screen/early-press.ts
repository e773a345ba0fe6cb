import type { ViewProps } from 'react-native';

/** So long nobody can have read what has just come up: a press was meant for what was there before. */
const UNREAD_MS = 400;
let readAt = 0;
let newest = {};

/**
 * Something has come up above the screen. For its first moment no finger and no mouse presses anything. Keys and screen readers do.
 * Gives what is to be called when it goes.
 */
export function cameUp() {
  const own = {};
  newest = own;
  readAt = Date.now() + UNREAD_MS;
  return () => {
    // What slides out may have made room for a question that nobody has read yet.
    if (newest === own) readAt = 0;
  };
}

/** Another screen, or a panel, has come where one was. Phones hold presses up while they move it in. */
export function changed() {}

/** For the view around everything. Screen readers press without a touch. */
export const firstTouches: ViewProps = { onStartShouldSetResponderCapture: () => Date.now() < readAt };
