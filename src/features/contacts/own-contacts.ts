import { and, eq, sql } from 'drizzle-orm';
import { contacts } from '@/data/schema/people';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/watched-query';

export const contactKeys = {
  own: (userId: string | undefined) => ['contacts', userId] as const,
  device: ['device-contacts'] as const,
  permission: ['contact-permission-status'] as const,
};

/** Strangers whom the person has blocked have a row too. */
const wasAdded = sql`NOT (${contacts.addedAt} IS NULL AND ${contacts.isBlocked} IS 1)`;

/** Everybody in the person's address book on the server, from the device's copy of it; on a new device that comes a little later. */
export function useOwnContacts(userId: string | undefined) {
  const { db } = useDatabase();
  return useThrottledWatchedQuery(
    contactKeys.own(userId),
    db && userId
      ? db
          .select()
          .from(contacts)
          .where(and(eq(contacts.ownerUserId, userId), wasAdded))
      : null,
  );
}
