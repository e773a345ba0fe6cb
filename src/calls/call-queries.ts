/*
 * Wraps the call requests in React Query hooks and logs their failures. Starting a call, or ending
 * one whose conversation is given, invalidates that conversation's history, so that lists on the
 * screen load again.
 */
import { useMutation, useQuery } from '@tanstack/react-query';
import { queryClient } from '@/api/query-client';
import { log } from '@/platform/basics/log';
import type { CallType } from './call-records';
import { answerCall, endCall, getCallHistory, initiateCall, joinCall } from './call-requests';

/**
 * Serves as the beginning of longer keys: invalidating ['callHistory', 'c1'] also reaches
 * ['callHistory', 'c1', 20, 0], and so each loaded page of that conversation.
 */
const historyKey = (conversationId: string | undefined) => ['callHistory', conversationId] as const;

/** Each start and each end of a call changes it. */
export const historyChanged = (conversationId: string) => queryClient.invalidateQueries({ queryKey: historyKey(conversationId) });

const failed = (complaint: string) => ({ onError: (failure: Error) => log.error(complaint, failure) });

/** @public */
export const useAnswerCall = () => useMutation({ mutationFn: answerCall, ...failed('Failed to answer call:') });
/** @public */
export const useJoinCall = () => useMutation({ mutationFn: joinCall, ...failed('Failed to join call:') });

/** @public */
export const useInitiateCall = () =>
  useMutation({
    mutationFn: ({ conversationId, callType }: { conversationId: string; callType?: CallType }) => initiateCall(conversationId, callType),
    onSuccess: (_, { conversationId }) => historyChanged(conversationId),
    ...failed('Failed to initiate call:'),
  });

/** @public */
export const useEndCall = () =>
  useMutation({
    mutationFn: ({ callId }: { callId: string; conversationId?: string }) => endCall(callId),
    // The returned promise keeps the mutation pending until the history on the screen has been
    // fetched again.
    onSuccess: (_, { conversationId }) => (conversationId ? historyChanged(conversationId) : undefined),
    ...failed('Failed to end call:'),
  });

/** @public */
export const useCallHistory = (conversationId: string | undefined, limit?: number, offset?: number) =>
  useQuery({
    queryKey: [...historyKey(conversationId), limit, offset],
    // `enabled` stops automatic fetching without a conversation; a `refetch` by hand still gets
    // here, and finds an empty history instead of sending a request.
    queryFn: () => (conversationId ? getCallHistory(conversationId, limit, offset) : { calls: [], total: 0 }),
    enabled: Boolean(conversationId),
    staleTime: 300_000,
  });
