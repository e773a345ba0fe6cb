/*
 * Searches for users on the server and picks the one whose alias matches exactly.
 * `findUserByAlias` sends its text through `searchUsers` and then compares the hits on the device,
 * so a merely similar hit is not taken for the person.
 */
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient } from './api-client';

export type UserSearchHit = {
  _id: string;
  _source: { alias?: string; firstName?: string; lastName?: string; email?: string; profilePicture?: string };
};
type UserSearch = { query: string; excludeUserIds?: string[]; from?: number; size?: number };

export async function searchUsers({ query, excludeUserIds = [], from = 0, size }: UserSearch): Promise<{ users: UserSearchHit[] }> {
  try {
    // With `||` a size of 0 becomes 20 as well, not only a missing one.
    const { data } = await apiClient.post(`${apiUrl()}/users/search`, { query, excludeUserIds, from, size: size || 20 });
    return data;
  } catch (failure) {
    log.error('[searchUsers] Error:', failure);
    // Passed on after logging, so that a failed search isn't mistaken for one without hits.
    throw failure;
  }
}

/**
 * Takes off a single "@" and only at the very start: with a space before it, the text stays as it
 * is.
 */
export const withoutAt = (text: string) => text.replace(/^@/, '');

/** The form in which aliases are compared: people write them with a leading "@" or without, in any case. */
export const normalizeAlias = (alias: string | null | undefined) => withoutAt((alias ?? '').trim()).toLowerCase();

/** Two missing aliases are never the same. */
export function isSameAlias(first: string | null | undefined, second: string | null | undefined): boolean {
  const alias = normalizeAlias(first);
  // Null, blanks and a lone "@" all come out as an empty text, hence the check before the
  // comparison.
  return alias !== '' && alias === normalizeAlias(second);
}

export const findByAlias = <Item>(list: Item[], alias: string, aliasOf: (item: Item) => string | null | undefined): Item | undefined =>
  list.find((item) => isSameAlias(aliasOf(item), alias));

export async function findUserByAlias(alias: string): Promise<UserSearchHit | null> {
  // Only these 20 hits are compared. An exact match further down the server's list would come back
  // as null.
  const { users } = await searchUsers({ query: alias, size: 20 });
  return findByAlias(users, alias, ({ _source }) => _source.alias) ?? null;
}
