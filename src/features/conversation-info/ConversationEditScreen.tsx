/*
 * Edits the name and description of a conversation and, for the admins of a group, whether new
 * members need approval. WithConversation supplies the conversation and the person's own
 * participant. The form copies the editable values into its state once and works on that copy.
 * Saving compares the copy with the values it began with and passes on only the fields that
 * differ, so fields left alone are not written.
 */
import { useState } from 'react';
import { ScrollView, StyleSheet, TextInput, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation, ChatParticipant } from '@/chat/chat-message';
import { hasAdminRole } from '@/chat/roles';
import { KeyboardAvoidingView } from '@/platform/screen/keyboard-space';
import { COLUMN } from '@/platform/screen/screen-size';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { RowDisc } from '@/ui/components/rows/RowDisc';
import { SettingsCard, SwitchRow } from '@/ui/components/rows/SettingsCard';
import { SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { useChangeConversation } from './use-change-conversation';
import { WithConversation } from './WithConversation';

/** What a conversation is called, and what it is about. */
export const ConversationEditScreen = () => (
  <WithConversation title="Edit Conversation">{(conversation, own) => <Form conversation={conversation} own={own} />}</WithConversation>
);

/** The server keeps no more. */
const LONGEST_DESCRIPTION = 1000;

/**
 * Turns null and missing values into '' and false, which the inputs and the switch need. It also
 * lets save compare with !==: a missing description starts as '' and, left alone, doesn't count as
 * a change.
 */
const editable = ({ name, description, requireAdminApproval }: ChatConversation) => ({
  name: name ?? '',
  description: description ?? '',
  requireAdminApproval: Boolean(requireAdminApproval),
});
/**
 * The keys are also the names of the fields handed to change, since save passes them on as they
 * are.
 */
type Values = ReturnType<typeof editable>;

function Form({ conversation, own }: { conversation: ChatConversation; own: ChatParticipant | null }) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const goBack = useGoBack();
  // While a change is pending the Save action is disabled, so a second press can't send it again.
  const { change, isPending } = useChangeConversation(conversation);
  // Taken at the first render and never replaced. If somebody renames the conversation from 'Team'
  // to 'Crew' while the form is open, an untouched name field still equals this 'Team' and isn't
  // sent. Compared with the live conversation it would look edited, and saving would put 'Team'
  // back.
  const [first] = useState(() => editable(conversation));
  const [values, setValues] = useState(first);
  // Builds on the latest state, so two edits before the next render both count. It makes a new
  // object each time; changing the old one in place would change first too, as both start out as
  // the same object.
  const set = (patch: Partial<Values>) => setValues((before) => ({ ...before, ...patch }));
  // Chooses the wording, and keeps the admin card away from other conversations whatever the
  // person's role.
  const isGroup = conversation.type === 'group';

  const save = () => {
    // What others have changed meanwhile stays.
    const given = { ...values, name: values.name.trim() };
    // Starting from the name 'Team' with approval off, typing 'Team ' is trimmed back to 'Team'
    // and leaves the list empty, while turning approval on leaves [['requireAdminApproval',
    // true]]. A name that is cleared differs as well and is sent as ''.
    const changed = Object.entries(given).filter(([name, value]) => value !== first[name as keyof Values]);
    // With nothing changed the screen just closes and change isn't called. Otherwise goBack is
    // handed over with the changes instead of being called here.
    if (changed.length) change(Object.fromEntries(changed), goBack);
    else goBack();
  };

  const field = [styles.field, { color: colors.figure_gray }];
  return (
    <ScreenFrame
      title={isGroup ? 'Edit Group' : 'Edit Conversation'}
      action={{ label: isPending ? 'Saving...' : 'Save', isDisabled: isPending, onPress: save }}
    >
      {/* A long description grows, and stays in sight while it is written. */}
      <KeyboardAvoidingView behavior="padding" style={styles.screen}>
        <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={[styles.page, { paddingBottom: bottom + SPACING_24 }]}>
          <SettingsCard
            title={isGroup ? 'Group Info' : 'Conversation Info'}
            note={values.description.length >= LONGEST_DESCRIPTION ? 'A description has room for 1,000 characters.' : undefined}
          >
            <View style={styles.row}>
              <RowDisc glyph="person-2-fill" />
              <TextInput
                aria-label={isGroup ? 'Group name' : 'Conversation name'}
                placeholder={isGroup ? 'Group name' : 'Conversation name'}
                placeholderTextColor={colors.figure_secondary}
                maxLength={100}
                value={values.name}
                onChangeText={(name) => set({ name })}
                style={field}
              />
            </View>
            <View style={styles.row}>
              <TextInput
                aria-label="Description"
                placeholder={isGroup ? 'Add a group description...' : 'Add a description...'}
                placeholderTextColor={colors.figure_secondary}
                multiline
                numberOfLines={3}
                maxLength={LONGEST_DESCRIPTION}
                value={values.description}
                onChangeText={(description) => set({ description })}
                style={[field, styles.lines]}
              />
            </View>
          </SettingsCard>
          {isGroup && hasAdminRole(own) && (
            <SettingsCard title="Admin settings" note="When turned on, admin must approve anyone who want to join this group.">
              <SwitchRow
                glyph="person-add-fill"
                label="Approve new members"
                isOn={values.requireAdminApproval}
                onChange={(requireAdminApproval) => set({ requireAdminApproval })}
              />
            </SettingsCard>
          )}
        </ScrollView>
      </KeyboardAvoidingView>
    </ScreenFrame>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  page: { ...COLUMN, gap: SPACING_24, padding: SPACING_16 },
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
  field: { flex: 1, minWidth: 0, minHeight: 40, fontFamily: 'Quelt-Regular', fontSize: 17, outlineStyle: 'solid', outlineWidth: 0 },
  lines: { minHeight: 72, textAlignVertical: 'top' },
});
