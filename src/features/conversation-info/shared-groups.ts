/*
 * Looks up the groups that two people of a direct conversation share, and turns them into rows
 * whose second line names the active people.
 */
import { useMemo } from 'react';
import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useSharedConversationsQuery } from '@/data/conversations/conversation-queries';
import { compareNames } from '@/platform/basics/compare-names';

export type SharedGroupEntry = { id: string; label: string; subLabel: string; avatarUrl: string | null };

/** The person first, then the others by name. */
function namesOf({ participants = [] }: ChatConversation, userId: string): string {
  // `filter` makes a new array, so the sort below leaves the conversation's own list as it is.
  const others = participants.filter((one) => one.userId !== userId && one.status === 'active').map(getParticipantDisplayName);
  return ['you', ...others.sort(compareNames)].join(', ');
}

/** The groups that the person has in common with the other one of a direct conversation, as rows. */
export function useSharedGroups(conversation: ChatConversation, userId: string): SharedGroupEntry[] {
  const other = conversation.participants?.find((participant) => participant.userId !== userId);
  // A group has no single other person, so the query is off there.
  const enabled = conversation.type === 'direct' && Boolean(userId && other);
  const { data } = useSharedConversationsQuery({ user_id: userId, other_user_id: other?.userId, enabled });
  // Rows come from the first page alone, and there are none while there is no data.
  return useMemo(
    () =>
      (data?.pages[0] ?? []).map((group) => ({
        id: group.id,
        label: group.name ?? '',
        subLabel: namesOf(group, userId),
        avatarUrl: group.avatar,
      })),
    [data, userId],
  );
}
