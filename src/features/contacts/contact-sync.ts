/*
 * Connects a contact sync with the stored contacts. The manager passes its save function to
 * useContactSync, whose syncContacts calls it with an empty result, so a run writes no contact but
 * still invalidates the two cached lists. An effect beside it watches the sync's error and offers
 * the way to the settings when that speaks of a denied permission.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { useUser } from '@/chat/store/chat-store';
import { contactKeys } from '@/data/people/own-contacts';
import { useDatabase } from '@/data/use-database';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { openAppSettings } from '@/platform/system/links';
import { type DeviceContact, useContactConfig } from './contact-config';
import { type FoundUser, saveFoundUsers } from './found-users';

export type ContactSyncResult = { existingUsers: FoundUser[]; invitableContacts: DeviceContact[] };

const NOTHING_FOUND: ContactSyncResult = { existingUsers: [], invitableContacts: [] };

/** Contact discovery is off in this build: nobody is ever found. */
export function useContactSync(onFound?: (result: ContactSyncResult) => Promise<void> | void) {
  const syncContacts = useCallback(async () => onFound?.(NOTHING_FOUND), [onFound]);
  return { syncContacts, isSyncing: false, error: null as Error | null };
}

/** Looks for the people of the address book on the server and keeps those who are there. */
export function useContactSyncManager() {
  const cache = useQueryClient();
  const { contactsRepo } = useDatabase();
  const ownerId = useUser()?.id;
  const { deviceReader } = useContactConfig();
  // Memoized because syncContacts depends on it: a new function on each render would give callers
  // a new syncContacts each time.
  const save = useCallback(
    async ({ existingUsers }: ContactSyncResult) => {
      // Without a user id or a repository there is nowhere to save. This is logged and the promise
      // still resolves, so the caller of syncContacts sees no failure.
      if (!ownerId || !contactsRepo) return log.error('[ContactSync] Missing currentUser or powerSync');
      await saveFoundUsers(contactsRepo, ownerId, existingUsers);
      // Has to follow the saves, or the list could be fetched again before the new rows are in it.
      await cache.invalidateQueries({ queryKey: contactKeys.own(ownerId) });
      await cache.invalidateQueries({ queryKey: contactKeys.device });
    },
    [cache, contactsRepo, ownerId],
  );
  const sync = useContactSync(save);

  const { error } = sync;
  useEffect(() => {
    // A null error gives undefined here, so the effect stops before it asks for the permission.
    if (!error?.message.includes('permission denied')) return;
    void deviceReader.checkPermission().then((isGranted) => {
      // The error may be older than the person's last visit to the settings, so the alert depends
      // on what the reader says now.
      if (isGranted) return;
      alerts.show('Contacts Permission Required', 'Please enable contacts access in Settings to sync your contacts.', [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Open Settings', onPress: openAppSettings },
      ]);
    });
  }, [error, deviceReader]);
  return sync;
}
