import type { ReactNode } from 'react';
import type { ViewProps } from 'react-native';

/** in points, from the window's corner */
export type Box = { x: number; y: number; width: number; height: number };

export type Opening = { box: Box /** Missing when a finger or the keyboard has asked. */; pointer?: { x: number; y: number } };

export type HoldAndPullProps = Pick<ViewProps, 'style' | 'children'> & {
  /** Held for a moment, clicked with the other button, or asked by the keyboard. */
  onOpen?: (opening: Opening) => void;
  /** What the button is called that opens it too, for who doesn't know of holding: a mouse and a keyboard see it, a screen reader finds it. */
  opener?: { name: string; sign: ReactNode };
  /** Pulled to the right by a finger, far enough, and let go. */
  onPull?: () => void;
  /** Appears behind the box while it is pulled. */
  mark?: ReactNode;
};

/** so long a press stays a press; before that the box gives way a little */
export const HOLD_MS = 400;
export const GIVE_WAY_MS = 150;
export const PRESSED_SCALE = 0.95;

/** so far a held finger may move */
export const STILL = 2;
/** so far a box has to be pulled */
export const PULL = 60;
export const PULL_STARTS = 10;
/** A finger that moves further than this up or down scrolls. */
export const PULL_HEIGHT = 12;
