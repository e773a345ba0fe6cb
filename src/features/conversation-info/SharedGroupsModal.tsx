/*
 * Draws groups as rows and, for a sheet, as a whole list of them; a press hands the group's id to
 * the caller. The row is exported by itself, so it can also be used outside the sheet, with
 * `isInSheet` left out.
 */
import { FlatList, StyleSheet } from 'react-native';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { ActionRow } from '@/ui/components/rows/ActionRow';
import { placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { SPACING_16, SPACING_24 } from '@/ui/design';
import type { SharedGroupEntry } from './shared-groups';

type RowProps = { group: SharedGroupEntry; index?: number; isInSheet?: boolean; onPress: (groupId: string) => void };

/**
 * With an empty `label` the `subLabel` moves up into its place, and the second line is left out so
 * that the same words don't appear twice.
 */
export const SharedGroupRow = ({ group: { id, label, subLabel, avatarUrl }, index, isInSheet, onPress }: RowProps) => (
  <ActionRow
    index={index}
    isInSheet={isInSheet}
    start={<NameAvatar name={label} picture={avatarUrl} size={40} />}
    label={label || subLabel}
    text={label ? subLabel : undefined}
    onPress={() => onPress(id)}
  />
);

type Props = { sharedGroups: SharedGroupEntry[]; onPress: (groupId: string) => void };

/** What the sheet of all shared groups holds. */
export const SharedGroupsModal = ({ sharedGroups, onPress }: Props) => (
  <FlatList
    data={sharedGroups}
    keyExtractor={({ id }) => id}
    renderItem={({ item, index }) => (
      <SharedGroupRow group={item} index={placeAmong(index, sharedGroups.length)} isInSheet onPress={onPress} />
    )}
    contentContainerStyle={styles.list}
  />
);

const styles = StyleSheet.create({ list: { gap: 1, paddingHorizontal: SPACING_16, paddingBottom: SPACING_24 } });
