/*
 * Finds people to mention through the device's database, which is why the query also runs offline.
 */
import { useQuery } from '@tanstack/react-query';
import { findMentionCandidates } from '@/data/people/mention-candidates';
import { useDatabase } from '@/data/use-database';

export function useMentionSearchQuery(query: string, conversationId: string, limit = 10) {
  const { db, conversationsRepo } = useDatabase();
  return useQuery({
    queryKey: ['mention-search', query, conversationId],
    // The query waits for a text, a conversation and the repository; if only the database is
    // absent, the list is empty.
    queryFn: () => (db && conversationsRepo ? findMentionCandidates(db, conversationsRepo, { query, conversationId, limit }) : []),
    enabled: Boolean(query && conversationId && conversationsRepo),
    networkMode: 'always',
    staleTime: 10_000,
    gcTime: 60_000,
  });
}
