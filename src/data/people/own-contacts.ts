import { useEffect, useMemo } from 'react';
import { log } from '@/platform/basics/log';
import { useDatabase } from '../use-database';
import { useThrottledWatchedQuery } from '../use-throttled-watched-query';

export const contactKeys = {
  own: (userId: string | undefined) => ['contacts', userId] as const,
  device: ['device-contacts'] as const,
  permission: ['contact-permission-status'] as const,
};

/** Everybody in the person's address book on the server, from the device's copy of it; on a new device that comes a little later. */
export function useOwnContacts(userId: string | undefined) {
  const { contactsRepo } = useDatabase();
  const query = useMemo(() => (contactsRepo && userId ? contactsRepo.watchContacts(userId) : null), [contactsRepo, userId]);
  const contacts = useThrottledWatchedQuery(contactKeys.own(userId), query);
  const { error } = contacts;
  useEffect(() => {
    if (error) log.error('[ContactsList] Error loading contacts:', error);
  }, [error]);
  return contacts;
}
