/*
 * Keeps the state of one menu, which becomes visible only once the trigger has been measured, with
 * the items passed to that call.
 */
import { type ReactNode, type RefObject, useCallback, useState } from 'react';
import type { View } from 'react-native';
import type { Rect } from './menu-place';

export type DropdownItem = {
  id?: string;
  label: string;
  onPress: () => void;
  icon?: ReactNode;
  destructive?: boolean;
  disabled?: boolean;
};

type Trigger = RefObject<View | null>;
type State = { visible: boolean; position: Rect; items: DropdownItem[] };

const closed: State = { visible: false, position: { x: 0, y: 0, width: 0, height: 0 }, items: [] };

/** Whether a menu is open, where its trigger stands and what it offers. */
export function useDropdownMenu() {
  const [state, setState] = useState(closed);
  const show = useCallback((ref: Trigger, items: DropdownItem[]) => {
    // Without a mounted trigger nothing is measured and the menu stays as it is.
    ref.current?.measureInWindow((x, y, width, height) => setState({ visible: true, position: { x, y, width, height }, items }));
  }, []);
  // Position and items outlive the closing; the next show replaces them.
  const hide = useCallback(() => setState((last) => ({ ...last, visible: false })), []);
  // Decides by the visibility of the current render, hence no useCallback with empty dependencies.
  const toggle = (ref: Trigger, items: DropdownItem[]) => (state.visible ? hide() : show(ref, items));
  return { ...state, show, hide, toggle };
}
