import type { ChatParticipant } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { compareNames } from '@/platform/basics/compare-names';

/** Whoever left keeps their place in the list, but belongs to the conversation no longer. */
export const isMember = ({ status }: ChatParticipant) => status !== 'left' && status !== 'deleted';

const rankOf = ({ status }: ChatParticipant) => ['pending', 'active'].indexOf(status ?? '') >>> 0;

/** The person themselves, then who waits for an answer, who takes part and who has left, each by name. */
export function sortMembers(participants: ChatParticipant[], ownUserId: string | undefined): ChatParticipant[] {
  return participants
    .map((participant) => ({
      participant,
      rank: participant.userId === ownUserId ? -1 : rankOf(participant),
      name: getParticipantDisplayName(participant),
    }))
    .sort((a, b) => a.rank - b.rank || compareNames(a.name, b.name))
    .map(({ participant }) => participant);
}

/** Somebody who deleted the conversation has left it, as the others see it. */
export function statusText({ status }: ChatParticipant): string {
  if (status === 'deleted') return 'Left';
  return status ? status.charAt(0).toUpperCase() + status.slice(1) : '';
}
