/*
 * Edits the permissions and the auto-delete time of a group that doesn't exist yet. The rows read
 * their values from `useNewConversationSettings` and write changes back through its `change`, with
 * no copy held here. Leaving the screen therefore needs no saving step, and the form of the new
 * group shows the same settings.
 */
import { ScrollView, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { NewConversationSettings } from '@/chat/store/chat-state';
import { COLUMN } from '@/platform/screen/screen-size';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { AutoDeleteSetting, TimerDisc } from '@/ui/components/rows/AutoDeleteSetting';
import { RowEnd, SettingsCard, SettingsRow, SwitchRow } from '@/ui/components/rows/SettingsCard';
import { type GlyphName, SPACING_16, SPACING_24 } from '@/ui/design';
import { useNewConversationSettings } from './use-new-conversation-settings';

/**
 * The names of the settings that are plain booleans. The mapped type turns such a field into its
 * own name and another into `never`, which vanishes from the union; `-?` keeps `undefined` from
 * getting in through optional fields. `canAddMembers` is accepted, while the text field
 * `autoDeleteDuration` is a type error.
 */
type Permission = {
  [name in keyof NewConversationSettings]-?: NewConversationSettings[name] extends boolean ? name : never;
}[keyof NewConversationSettings];

/** What the members of the group that is being made may do. Nothing is sent from here. */
export function GroupPermissionsScreen() {
  const { bottom } = useSafeAreaInsets();
  const { settings, change } = useNewConversationSettings();

  // Ties a switch to one setting by name, for reading and for writing. The key is computed, so
  // turning on `canAddMembers` calls `change({ canAddMembers: true })` and mentions no other
  // field.
  const permission = (name: Permission, glyph: GlyphName, label: string, text?: string) => (
    <SwitchRow glyph={glyph} label={label} text={text} isOn={settings[name]} onChange={(isOn) => change({ [name]: isOn })} />
  );

  // `paddingBottom` is more specific than the page's `padding` and replaces it at the lower edge,
  // which keeps the last card clear of the system's bottom inset.
  return (
    <ScreenFrame title="Group Permissions">
      <ScrollView contentContainerStyle={[styles.page, { paddingBottom: bottom + SPACING_24 }]}>
        <SettingsCard title="Members">
          {permission(
            'canEditGroupSettings',
            'edit-fill',
            'Edit Group Settings',
            'Group name, icon, description, auto-delete, and pin messages',
          )}
          {permission('canSendMessages', 'message-fill', 'Send Messages', 'Messages, forwards and replies')}
          {permission('canAddMembers', 'person-add-fill', 'Add Members')}
        </SettingsCard>
        <SettingsCard title="Administrators" note="When turned on, admin must approve anyone who wants to join this group.">
          {permission('requireAdminApproval', 'person-add-fill', 'Approve new members')}
        </SettingsCard>
        <SettingsCard>
          <AutoDeleteSetting value={settings.autoDeleteDuration} onChange={(autoDeleteDuration) => change({ autoDeleteDuration })}>
            {(label, choose) => (
              <SettingsRow label="Auto Delete Messages" start={<TimerDisc />} end={<RowEnd value={label} />} onPress={choose} />
            )}
          </AutoDeleteSetting>
        </SettingsCard>
      </ScrollView>
    </ScreenFrame>
  );
}

/**
 * `COLUMN` is spread first, so the gap and padding given here win over entries of the same name in
 * it.
 */
const styles = StyleSheet.create({
  page: { ...COLUMN, gap: SPACING_24, padding: SPACING_16 },
});
