import { log } from '@/platform/basics/log';
import { apiUrl, settings } from '@/platform/basics/settings';
import { apiClient } from './api-client';

export type UserSearchHit = {
  _id: string;
  _source: { alias?: string; firstName?: string; lastName?: string; email?: string; profilePicture?: string };
};
type UserSearch = { query: string; excludeUserIds?: string[]; from?: number; size?: number };

export async function searchUsers({ query, excludeUserIds = [], from = 0, size }: UserSearch): Promise<{ users: UserSearchHit[] }> {
  try {
    const { data } = await apiClient.post(`${apiUrl()}/users/search`, { query, excludeUserIds, from, size: size || 20 });
    return data;
  } catch (failure) {
    log.error('[searchUsers] Error:', failure);
    throw failure;
  }
}

const withoutAt = (text: string) => text.replace(/^@/, '');

/** The form in which aliases are compared: people write them with a leading "@" or without, in any case. */
export const normalizeAlias = (alias: string | null | undefined) => withoutAt((alias ?? '').trim()).toLowerCase();

/** Two missing aliases are never the same. */
export function isSameAlias(first: string | null | undefined, second: string | null | undefined): boolean {
  const alias = normalizeAlias(first);
  return alias !== '' && alias === normalizeAlias(second);
}

export const findByAlias = <Item>(list: Item[], alias: string, aliasOf: (item: Item) => string | null | undefined): Item | undefined =>
  list.find((item) => isSameAlias(aliasOf(item), alias));

export async function findUserByAlias(alias: string): Promise<UserSearchHit | null> {
  const { users } = await searchUsers({ query: alias, size: 20 });
  return findByAlias(users, alias, ({ _source }) => _source.alias) ?? null;
}

export const hostFromUrl = (address: string): string | null => /^https?:\/\/([^/?#:]+)/i.exec(address.trim())?.[1]?.toLowerCase() ?? null;

/** The server's host: add links in their web form lead there. */
export const QR_CONNECT_HOST = hostFromUrl(settings.serverUrl);

/**
 * A link that carries a person's alias. Who opens it starts a conversation with them: in the app, or by way of the page that the server has
 * there, so it names the server as the app itself finds it.
 */
export function buildAddLink(alias: string, server = settings.serverUrl): string | null {
  const [origin] = /^https?:\/\/[^/?#]+/i.exec(server.trim()) ?? [];
  return origin ? `${origin}/add/${encodeURIComponent(alias)}` : null;
}

const ADD_LINK = /^(?:https?:\/\/([^/?#]+)\/|mivra:\/\/\/?)add\/([^/?#]+)\/?(?:[?#].*)?$/is;

/** The alias of an add link in either form. A web link counts only on our own host. */
export function parseAddLink(text: string | null | undefined, host = QR_CONNECT_HOST): string | null {
  const [, authority, segment] = ADD_LINK.exec((text ?? '').trim()) ?? [];
  if (!segment) return null;
  if (authority && (!host || authority.replace(/:\d+$/, '').toLowerCase() !== host.toLowerCase())) return null;
  try {
    return withoutAt(decodeURIComponent(segment).trim()) || null;
  } catch {
    return null;
  }
}
