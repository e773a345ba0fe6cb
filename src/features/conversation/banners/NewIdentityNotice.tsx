/*
 * Leads from a new identity in the database to the person's consent. useNewIdentity watches the
 * identities that haven't been accepted, picks one participant of this conversation and adds the
 * fitting words. The notice shows them, its button opens an alert, and agreeing there records the
 * consent before the waiting messages are released. Nothing here hides the notice by hand: it goes
 * when the watched rows no longer name a participant.
 */
import { useMemo, useState } from 'react';
import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { newIdentities } from '@/crypto/keys/watched-keys';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import { useOwnDevice } from '@/device/device-provider';
import { log } from '@/platform/basics/log';
import { Touchable } from '@/platform/screen/touchable';
import { alerts } from '@/platform/system/alerts';
import { QueltText, SPACING_12, useTheme } from '@/ui/design';
import { SafetyNumberBottomSheet } from './SafetyNumberBottomSheet';
import { useRelease } from './use-release';
import { WaitingNotice } from './WaitingNotice';

/** Somebody in the conversation whom the person has not accepted in their new identity, with all identities that this is about. */
function useNewIdentity({ participants = [] }: ChatConversation) {
  const ownId = useUser()?.id ?? '';
  const { powerSync } = useDatabase();
  const query = useMemo(() => powerSync && newIdentities(powerSync, ownId), [powerSync, ownId]);
  // The rows aren't limited to this conversation, which is why the key names none; the filter
  // below keeps the participants who occur in them.
  const { data: rows = [] } = useThrottledWatchedQuery(['new-identities'], query ?? null);
  const unknown = participants.filter(({ userId }) => rows.some((row) => row.userId === userId));
  // A contact's new identity comes first, since messages wait for the answer. A new device of one's own holds up nothing.
  const person = unknown.find(({ userId }) => userId !== ownId) ?? unknown[0];
  if (!person) return undefined;
  // One person can have several rows, and one answer covers them all. With rows A/f1, A/f2 and
  // B/f3, and A before B among the participants, the notice is about A with [f1, f2]. B's turn
  // comes once A's rows are gone.
  const { userId } = person;
  const theirs = rows.filter((row) => row.userId === userId);
  const fingerprints = theirs.map(({ fingerprint }) => fingerprint);
  const isWithheld = theirs.some((row) => row.isWithheld);
  return { userId, fingerprints, ...(userId === ownId ? ownDevice(isWithheld) : friendsDevice(getParticipantDisplayName(person))) };
}

const friendsDevice = (name: string) => ({
  isOwn: false,
  notice: `${name} has a new safety number. Your messages wait until you agree to send them.`,
  title: 'New Safety Number',
  question: `${name} has a new device or has installed Mivra again. If you want to be sure that nobody else is reading, compare the new safety number first.`,
  yes: 'Send Messages',
});

/**
 * The wording depends on whether at least one of the new devices is withheld: only then does the
 * notice say that it doesn't get the messages.
 */
const ownDevice = (isWithheld: boolean) => ({
  isOwn: true,
  notice: isWithheld
    ? 'Another device uses your account. It doesn’t get what you write here until you agree.'
    : 'Another device uses your account. Is it yours?',
  title: 'Is the New Device Yours?',
  question: 'Another device has signed in with your account. Only agree if that was you. If not, somebody else may be using your account.',
  yes: 'It’s Mine',
});

/** Says who doesn't get the person's messages yet, and asks whether they may. */
export function NewIdentityNotice({ conversation }: { conversation: ChatConversation }) {
  const { colors } = useTheme();
  // Kept apart from the identity, so that the sheet stays open when the notice disappears, for
  // example because the number was marked as verified in it.
  const [isComparing, setComparing] = useState(false);
  const encryption = useOwnDevice()?.encryption;
  const release = useRelease();
  const identity = useNewIdentity(conversation);

  const ask = () => {
    if (!identity) return;
    // Taken when the button is pressed. An identity that turns up while the alert is open is not
    // in these fingerprints, so the person agrees only to what they were asked about.
    const { userId, fingerprints, title, question, yes, isOwn } = identity;
    // The release has to wait for the consent to be stored. If storing fails, the failure is
    // logged, nothing is released and the notice stays.
    const agree = () =>
      encryption?.agreeToIdentities(userId, fingerprints).then(
        () => release(userId),
        (failure) => log.error('[E2E] Failed to accept a new identity:', failure),
      );
    // Compare is offered only for a contact in a direct conversation, because the sheet has no
    // number to show for a group.
    alerts.show(title, question, [
      { text: 'Not Now', style: 'cancel' },
      ...(conversation.type === 'direct' && !isOwn ? [{ text: 'Compare', onPress: () => setComparing(true) }] : []),
      { text: yes, onPress: () => void agree() },
    ]);
  };

  return (
    <>
      {identity && (
        <WaitingNotice text={identity.notice}>
          <Touchable role="button" hitSlop={SPACING_12} onPress={ask}>
            <QueltText SubheadEmphasized color={colors.primary_accent_blue}>
              Review
            </QueltText>
          </Touchable>
        </WaitingNotice>
      )}
      {isComparing && <SafetyNumberBottomSheet visible onClose={() => setComparing(false)} conversation={conversation} />}
    </>
  );
}
