import { memo } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { fullName } from '@/data/people/full-name';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { CircleCheckbox } from '@/ui/components/rows/CircleCheckbox';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import type { SelectableUser } from './selectable-user';

type Props = {
  user: SelectableUser;
  /** its place in the section: 0 the first, -1 the last, nothing when it is alone */
  index?: number;
  /** A row that isn't selectable leads to a conversation. */
  isSelectable: boolean;
  isSelected: boolean;
  isBusy: boolean;
  onPress: (user: SelectableUser) => void;
};

export const PersonRow = memo(function PersonRow({ user, index, isSelectable, isSelected, isBusy, onPress }: Props) {
  const { colors } = useTheme();
  const name = fullName(user);
  return (
    <ConversationBaseButton
      index={index}
      role={isSelectable ? 'checkbox' : 'button'}
      aria-checked={isSelectable ? isSelected : undefined}
      onPress={() => onPress(user)}
      leftContent={<NameAvatar name={user.alias} size={48} />}
      rightContent={
        isBusy ? (
          <ActivityIndicator aria-label="Loading" color={colors.figure_secondary} />
        ) : isSelectable || isSelected ? (
          <CircleCheckbox selected={isSelected} />
        ) : null
      }
      style={[styles.row, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <View style={styles.names}>
        {name !== '' && (
          <QueltText BodyRegular numberOfLines={1}>
            {name}
          </QueltText>
        )}
        <QueltText SubheadRegular numberOfLines={1} color={colors.figure_secondary}>
          {`@${user.alias}`}
        </QueltText>
      </View>
    </ConversationBaseButton>
  );
});

const styles = StyleSheet.create({
  row: { paddingHorizontal: SPACING_16, paddingVertical: SPACING_8, minHeight: 64 },
  names: { gap: 2, paddingLeft: 4 },
});
