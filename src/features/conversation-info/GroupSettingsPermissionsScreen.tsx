/*
 * Shows a conversation's permissions and its auto-delete time, and changes them. The wrapper hands
 * over the conversation and the user's own participant, from which the admin right is taken. The
 * inner component reads the values straight from the conversation and sends each press as a change
 * of one field. It keeps no copy of the settings, so a switch moves only when the conversation
 * passed in has changed. The card of permissions is drawn for admins only, the auto-delete row
 * without that condition.
 */
import { useState } from 'react';
import { type ColorValue, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation } from '@/chat/chat-message';
import { hasAdminRole } from '@/chat/roles';
import type { ConversationFlag } from '@/data/schema/conversations';
import { COLUMN } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { AutoDeleteSetting, TimerDisc } from '@/ui/components/rows/AutoDeleteSetting';
import { CircleCheckbox } from '@/ui/components/rows/CircleCheckbox';
import { RowDisc } from '@/ui/components/rows/RowDisc';
import { RowSwitch } from '@/ui/components/rows/RowSwitch';
import { RowEnd, SettingsCard, SettingsRow, SwitchRow } from '@/ui/components/rows/SettingsCard';
import { type GlyphName, QueltText, SPACING_8, SPACING_16, SPACING_24, type ThemeColorTokens, useTheme } from '@/ui/design';
import { useChangeConversation } from './use-change-conversation';
import { WithConversation } from './WithConversation';

/** What the members of a group may do. Each change holds at once. */
export const GroupSettingsPermissionsScreen = () => (
  <WithConversation title="Permissions">
    {(conversation, own) => <Permissions conversation={conversation} isAdmin={hasAdminRole(own)} />}
  </WithConversation>
);

/**
 * `key` does double duty: it is the React key of the row and the flag of the conversation that the
 * row reads and flips.
 */
type MediaSubItem = { key: ConversationFlag; label: string; glyphName: GlyphName; iconColor: ColorValue };

/** The kinds that there are: what nobody can send yet isn't granted either. */
const getMediaSubItems = (colors: ThemeColorTokens): MediaSubItem[] => {
  // Four colours serve seven kinds, so blue, orange and pink each come twice and green once.
  const [blue, orange, pink, green] = [colors.primary_accent_blue, colors.colors_orange, colors.colors_pink, colors.colors_green];
  return [
    { key: 'canSendPhotos', label: 'Send Photos', glyphName: 'photo-fill', iconColor: blue },
    { key: 'canSendStickersGifs', label: 'Send Stickers & GIFs', glyphName: 'sticker-fill', iconColor: orange },
    { key: 'canSendMusic', label: 'Send Music', glyphName: 'audio-note-fill', iconColor: pink },
    { key: 'canSendFiles', label: 'Send Files', glyphName: 'document-fill', iconColor: blue },
    { key: 'canSendVoiceMessages', label: 'Send Voice Messages', glyphName: 'mic-fill', iconColor: orange },
    { key: 'canSendVideoMessages', label: 'Send Video Messages', glyphName: 'video-fill', iconColor: pink },
    { key: 'canEmbedLinks', label: 'Embed Links', glyphName: 'chain-link', iconColor: green },
  ];
};

/** The server counts in seconds. */
const SECONDS: Record<string, number> = { '5m': 300, '1m': 60, '30s': 30, '10s': 10, '5s': 5 };

function Permissions({ conversation, isAdmin }: { conversation: ChatConversation; isAdmin: boolean }) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const { change } = useChangeConversation(conversation);
  // This only folds and unfolds the list of kinds and touches nothing in the conversation.
  const [showsMedia, setShowsMedia] = useState(false);
  // A flag counts as on unless it is exactly false. One that is missing or null therefore shows as
  // granted, and a conversation without any flags shows every permission on.
  const isOn = (name: ConversationFlag) => conversation[name] !== false;
  // The flag's name becomes the key of the change, so switching off pinning sends `{
  // canPinMessages: false }` and leaves the other flags out.
  const permission = (name: ConversationFlag, label: string) => (
    <SwitchRow key={name} label={label} isOn={isOn(name)} onChange={(value) => change({ [name]: value })} />
  );
  const media = getMediaSubItems(colors);
  // Counts the kinds by their own flags, whatever `canSendMedia` says. With two of the seven
  // switched off it shows 5/7, even while the main switch is off.
  const allowed = media.filter(({ key }) => isOn(key)).length;
  // Goes from seconds back to the code that the setting knows: 300 gives '5m', 60 gives '1m'.
  // Null, or a number outside the table, gives 'off'. On the way out it is the other way round: a
  // code that isn't in the table, such as 'off', is sent as null.
  const time = Object.keys(SECONDS).find((code) => SECONDS[code] === conversation.autoDeleteMessages) ?? 'off';

  // The media row holds two things to press side by side: the label with its count unfolds the
  // kinds, the switch changes `canSendMedia`. The rows of the kinds flip only their own flag and
  // can be pressed whether the main switch is on or off. The bottom padding adds the safe area's
  // inset, so that the last card can be scrolled clear of the screen's edge.
  return (
    <ScreenFrame title="Permissions">
      <ScrollView showsVerticalScrollIndicator={false} contentContainerStyle={[styles.page, { paddingBottom: bottom + SPACING_24 }]}>
        {isAdmin && (
          <SettingsCard title="What can members of this group do?">
            {permission('canSendMessages', 'Send Messages')}
            <View style={styles.media}>
              <Touchable aria-expanded={showsMedia} activeOpacity={1} onPress={() => setShowsMedia(!showsMedia)} style={styles.kinds}>
                <QueltText BodyRegular>Send Media</QueltText>
                <QueltText BodyRegular color={colors.primary_accent_blue}>
                  {`${allowed}/${media.length} ${showsMedia ? '▲' : '▼'}`}
                </QueltText>
              </Touchable>
              <RowSwitch aria-label="Send Media" isOn={isOn('canSendMedia')} onChange={(canSendMedia) => change({ canSendMedia })} />
            </View>
            {showsMedia &&
              media.map(({ key, label, glyphName, iconColor }) => (
                <SettingsRow
                  key={key}
                  role="switch"
                  label={label}
                  isOn={isOn(key)}
                  start={<RowDisc glyph={glyphName} color={iconColor} size={28} />}
                  end={<CircleCheckbox selected={isOn(key)} />}
                  onPress={() => change({ [key]: !isOn(key) })}
                />
              ))}
            {permission('canAddMembers', 'Add Members')}
            {permission('canPinMessages', 'Pin Messages')}
            {permission('canEditGroupSettings', 'Change Group Info')}
          </SettingsCard>
        )}
        <SettingsCard>
          <AutoDeleteSetting value={time} onChange={(code) => change({ autoDeleteMessages: SECONDS[code] ?? null })}>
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
 * `COLUMN` is spread first, so that the gap and padding set here win over any that it holds.
 */
const styles = StyleSheet.create({
  page: { ...COLUMN, gap: SPACING_24, padding: SPACING_16 },
  media: { flexDirection: 'row', alignItems: 'center', paddingRight: SPACING_16 },
  // Reaches from edge to edge of the row, but for the switch.
  kinds: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: SPACING_8, minHeight: 56, paddingLeft: SPACING_16 },
});
