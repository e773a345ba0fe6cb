import { createContext, useContext } from 'react';
import { useWindowDimensions } from 'react-native';
import { keyboard } from './keyboard';

/** Whether this is a tablet, which is held further away than a phone, and a nominal size as it should be there. A mouse moves no tablet. */
export function useScreenSize() {
  const { width, height } = useWindowDimensions();
  const isTablet = keyboard.isOnScreen && Math.min(width, height) >= 600;
  // The texts beside these keep their size, and the title stays the largest.
  return { isTablet, scaled: (size: number) => (isTablet ? size * 1.1 : size) };
}

/** From here on a list and what was opened from it stand side by side. A phone on its side is too low for that. */
const SIDE_BY_SIDE = { width: 960, height: 500 };
export const LIST_WIDTH = 360;

/** What a screen holds stands in a column, which is no wider than can be read well. */
export const COLUMN = { width: '100%', maxWidth: 720, alignSelf: 'center' } as const;

export function useIsSideBySide() {
  const { width, height } = useWindowDimensions();
  return width >= SIDE_BY_SIDE.width && height >= SIDE_BY_SIDE.height;
}

const LOW = 360;
/**
 * Whether the window is so low, as that of a page zoomed to 400 %, that what isn't the content shrinks or scrolls away. Where the keyboard
 * lies on the screen it is that which makes windows low, and a field that moved would lose it.
 */
export const useIsLow = () => useWindowDimensions().height < LOW && !keyboard.isOnScreen;

/** A screen has its window to itself, or it is the list at the left of a wide one, or what stands beside that list. */
export const PaneContext = createContext<'alone' | 'list' | 'beside'>('alone');
export const usePane = () => useContext(PaneContext);

/** The part of the window that the screen has. */
export function useScreenFrame() {
  const { width, height } = useWindowDimensions();
  const left = usePane() === 'beside' ? LIST_WIDTH : 0;
  return { left, width: width - left, height };
}
