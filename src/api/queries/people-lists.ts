/*
 * Loads lists with limit and offset behind infinite queries. A hook takes its page arithmetic from
 * pagedByServer, which turns a page number into an offset, and getPage fetches that slice and
 * converts its keys to camel case.
 */
import { useInfiniteQuery } from '@tanstack/react-query';
import type { Contact } from '@/data/schema/people';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient } from '../requests/api-client';
import { convertResponseToCamelCase } from '../requests/key-case';
import type { PersonRecord } from './people-queries';

// The server's lists of people, page by page. The app has its contacts on the device, so none of this is loaded.

type Page<Item> = { data: Item[]; pagination: { hasMore: boolean } };
type PageRequest = { limit?: number; offset?: number };

/**
 * Both numbers are sent even when the caller gives none: the defaults make "limit=20&offset=0".
 */
async function getPage<Item>(path: string, { limit = 20, offset = 0 }: PageRequest): Promise<Page<Item>> {
  const query = new URLSearchParams({ limit: String(limit), offset: String(offset) });
  const { data } = await apiClient.get(`${apiUrl()}${path}?${query}`);
  return convertResponseToCamelCase(data);
}

export const getUsers = (page: PageRequest = {}) => getPage<PersonRecord>('/users', page);

export async function getContacts(page: PageRequest = {}): Promise<Page<Contact>> {
  const contacts = await getPage<Contact>('/contacts', page);
  // An empty answer becomes a failure here, so that the query reports an error instead of keeping
  // a page without data.
  if (!contacts) throw new Error('Failed to fetch contacts');
  return contacts;
}

const pagedByServer = (limit: number) => ({
  initialPageParam: 0,
  // Pages count from 0, so the number of loaded pages is also the next page's number: after two
  // pages it is 2, which with a limit of 20 means offset 40. Undefined tells the query that the
  // list has ended.
  getNextPageParam: ({ pagination }: Page<unknown>, pages: unknown[]) => (pagination.hasMore ? pages.length : undefined),
  offset: (page: number) => ({ limit, offset: page * limit }),
});

export function useUsersQuery({ limit = 20, enabled = true }: { limit?: number; enabled?: boolean } = {}) {
  // The helper offset is taken out, so that only real query options are spread below. The limit
  // belongs in the key, since pages of 20 and of 50 cut the list at different places.
  const { offset, ...paged } = pagedByServer(limit);
  return useInfiniteQuery({
    ...paged,
    queryKey: ['users', { limit }],
    queryFn: ({ pageParam }) => getUsers(offset(pageParam)),
    enabled,
  });
}

export function useContactsQuery({ limit = 20, enabled = true }: { limit?: number; enabled?: boolean } = {}) {
  const { offset, ...paged } = pagedByServer(limit);
  return useInfiniteQuery({
    ...paged,
    queryKey: ['contacts-infinite', limit],
    queryFn: ({ pageParam }) => getContacts(offset(pageParam)),
    enabled,
  });
}
