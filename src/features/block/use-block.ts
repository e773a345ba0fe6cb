import type { ChatConversation } from '@/chat/chat-message';
import { isBlocked } from '@/chat/may-write';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useDatabase } from '@/data/use-database';
import { alerts } from '@/platform/system/alerts';

/** Keeps the other one of a direct conversation away, after a question, or lets them write again. */
export function useBlock(conversation: ChatConversation) {
  const { contactsRepo } = useDatabase();
  const person = conversation.participants?.find(({ contact }) => contact);
  const name = getParticipantDisplayName(person);
  const isNow = isBlocked(conversation);
  const toggle = async () => {
    // The repository has logged what went wrong.
    if (!person?.contact || !(await contactsRepo.toggleBlocked(person.contact.id)))
      alerts.show(`Couldn't ${isNow ? 'unblock' : 'block'} ${name}`, 'Try again in a moment.');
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
