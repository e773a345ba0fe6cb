/*
 * Carries one row's colour, press handlers, selection state and swipe configuration to the parts
 * rendered inside it; the context starts as null, so the hook throws outside a provider instead of
 * handing a part empty defaults.
 */
import { createContext, useContext } from 'react';
import type { ColorValue } from 'react-native';
import type { SwipeActionsConfig } from './swipe-actions';

export type SwipeableListItemContextValue = {
  backgroundColor?: ColorValue;
  onPress?: () => void;
  onLongPress?: () => void;
  selected: boolean;
  onSelectChange?: (selected: boolean) => void;
  isSelection: boolean;
  swipeConfig?: SwipeActionsConfig;
};

export const SwipeableListItemContext = createContext<SwipeableListItemContextValue | null>(null);

export function useSwipeableListItemContext() {
  const row = useContext(SwipeableListItemContext);
  if (!row) throw new Error('SwipeableListItem compound components must be used within a SwipeableListItem component');
  return row;
}
