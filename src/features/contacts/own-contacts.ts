import { useMemo } from 'react';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';

export const contactKeys = {
  own: (userId: string | undefined) => ['contacts', userId] as const,
  device: ['device-contacts'] as const,
  permission: ['contact-permission-status'] as const,
};

/** Everybody in the person's address book on the server, from the device's copy of it; on a new device that comes a little later. */
export function useOwnContacts(userId: string | undefined) {
  const { contactsRepo } = useDatabase();
  const query = useMemo(() => (contactsRepo && userId ? contactsRepo.watchContacts(userId) : null), [contactsRepo, userId]);
  return useThrottledWatchedQuery(contactKeys.own(userId), query);
}
