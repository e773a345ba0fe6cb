/*
 * Draws the form for a new group, with its name, auto-delete time, a way to the permissions and
 * the chosen people. It keeps no state of its own: the settings go through
 * `useNewConversationSettings` and the people through `useSelection`. The surrounding screen reads
 * the same selection and does the creating, so this form only edits.
 */
import { useNavigation } from '@react-navigation/native';
import { ScrollView, StyleSheet, TextInput, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ROUTES } from '@/navigation/routes';
import { COLUMN } from '@/platform/screen/screen-size';
import { AutoDeleteSetting } from '@/ui/components/rows/AutoDeleteSetting';
import { CardHeading } from '@/ui/components/rows/CardHeading';
import { RowDisc } from '@/ui/components/rows/RowDisc';
import { RowEnd, SettingsCard, SettingsRow } from '@/ui/components/rows/SettingsCard';
import { SPACING_8, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { MOST_MEMBERS } from './picker-rules';
import { SelectedMemberChip } from './SelectedMemberChip';
import { useNewConversationSettings } from './use-new-conversation-settings';
import { useSelection } from './use-selection';

/** Name, settings and people of the group that is being made. */
export function NewGroupCreationSettings() {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const navigation = useNavigation();
  // Each edit passes just the field that it changes, as in `change({ name })`. The permissions
  // screen works on the same settings through this hook.
  const { settings, change } = useNewConversationSettings();
  // Removing a chip changes the shared selection, so the count in the heading follows at once.
  // When the last one goes, the action of the surrounding screen leads back to choosing people
  // instead of creating the group.
  const { selected, deselect } = useSelection();
  // A missing name is shown as an empty string, which keeps the input controlled. The text is
  // stored as typed and trimmed only on creation; trimming at each change would swallow the space
  // after `Book` before `Club` could follow. `handled` lets chips and rows take a tap while the
  // keyboard is open.
  return (
    <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={[styles.panel, { paddingBottom: bottom + SPACING_24 }]}>
      <View style={[styles.name, { backgroundColor: colors.background_grouped_secondary }]}>
        <RowDisc glyph="person-2-fill" />
        <TextInput
          aria-label="Group name"
          placeholder="Group name (Optional)"
          placeholderTextColor={colors.figure_secondary}
          value={settings.name ?? ''}
          onChangeText={(name) => change({ name })}
          style={[styles.field, { color: colors.figure_gray }]}
        />
      </View>
      <SettingsCard>
        <AutoDeleteSetting value={settings.autoDeleteDuration} onChange={(autoDeleteDuration) => change({ autoDeleteDuration })}>
          {(label, choose) => <SettingsRow label="Auto-Delete Messages" end={<RowEnd value={label} />} onPress={choose} />}
        </AutoDeleteSetting>
        <SettingsRow label="Group Settings" end={<RowEnd />} onPress={() => navigation.navigate(ROUTES.GROUP_PERMISSIONS_SCREEN)} />
      </SettingsCard>
      <CardHeading>{`Members ${selected.length} of ${MOST_MEMBERS}`}</CardHeading>
      <View style={styles.members}>
        {selected.map((user) => (
          <SelectedMemberChip key={user.id} user={user} onRemove={deselect} />
        ))}
      </View>
    </ScrollView>
  );
}

/**
 * `minWidth: 0` lets the field shrink beside the disc, where a browser would otherwise hold it at
 * its natural width. The outline of width 0 removes the browser's focus ring.
 */
const styles = StyleSheet.create({
  panel: { ...COLUMN, gap: SPACING_16, padding: SPACING_16 },
  name: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: SPACING_12,
    borderRadius: 16,
    paddingHorizontal: SPACING_16,
    paddingVertical: SPACING_8,
  },
  field: { flex: 1, minWidth: 0, minHeight: 44, fontFamily: 'Quelt-Regular', fontSize: 16, outlineStyle: 'solid', outlineWidth: 0 },
  members: { flexDirection: 'row', flexWrap: 'wrap', gap: SPACING_8 },
});
