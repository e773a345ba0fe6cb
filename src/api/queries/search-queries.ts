/*
 * Sends searches to the server and looks up people to mention on the device. The server searches
 * build their parameters and share one helper for the request, the key conversion and the logging.
 * The mention hook goes past that helper to the local database and therefore works offline too.
 */
import { useQuery } from '@tanstack/react-query';
import { findMentionCandidates } from '@/data/people/mention-candidates';
import { useDatabase } from '@/data/use-database';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient } from '../requests/api-client';
import { convertResponseToCamelCase } from '../requests/key-case';

export const searchKeys = {
  // Whatever changes the answer is part of the key, so that one person's results aren't shown for
  // another.
  items: (query: string, types: string[], userId?: string) => ['search', query, types, userId] as const,
  // Equal to the key in mention-search.ts, so both hooks share their cached results. Changing one
  // of them alone would part them.
  mentions: (query: string, conversationId: string) => ['mention-search', query, conversationId] as const,
};

/**
 * Parameters come as pairs because a name may occur more than once: the types "a" and "b" are sent
 * as two "types[]" entries, which an object couldn't hold. The name serves only the log.
 */
async function search(name: string, path: string, parameters: [string, string][]): Promise<unknown> {
  try {
    const { data } = await apiClient.get(`${apiUrl()}${path}?${new URLSearchParams(parameters)}`);
    return convertResponseToCamelCase(data);
  } catch (failure) {
    log.error(`${name} request failed:`, failure);
    // Thrown again after logging, since a query would otherwise take the failure for an answer
    // without data.
    throw failure;
  }
}

/**
 * Without a person the "user_id" parameter is left out altogether, not sent empty.
 */
export const searchItems = (query: string, types: string[], userId?: string) =>
  search('Search', '/search', [
    ['q', query],
    ...types.map((type): [string, string] => ['types[]', type]),
    ...(userId ? [['user_id', userId] as [string, string]] : []),
  ]);

/** @public */
export const searchMentions = (query: string, conversationId?: string, limit = 10) =>
  search('Mentions search', '/search/mentions', [
    ['q', query],
    ...(conversationId ? [['conversation_id', conversationId] as [string, string]] : []),
    ...(limit ? [['limit', String(limit)] as [string, string]] : []),
  ]);

/** @public */
export const useSearchQuery = (query: string, types: string[] = [], userId?: string) =>
  useQuery({
    queryKey: searchKeys.items(query, types, userId),
    queryFn: () => searchItems(query, types, userId),
    enabled: query !== '',
  });

export function useMentionSearchQuery(query: string, conversationId: string, limit = 10) {
  const { db, conversationsRepo } = useDatabase();
  return useQuery({
    queryKey: searchKeys.mentions(query, conversationId),
    // The repository is already required by "enabled"; without the database the answer is an empty
    // list, not an error.
    queryFn: () => (db && conversationsRepo ? findMentionCandidates(db, conversationsRepo, { query, conversationId, limit }) : []),
    enabled: Boolean(query && conversationId && conversationsRepo),
    networkMode: 'always',
    staleTime: 10_000,
    gcTime: 60_000,
  });
}
