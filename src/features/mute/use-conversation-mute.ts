import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useEffect, useReducer } from 'react';
import { updateParticipant } from '@/api/requests/participants-api';
import { getCurrentMuteOption, type MuteDuration, muteEnd } from '@/chat/mute';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import { useDatabase } from '@/data/use-database';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';

type Mute = { participantId: string; muteDuration: MuteDuration | null };

/** Writes the person's own row; the server hears of it like of every change. */
export function useConversationMute() {
  const { conversationsRepo } = useDatabase();
  const cache = useQueryClient();
  const write = async ({ participantId, muteDuration }: Mute) => {
    const mutedUntil = muteEnd(muteDuration);
    const isMuted = muteDuration !== null;
    const now = clock.iso();
    // In a chat that was just made the row may not have come yet.
    if (!(await conversationsRepo.setMute(participantId, { isMuted, mutedUntil })))
      await updateParticipant(participantId, { is_muted: isMuted, muted_until: mutedUntil, updated_at: now, sent_at: now });
    return { participantId, muteDuration, mutedUntil };
  };
  const after = (what: string) => ({
    networkMode: 'always' as const,
    onSuccess: () => void cache.invalidateQueries({ queryKey: conversationKeys.lists }),
    onError: (failure: Error) => log.error(`Failed to ${what} conversation locally:`, failure),
  });
  const mute = useMutation({ ...after('mute'), mutationFn: write });
  const unmute = useMutation({
    ...after('unmute'),
    mutationFn: ({ participantId }: Pick<Mute, 'participantId'>) => write({ participantId, muteDuration: null }),
  });
  return {
    muteConversation: mute.mutateAsync,
    unmuteConversation: unmute.mutateAsync,
    isMuting: mute.isPending,
    isUnmuting: unmute.isPending,
    getCurrentMuteOption,
  };
}

/** With a longer delay browsers call a timer at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/**
 * Draws its caller anew when a mute runs out. Nothing is written then: this device's clock may be wrong, and the person's others would
 * ring too.
 */
export function useMuteEnd(end: string | null | undefined) {
  const [draws, draw] = useReducer((count: number) => count + 1, 0);
  // For an end that is further away than that, each draw sets the next timer.
  useEffect(() => {
    const left = Date.parse(end ?? '') - clock.shared();
    if (!(left > 0)) return;
    const timer = setTimeout(draw, Math.min(left + 1, LONGEST_TIMER_MS));
    return () => clearTimeout(timer);
  }, [end, draws]);
}
