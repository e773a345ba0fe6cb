import { useQuery } from '@tanstack/react-query';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient } from '../requests/api-client';
import { searchUsers } from '../requests/user-search';

/** What the server tells everybody about a person. */
export type PersonRecord = {
  id: string;
  /** empty where somebody has none */
  alias: string;
  firstName?: string;
  lastName?: string;
  userAvatar?: string;
  email?: string;
  accessRole?: string;
  [further: string]: unknown;
};
export const peopleKeys = {
  user: (idOrAlias: string) => ['users', idOrAlias] as const,
  discovery: (query: string, excludeUserIds: string[]) => ['userDiscovery', query, excludeUserIds] as const,
};

const USER_FIELDS = ['id', 'alias', 'firstName', 'lastName', 'email', 'userAvatar', 'accessRole'] as const;
const plainKey = (key: string) => key.replaceAll('_', '').toLowerCase();

/** The record may come by itself or under "data", and its names in either case. Only texts are taken from it. */
export function readUser(answer: unknown): PersonRecord {
  const whole = Object(answer) as Record<string, unknown>;
  const record = Object.entries({ ...whole, ...Object(whole.data) }).filter(([, value]) => typeof value === 'string');
  const byKey = new Map(record.map(([key, value]) => [plainKey(key), value as string]));
  const user = Object.fromEntries(USER_FIELDS.flatMap((name) => (byKey.has(plainKey(name)) ? [[name, byKey.get(plainKey(name))]] : [])));
  if (!user.id) throw new Error('This is no record of a person.');
  return { alias: '', ...user } as PersonRecord;
}

const getUserRecord = async (idOrAlias: string) =>
  readUser((await apiClient.get(`${apiUrl()}/users/${encodeURIComponent(idOrAlias)}`)).data);

export const getChatUser = ({ id }: { id: string }): Promise<PersonRecord> => getUserRecord(id);

export const getUserByAlias = (alias: string): Promise<PersonRecord> => getUserRecord(alias);

/** @public */
export const useUserByAliasQuery = (alias: string, enabled = true) =>
  useQuery({ queryKey: peopleKeys.user(alias), queryFn: () => getUserByAlias(alias), enabled: enabled && alias !== '' });

/** @public */
export const useGetChatUser = ({ id, enabled = true }: { id: string; enabled?: boolean }) =>
  useQuery({ queryKey: peopleKeys.user(id), queryFn: () => getChatUser({ id }), enabled });

/** People on the server whose names match, without those already chosen. */
export const useUserDiscoverySearch = (query: string, excludeUserIds: string[] = []) =>
  useQuery({
    queryKey: peopleKeys.discovery(query, excludeUserIds),
    queryFn: () => searchUsers({ query, excludeUserIds, from: 0, size: 20 }),
    enabled: query !== '',
    // One retry only: the person is looking at an empty list meanwhile.
    retry: 1,
    staleTime: 30_000,
    gcTime: 60_000,
  });
