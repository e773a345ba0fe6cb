import { isGuest, type UserData } from '@/chat/user-data';
import { features } from '@/platform/basics/features';
import { keyValue } from '@/platform/storage/key-value';

const keyOf = (userId: string) => `@mivra_history_owed_${userId}`;

/**
 * Written down when somebody comes to a device that has none of their messages. Until these are back, or the person goes on without them,
 * no automatic backup is made: a near-empty one would pass for the latest.
 */
export async function oweHistory(user: UserData) {
  if (features.cloudBackup && !isGuest(user)) await keyValue.write(keyOf(user._id), 'yes');
}

export const isHistoryOwed = async (userId: string) => Boolean(await keyValue.read(keyOf(userId)));
export const settleHistory = (userId: string) => keyValue.remove(keyOf(userId));
