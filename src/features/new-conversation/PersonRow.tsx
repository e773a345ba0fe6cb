import { memo } from 'react';
import { ActivityIndicator } from 'react-native';
import { fullName } from '@/data/people/full-name';
import { CircleCheckbox } from '@/ui/components/rows/CircleCheckbox';
import { PeopleRow } from '@/ui/components/rows/people-list';
import { QueltText, useTheme } from '@/ui/design';
import type { SelectableUser } from './selectable-user';

type Props = {
  user: SelectableUser;
  index?: number;
  /** A row that isn't selectable leads to a conversation. */
  isSelectable: boolean;
  /**
   * A checkbox is drawn for a selected person even where the row isn't selectable; the role stays
   * "button" there.
   */
  isSelected: boolean;
  isBusy: boolean;
  onPress: (user: SelectableUser) => void;
};

/**
 * `memo` compares the props by identity, so a fresh `onPress` at each render would redraw the row
 * every time.
 */
export const PersonRow = memo(function PersonRow({ user, index, isSelectable, isSelected, isBusy, onPress }: Props) {
  const { colors } = useTheme();
  // Empty when there is no name to show; the middle line is then left out.
  const name = fullName(user);
  return (
    <PeopleRow
      name={user.alias}
      index={index}
      role={isSelectable ? 'checkbox' : 'button'}
      aria-checked={isSelectable ? isSelected : undefined}
      onPress={() => onPress(user)}
      end={
        isBusy ? (
          <ActivityIndicator aria-label="Loading" color={colors.figure_secondary} />
        ) : isSelectable || isSelected ? (
          <CircleCheckbox selected={isSelected} />
        ) : null
      }
    >
      {name !== '' && (
        <QueltText BodyRegular numberOfLines={1}>
          {name}
        </QueltText>
      )}
      <QueltText SubheadRegular numberOfLines={1} color={colors.figure_secondary}>
        {`@${user.alias}`}
      </QueltText>
    </PeopleRow>
  );
});
