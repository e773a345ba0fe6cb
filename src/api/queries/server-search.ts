/*
 * Turns search arguments into an ordered list of name-value pairs and sends them through one
 * shared GET helper, which logs a failure under the caller's label and rethrows it. The React
 * Query hook caches item searches by query, types and user.
 */
import { useQuery } from '@tanstack/react-query';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient } from '../requests/api-client';
import { convertResponseToCamelCase } from '../requests/key-case';

// The server's own search. The app searches what is on the device, so none of this is loaded.

async function search(name: string, path: string, parameters: [string, string][]): Promise<unknown> {
  try {
    // Pairs, unlike an object, let a name repeat: types a and b go out as
    // types%5B%5D=a&types%5B%5D=b.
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

/**
 * A limit of 0 drops the parameter; an omitted one sends 10.
 */
export const searchMentions = (query: string, conversationId?: string, limit = 10) =>
  search('Mentions search', '/search/mentions', [
    ['q', query],
    ...(conversationId ? [['conversation_id', conversationId] as [string, string]] : []),
    ...(limit ? [['limit', String(limit)] as [string, string]] : []),
  ]);

export const useSearchQuery = (query: string, types: string[] = [], userId?: string) =>
  useQuery({
    queryKey: ['search', query, types, userId],
    queryFn: () => searchItems(query, types, userId),
    enabled: query !== '',
  });
