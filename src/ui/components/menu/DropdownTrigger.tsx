import { type ReactNode, type RefObject, useRef } from 'react';
import type { View } from 'react-native';
import { DropdownMenu } from './DropdownMenu';
import type { Placement } from './menu-place';
import { type DropdownItem, useDropdownMenu } from './use-dropdown-menu';

type Props = {
  items: DropdownItem[];
  /** Draws the trigger: `ref` goes to the element beside which the menu opens. */
  children: (trigger: { onPress: () => void; ref: RefObject<View | null> }) => ReactNode;
  placement?: Placement;
  minWidth?: number;
  maxWidth?: number;
};

/** A menu that opens and closes by a press on its trigger. */
export function DropdownTrigger({ items, children, placement, minWidth, maxWidth }: Props) {
  const ref = useRef<View>(null);
  const menu = useDropdownMenu();
  return (
    <>
      {children({ ref, onPress: () => menu.toggle(ref, items) })}
      <DropdownMenu
        visible={menu.visible}
        onDismiss={menu.hide}
        items={menu.items}
        triggerPosition={menu.position}
        placement={placement}
        minWidth={minWidth}
        maxWidth={maxWidth}
      />
    </>
  );
}
