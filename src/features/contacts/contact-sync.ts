import type { CommonPowerSyncDatabase } from '@powersync/common';
import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { usePowerSync } from '@/data/sync-provider';
import { useUser } from '@/messaging/chat-store/chat-store';
import { alerts } from '@/platform/alerts';
import { clock } from '@/platform/clock';
import { newId } from '@/platform/ids';
import { openAppSettings } from '@/platform/links';
import { log } from '@/platform/log';
import { type DeviceContact, useContactConfig } from './contact-config';
import { contactKeys } from './own-contacts';

/** Somebody from the address book who uses Mivra, as the server knows them. */
export type FoundUser = {
  _id: string;
  alias?: string | null;
  firstName?: string | null;
  lastName?: string | null;
  email?: string | null;
  profilePicture?: string | null;
};
export type ContactSyncResult = { existingUsers: FoundUser[]; invitableContacts: DeviceContact[] };

const NOTHING_FOUND: ContactSyncResult = { existingUsers: [], invitableContacts: [] };

/** Contact discovery is off in this build: nobody is ever found. */
export function useContactSync(onFound?: (result: ContactSyncResult) => Promise<void> | void) {
  const syncContacts = useCallback(async () => onFound?.(NOTHING_FOUND), [onFound]);
  return { syncContacts, isSyncing: false, error: null as Error | null };
}

async function saveContact(powerSync: CommonPowerSyncDatabase, ownerId: string, user: FoundUser) {
  const now = clock.iso();
  const picture = user.profilePicture || '';
  const known = await powerSync.getOptional('SELECT id FROM contacts WHERE owner_user_id = ? AND contact_user_id = ?', [ownerId, user._id]);
  if (known) {
    await powerSync.execute('UPDATE contacts SET avatar_url = ?, updated_at = ? WHERE owner_user_id = ? AND contact_user_id = ?', [
      picture,
      now,
      ownerId,
      user._id,
    ]);
    return;
  }
  const row = {
    id: newId(),
    owner_user_id: ownerId,
    contact_user_id: user._id,
    alias: user.alias || '',
    first_name: user.firstName || '',
    last_name: user.lastName || '',
    avatar_url: picture,
    email: user.email || '',
    status: 'active',
    is_favorite: 0,
    added_at: now,
    created_at: now,
    updated_at: now,
  };
  await powerSync.execute(
    `INSERT INTO contacts (${Object.keys(row).join(', ')}) VALUES (${Object.keys(row).map(() => '?')})`,
    Object.values(row),
  );
}

/** New people become contacts; those who are contacts already keep their names and get their current picture. */
export async function saveFoundUsers(powerSync: CommonPowerSyncDatabase, ownerId: string, users: FoundUser[]) {
  for (const user of users)
    await saveContact(powerSync, ownerId, user).catch((failure) => log.error('[ContactSync] Error saving contact:', failure));
}

/** Looks for the people of the address book on the server and keeps those who are there. */
export function useContactSyncManager() {
  const cache = useQueryClient();
  const powerSync = usePowerSync();
  const ownerId = useUser()?.id;
  const { deviceReader } = useContactConfig();
  const save = useCallback(
    async ({ existingUsers }: ContactSyncResult) => {
      if (!ownerId || !powerSync) return log.error('[ContactSync] Missing currentUser or powerSync');
      await saveFoundUsers(powerSync, ownerId, existingUsers);
      await cache.invalidateQueries({ queryKey: contactKeys.own(ownerId) });
      await cache.invalidateQueries({ queryKey: contactKeys.device });
    },
    [cache, powerSync, ownerId],
  );
  const sync = useContactSync(save);

  const { error } = sync;
  useEffect(() => {
    if (!error?.message.includes('permission denied')) return;
    void deviceReader.checkPermission().then((isGranted) => {
      if (isGranted) return;
      alerts.show('Contacts Permission Required', 'Please enable contacts access in Settings to sync your contacts.', [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Open Settings', onPress: openAppSettings },
      ]);
    });
  }, [error, deviceReader]);
  return sync;
}
