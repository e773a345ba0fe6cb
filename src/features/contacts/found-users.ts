import type { CommonPowerSyncDatabase } from '@powersync/common';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';

/** Somebody from the address book who uses Mivra, as the server knows them. */
export type FoundUser = {
  _id: string;
  alias?: string | null;
  firstName?: string | null;
  lastName?: string | null;
  email?: string | null;
  profilePicture?: string | null;
};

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
