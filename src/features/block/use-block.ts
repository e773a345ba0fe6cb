import type { ChatConversation } from '@/chat/chat-message';
import { isBlocked } from '@/chat/may-write';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';

/**
 * Keeps the other one of a direct conversation away, after a question, or lets them write again. The contact's row says so from then on: by
 * that the server turns away what they send, and `mayWrite` closes the composer.
 */
export function useBlock(conversation: ChatConversation) {
  const { contactsRepo } = useDatabase();
  const ownerUserId = useUser()?.id ?? '';
  const person = conversation.participants?.find(({ userId }) => userId !== ownerUserId);
  const name = getParticipantDisplayName(person);
  const isNow = isBlocked(conversation);

  /** Gives whether it is done. */
  const change = async () => {
    if (!person) return false;
    const { contact, userId: contactUserId, userAlias: alias, userAvatar: avatarUrl } = person;
    if (!contact) await contactsRepo.blockStranger({ ownerUserId, contactUserId, alias, avatarUrl });
    else if (isNow && !contact.addedAt) await contactsRepo.deleteContact(contact.id);
    else return Boolean(await contactsRepo.toggleBlocked(contact.id));
    return true;
  };
  const toggle = async () => {
    const isDone = await change().catch((failure) => log.error('Failed to toggle blocked:', failure));
    if (!isDone) alerts.show(`Couldn't ${isNow ? 'unblock' : 'block'} ${name}`, 'Try again in a moment.');
  };
  const block = () =>
    alerts.show(
      `Block ${name}?`,
      `${name} can't write to you or call you here, nor see whether you are online. In groups you still read each other.`,
      [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Block', style: 'destructive', onPress: () => void toggle() },
      ],
    );
  return { name, isBlocked: isNow, toggleBlocked: isNow ? () => void toggle() : block };
}
