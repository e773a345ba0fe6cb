/*
 * Shows a button that reports the opposite of the current `selected` value, which it reads from
 * the row's context and doesn't keep itself. Its look is either a standard icon or the children of
 * the marker element that fits the state.
 */
import { Children, isValidElement, type ReactNode } from 'react';
import { Touchable } from '@/platform/screen/touchable';
import { IconComponent, icons } from '../../icons/IconComponent';
import { useSwipeableListItemContext } from './row-context';

type Props = { children?: ReactNode };

// These render nothing: `SwipeableListItemSelection` reads their children.
export const SwipeableListItemSelected = (_: Props) => null;
/**
 * Must stay a component of its own, as the two markers are told apart by `type`.
 */
export const SwipeableListItemUnselected = (_: Props) => null;

/** The control at the start of a row while rows are being selected. */
export function SwipeableListItemSelection({ children }: Props) {
  const { isSelection, selected, onSelectChange } = useSwipeableListItemContext();
  // Outside a selection the control takes no room in the row.
  if (!isSelection) return null;
  const states = Children.toArray(children).filter(
    (child) => isValidElement<Props>(child) && (child.type === SwipeableListItemSelected || child.type === SwipeableListItemUnselected),
  );
  // Undefined if only the other state was declared: the button then stays pressable but empty.
  const shown = states.find(
    (child) => isValidElement<Props>(child) && child.type === (selected ? SwipeableListItemSelected : SwipeableListItemUnselected),
  );
  // One declared state is enough to give up the standard icon for both.
  const isOwn = states.length > 0;
  return (
    <Touchable
      aria-label={selected ? 'Deselect item' : 'Select item'}
      hitSlop={isOwn ? 10 : 8}
      onPress={() => onSelectChange?.(!selected)}
      style={{
        alignItems: 'center',
        justifyContent: 'center',
        ...(isOwn ? { marginRight: 12 } : { height: 56, borderRadius: 11, marginRight: 12.66 }),
      }}
    >
      {isOwn ? (
        isValidElement<Props>(shown) && shown.props.children
      ) : (
        <IconComponent name={selected ? icons.selected : icons.unselected} size={22} />
      )}
    </Touchable>
  );
}
