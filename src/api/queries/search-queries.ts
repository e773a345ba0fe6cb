import { useQuery } from '@tanstack/react-query';
import type { ConversationRepository } from '@/data/conversations/conversation-repository';
import { oneOf } from '@/data/one-of';
import type { Database } from '@/data/power-sync-manager';
import { contacts } from '@/data/schema/people';
import { useDatabase } from '@/data/use-database';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient } from '../requests/api-client';
import { convertResponseToCamelCase } from '../requests/key-case';

/** Somebody who can be mentioned in a conversation. */
export type MentionCandidate = { id: string; alias: string; fullname: string; avatar: string };

export const searchKeys = {
  items: (query: string, types: string[], userId?: string) => ['search', query, types, userId] as const,
  mentions: (query: string, conversationId: string) => ['mention-search', query, conversationId] as const,
};

async function search(name: string, path: string, parameters: [string, string][]): Promise<unknown> {
  try {
    const { data } = await apiClient.get(`${apiUrl()}${path}?${new URLSearchParams(parameters)}`);
    return convertResponseToCamelCase(data);
  } catch (failure) {
    log.error(`${name} request failed:`, failure);
    throw failure;
  }
}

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

/** Who can be mentioned for the text, under the names by which the person knows them. */
export async function findMentionCandidates(
  db: Database,
  conversationsRepo: ConversationRepository,
  search: { query: string; conversationId: string; limit: number },
): Promise<MentionCandidate[]> {
  const people = await conversationsRepo.searchConversationParticipants(search.conversationId, search.query, search.limit);
  const ids = people.map(({ userId }) => userId);
  const known = await db.select().from(contacts).where(oneOf(contacts.contactUserId, ids));
  return people.map(({ userId, userAlias, userAvatar }) => {
    const contact = known.find(({ contactUserId }) => contactUserId === userId);
    const name = contact?.firstName && contact.lastName && `${contact.firstName} ${contact.lastName}`;
    return {
      id: userId,
      alias: userAlias || '',
      fullname: name || contact?.alias || userAlias || '',
      avatar: contact?.avatarUrl || userAvatar || '',
    };
  });
}

export function useMentionSearchQuery(query: string, conversationId: string, limit = 10) {
  const { db, conversationsRepo } = useDatabase();
  return useQuery({
    queryKey: searchKeys.mentions(query, conversationId),
    queryFn: () => (db && conversationsRepo ? findMentionCandidates(db, conversationsRepo, { query, conversationId, limit }) : []),
    enabled: Boolean(query && conversationId && conversationsRepo),
    networkMode: 'always',
    staleTime: 10_000,
    gcTime: 60_000,
  });
}
