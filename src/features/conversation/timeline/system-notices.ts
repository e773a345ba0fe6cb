import type { InAppNotification } from '@/api/notifications/notifications-store';
import type { ChatParticipant } from '@/chat/chat-message';
import { countOf } from '@/chat/formats';
import { aboutPeople } from '@/chat/mentions';
import { nameInLine } from '@/chat/people-names';

const verbs: Record<string, string> = {
  USER_JOINED: 'joined the conversation',
  USER_LEFT: 'left the conversation',
  MESSAGE_PINNED: 'pinned a message',
  MESSAGE_UNPINNED: 'unpinned a message',
  TIMER_SET: '',
};

/** Who made it happen, if it was somebody else: "Mara joined the conversation, added by Jonas". */
const deeds: Record<string, string> = { USER_JOINED: 'added', USER_LEFT: 'removed' };

function timer(seconds: unknown) {
  const count = Number(seconds);
  if (!(count > 0)) return 'turned off that messages delete themselves';
  return `set new messages to delete themselves after ${count % 60 ? countOf(count, 'second') : countOf(count / 60, 'minute')}`;
}

/** In place of a message that this device can't decrypt, yet or for good. */
const missing: Record<string, (from: string) => string> = {
  MESSAGE_AWAITED: (from) => `A message ${from} is still on its way here`,
  CORRECTION_LOST: () => 'The message above was corrected. The new text can’t be opened here',
  TEXT_LATE: () => 'The text above came here long after it was written',
  MESSAGE_LOST: (from) => `A message ${from} can’t be opened here`,
};

/** What was said there before the person came to this device isn't here. */
export const isAboutEarlier = ({ notificationType }: InAppNotification) => notificationType === 'MESSAGES_EARLIER';

/** A message that is here was corrected, and only another device can have the new text. */
export const isAboutCorrection = ({ notificationType }: InAppNotification) => notificationType === 'CORRECTION_LOST';

const shown = new Set([...Object.keys(verbs), ...Object.keys(missing), 'NEW_CONVERSATION', 'MESSAGES_EARLIER']);

/** Whether the notice belongs between the messages. Most others tell of messages that stand there already. */
export const shouldDisplayNotification = ({ notificationType }: InAppNotification) => shown.has(notificationType ?? '');

/** Whether the notice leads to a message. */
export const isAboutPin = ({ notificationType }: InAppNotification) =>
  notificationType === 'MESSAGE_PINNED' || notificationType === 'MESSAGE_UNPINNED';

/** The names that come along are the server's, which could put a sentence of its own there: people go by those that they have in the conversation. */
export function withKnownNames(notice: InAppNotification, participants: ChatParticipant[] = []): InAppNotification {
  return { ...notice, senderName: nameInLine(participants, notice.senderID), byName: nameInLine(participants, notice.byID) };
}

export function formatSystemNotification(notice: InAppNotification, currentUserId?: string): string {
  const { notificationType = '', senderID, senderName, byID, byName, messageContent } = notice;
  if (notificationType === 'NEW_CONVERSATION') return 'Conversation started';
  if (Object.hasOwn(verbs, notificationType)) {
    const isOwn = (id: unknown) => Boolean(currentUserId) && id === currentUserId;
    const deed = Object.hasOwn(deeds, notificationType) && byID && byID !== senderID && deeds[notificationType];
    const people = [isOwn(senderID) ? 'You' : String(senderName || 'Someone'), isOwn(byID) ? 'you' : String(byName || 'someone')];
    return aboutPeople(people.slice(0, deed ? 2 : 1), (who, by) => {
      const line = `${who} ${verbs[notificationType] || timer(notice.seconds)}`;
      return deed ? `${line}, ${deed} by ${by}` : line;
    });
  }
  if (Object.hasOwn(missing, notificationType))
    return senderID === currentUserId
      ? String(missing[notificationType]?.('from your other device'))
      : aboutPeople([String(senderName || 'somebody')], (who) => String(missing[notificationType]?.(`from ${who}`)));
  return String(messageContent || 'System notification');
}
