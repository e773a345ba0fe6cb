import { useMutation, useQueryClient } from '@tanstack/react-query';
import { muteConversation, unmuteConversation, updateParticipant } from '@/api/requests/participants-api';
import { isUnanswered } from '@/api/requests/unanswered';
import type { MuteDuration } from '@/chat/mute';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import { log } from '@/platform/basics/log';

type Change = {
  participantId: string;
  /** a role by its name, "left" for whoever is removed, or "active" for somebody who waits for an admin */
  data: { role: 'Admin' | 'Member' } | { status: 'left' | 'active' };
  conversationId?: string;
};

/**
 * Has the server change a member, and fails when it doesn't. Nothing is written here meanwhile: the group would look safe from somebody
 * who still reads it.
 */
export function useUpdateParticipant({ onError }: { onError?: (failure: Error, change: Change) => void } = {}) {
  const cache = useQueryClient();
  return useMutation({
    networkMode: 'always',
    // One retry: the change can be repeated, and a lost answer mustn't look like a refusal.
    retry: (failures, failure) => failures < 1 && isUnanswered(failure),
    mutationFn: ({ participantId, data }: Change) => updateParticipant(participantId, data),
    onSuccess(_answer, { conversationId }) {
      void cache.invalidateQueries({ queryKey: conversationKeys.list() });
      if (conversationId) void cache.invalidateQueries({ queryKey: conversationKeys.one(conversationId) });
    },
    onError(failure, change) {
      log.error('Failed to update participant:', failure);
      onError?.(failure, change);
    },
  });
}

type Muted = { participantId: string; conversationId?: string };

function useMuteMutation<Change extends Muted>(what: 'mute' | 'unmute', mutationFn: (change: Change) => Promise<unknown>) {
  const cache = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn,
    onSuccess(_answer, { conversationId }) {
      void cache.invalidateQueries({ queryKey: conversationKeys.lists });
      if (conversationId) void cache.invalidateQueries({ queryKey: conversationKeys.one(conversationId) });
    },
    onError: (failure) => log.error(`Failed to ${what} conversation:`, failure),
  });
}

/** Has the server mute a conversation. `useConversationMute` does it on the device, also in a tunnel. @public */
export const useMuteConversation = () =>
  useMuteMutation('mute', ({ participantId, muteDuration }: Muted & { muteDuration: MuteDuration }) =>
    muteConversation(participantId, muteDuration),
  );

/** @public */
export const useUnmuteConversation = () => useMuteMutation('unmute', ({ participantId }: Muted) => unmuteConversation(participantId));
