import { queryOptions, type UseMutationOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';
import type { ChatConversation } from '@/chat/chat-message';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import type { Conversation, ConversationParticipant } from '@/data/schema/conversations';
import { useDatabase, usePowerSync } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import { log } from '@/platform/basics/log';
import { type CreateConversationRequest, createConversation, getConversation, updateConversation } from '../requests/conversations-api';
import { updateParticipant } from '../requests/participants-api';
import { isUnanswered } from '../requests/unanswered';
import { bringLate } from './late-conversation';
import { setConversationSnapshot } from './snapshot-cache';

/** The conversation as the server has it, for one that the device doesn't have yet. To be fetched ahead with `prefetchQuery`. */
export const serverConversation = (id: string) =>
  queryOptions({ queryKey: conversationKeys.serverCopy(id), queryFn: () => getConversation(id), staleTime: 300_000, retry: 1 });

/** One conversation with its people and their roles, current with the local database; null when there is none. */
export function useConversationQuery(id: string | undefined, enabled = true) {
  const { conversationsRepo } = useDatabase();
  const isWanted = Boolean(enabled && id);
  const query = useMemo(
    () => (conversationsRepo && id && isWanted ? conversationsRepo.watchConversation(id) : null),
    [conversationsRepo, id, isWanted],
  );
  const stored = useThrottledWatchedQuery(conversationKeys.one(id ?? ''), query);
  // Only one that hasn't come yet is asked for: the row goes when the person is out, and then the server's copy is out of date.
  const seenId = useRef<string>(undefined);
  if (stored.data) seenId.current = id;
  const isMissing = isWanted && stored.data === null && seenId.current !== id;
  const fetched = useQuery({ ...serverConversation(id ?? ''), enabled: isMissing });
  return {
    data: stored.data ?? (isMissing ? fetched.data : undefined) ?? stored.data,
    isPending: stored.isPending || (isMissing && fetched.isLoading),
    isLoading: stored.isLoading || (isMissing && fetched.isLoading),
    error: stored.error ?? (isMissing && !fetched.data ? reasonOf(fetched.error) : null),
    refetch: stored.refetch,
  };
}

/** The server's own "no" in place of the request's failure: there is no such conversation, or not for this person. */
const reasonOf = (failure: Error | null) => (failure?.cause instanceof Error && !isUnanswered(failure) ? failure.cause : failure);

type Options<Data, Input> = Omit<UseMutationOptions<Data, Error, Input>, 'mutationFn' | 'mutationKey'>;

export function useCreateConversation(options: Options<ChatConversation, CreateConversationRequest> = {}) {
  const cache = useQueryClient();
  const powerSync = usePowerSync();
  return useMutation({
    // Offline it fails at once, with a reason, instead of waiting without a word.
    networkMode: 'always',
    ...options,
    mutationKey: ['create-conversation'],
    mutationFn: async (request: CreateConversationRequest) => {
      const conversation = await createConversation(request);
      setConversationSnapshot(conversation.id, conversation);
      void bringLate(powerSync, conversation.id);
      return conversation;
    },
    onSuccess: async (...result) => {
      await cache.invalidateQueries({ queryKey: conversationKeys.lists });
      await options.onSuccess?.(...result);
    },
  });
}

/** The device keeps the change until there is a line. Only where its row is still to come, as in a new group, is the server asked itself. */
export function useUpdateConversation(options: Options<Conversation | undefined, { id: string; updates: Partial<Conversation> }> = {}) {
  const { conversationsRepo } = useDatabase();
  const cache = useQueryClient();
  return useMutation({
    networkMode: 'always',
    ...options,
    mutationKey: ['update-conversation'],
    mutationFn: async ({ id, updates }) => {
      if (!conversationsRepo) return undefined;
      const stored = await conversationsRepo.updateConversation(id, updates);
      if (stored) return stored;
      const changed = await updateConversation({ conversation: { ...updates, id } });
      // Both only log what went wrong; the person who pressed "save" must hear of it.
      if (!changed) throw new Error('The conversation could not be changed.');
      cache.setQueryData(serverConversation(id).queryKey, changed);
      return changed;
    },
  });
}

/** Reaches the server in the same two ways. */
export function useUpdateParticipantStatus() {
  const { conversationsRepo } = useDatabase();
  const cache = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async ({ participantId, status }: { participantId: string; status: ConversationParticipant['status'] }) => {
      const isStored = await conversationsRepo?.updateParticipantStatus(participantId, status);
      if (!isStored) await updateParticipant(participantId, { status });
    },
    onSuccess: () => cache.invalidateQueries({ queryKey: conversationKeys.lists }),
    onError: (failure) => log.error('Failed to update participant status:', failure),
  });
}
