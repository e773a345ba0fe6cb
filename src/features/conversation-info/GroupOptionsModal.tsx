/*
 * Draws the actions that can be taken on one participant of a group and sends the chosen one as an
 * update. A single table holds for each action its icon, its label, the data to send and the words
 * for the log. A press goes through `press`, which asks before a removal, and then through `run`,
 * which hands the entry's data to the mutation. That data object is also how the running action is
 * recognised later: the spinner and the error log both find their option by comparing references.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { isUnanswered } from '@/api/requests/unanswered';
import type { ChatParticipant } from '@/chat/chat-message';
import { getParticipantDisplayAvatar, getParticipantDisplayName } from '@/chat/people-names';
import { hasAdminRole } from '@/chat/roles';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { ConversationBaseButton, placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { useUpdateParticipant } from './use-update-participant';

/**
 * The `data` objects have to stay these very objects, because they are compared by reference
 * further down. Entries with `role` change the role, those with `status` the membership, and the
 * failure alert picks its words by that. Data with neither a `role` nor the status 'left' is
 * announced as a failed approval.
 */
const options = {
  approve: { icon: 'check', label: 'Approve', data: { status: 'active' }, complaint: 'Failed to approve participant:' },
  make_admin: { icon: 'admin', label: 'Make group admin', data: { role: 'Admin' }, complaint: 'Failed to make participant admin:' },
  dismiss_as_admin: {
    icon: 'remove_admin',
    label: 'Dismiss as admin',
    data: { role: 'Member' },
    complaint: 'Failed to dismiss participant as admin:',
  },
  remove_from_group: {
    icon: 'remove',
    label: 'Remove from Group',
    data: { status: 'left' },
    complaint: 'Failed to remove participant from group:',
  },
} as const;

type Option = keyof typeof options;
type Props = { participant: ChatParticipant; onClose: () => void };

/** What an admin can do with a member. It closes once that is done, and stays when it failed. */
export function GroupOptionsModal({ participant, onClose }: Props) {
  const { colors } = useTheme();
  const { id: participantId, conversationId } = participant;
  const name = getParticipantDisplayName(participant);
  const {
    mutate,
    isPending: isRunning,
    variables,
  } = useUpdateParticipant({
    // Told also when the sheet has been closed meanwhile.
    onError(failure, { data }) {
      // This finds the entry as long as the mutation hands back the same object that `run` passed
      // in. A copy with equal content would match nothing: the failure would go unlogged, though
      // the alert would still be shown.
      const tried = Object.values(options).find((option) => option.data === data);
      if (tried) log.error(tried.complaint, failure);
      alerts.show(
        `Couldn't ${'role' in data ? 'change the role of' : data.status === 'left' ? 'remove' : 'approve'} ${name}`,
        isUnanswered(failure) ? 'Check your connection and try again.' : 'Only admins of this group can do that.',
      );
    },
  });

  // Closing hangs on the success of this one call, while the error handling above belongs to the
  // hook. So `onClose` isn't reached by a failed update.
  const run = (option: Option) => mutate({ participantId, conversationId, data: options[option].data }, { onSuccess: onClose });
  const press = (option: Option) => {
    // Only a removal asks first; the other options are sent at the press. The removal is started
    // by the alert's own button, so Cancel sends nothing and leaves the sheet open.
    if (option !== 'remove_from_group') return run(option);
    alerts.show(
      `Remove ${name}?`,
      `${name} can't read or write anything new in this group. What they have received until now stays on their devices.`,
      [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Remove', style: 'destructive', onPress: () => run(option) },
      ],
    );
  };

  // Offers the opposite of the present role. It is worked out for everybody but shown only for
  // those who aren't pending.
  const roleOption = hasAdminRole(participant) ? 'dismiss_as_admin' : 'make_admin';
  const isPending = participant.status === 'pending';
  // Whoever has been in the group and left it decides for themselves whether to come back. Only who has never joined waits for an admin.
  const isAsked = isPending && participant.joinedAt !== null;
  // There are three cases. Pending with a `joinedAt` leaves only the removal, pending with null
  // gives 'approve' and the removal, and any other status gives the role option and the removal.
  const shown: Option[] = isAsked ? ['remove_from_group'] : [isPending ? 'approve' : roleOption, 'remove_from_group'];
  return (
    <View style={styles.body}>
      <View style={styles.person}>
        <NameAvatar name={name} picture={getParticipantDisplayAvatar(participant)} size={32} />
        <QueltText BodyEmphasized numberOfLines={1} style={{ flexShrink: 1 }}>
          {name}
        </QueltText>
      </View>
      {isAsked && (
        <QueltText SubheadRegular color={colors.figure_secondary} style={CENTRED}>
          {`Waiting for ${name} to join.`}
        </QueltText>
      )}
      <View style={styles.rows}>
        {shown.map((option, index) => {
          // While an update runs, all rows are disabled, but only the one whose `data` was sent
          // shows the spinner. `isRunning` has to be tested before `variables.data`, since there
          // are no variables until the first call.
          const { icon, label, data } = options[option];
          const color = option === 'remove_from_group' ? colors.button_destructive_bg_prominent : colors.figure_gray;
          return (
            <ConversationBaseButton
              key={option}
              index={placeAmong(index, shown.length)}
              disabled={isRunning}
              onPress={() => press(option)}
              leftContent={<AppIconComponent name={icon} size={24} color={color} />}
              rightContent={
                isRunning && variables.data === data && <ActivityIndicator aria-label="Loading" color={colors.figure_secondary} />
              }
              style={[styles.row, { backgroundColor: colors.background_tertiary }]}
            >
              <QueltText BodyRegular color={color}>
                {label}
              </QueltText>
            </ConversationBaseButton>
          );
        })}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  body: { gap: SPACING_16, paddingHorizontal: SPACING_16, paddingBottom: SPACING_24 },
  person: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: SPACING_8, paddingHorizontal: SPACING_24 },
  rows: { gap: 1 },
  row: { minHeight: 56, gap: SPACING_12, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
