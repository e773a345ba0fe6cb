import { useQuery } from '@tanstack/react-query';
import { eq } from 'drizzle-orm';
import { type Contact, contacts } from '@/data/schema/people';
import { useDatabase } from '@/data/sync-provider';
import { log } from '@/platform/log';

export const contactKeys = {
  own: (userId: string | undefined) => ['contacts', userId] as const,
  device: ['device-contacts'] as const,
  permission: ['contact-permission-status'] as const,
};

/** Everybody in the person's address book on the server, from the device's copy of it. */
export function useOwnContacts(userId: string | undefined) {
  const { db } = useDatabase();
  return useQuery({
    queryKey: contactKeys.own(userId),
    queryFn: async (): Promise<Contact[]> => {
      if (!userId || !db) return [];
      try {
        return await db.select().from(contacts).where(eq(contacts.ownerUserId, userId));
      } catch (failure) {
        log.error('[ContactsList] Error loading contacts:', failure);
        return [];
      }
    },
    networkMode: 'always',
  });
}
