import type { Store } from '../store/store';

const isBlockedBy = (store: Store, userId: string, otherId: string) =>
  store.get<{ is_blocked: number }>('SELECT is_blocked FROM contacts WHERE owner_user_id = ? AND contact_user_id = ?', userId, otherId)
    ?.is_blocked;

export const hasBlocked = (store: Store, userId: string, otherId: string) => isBlockedBy(store, userId, otherId) === 1;

/** Whether a stranger's group is still a request to somebody. */
export const isUnasked = (store: Store, conversationId: string, userId: string) =>
  store.get('SELECT 1 FROM unasked WHERE conversation_id = ? AND user_id = ?', conversationId, userId) !== undefined;

/**
 * Whether somebody shows another member neither that they are there nor what they read and write, and isn't called by them: whoever is
 * blocked, and strangers as long as their group is a request.
 */
export function hidesFrom(store: Store, conversationId: string, userId: string, otherId: string) {
  if (userId === otherId) return false;
  const isBlocked = isBlockedBy(store, userId, otherId);
  return isBlocked === undefined ? isUnasked(store, conversationId, userId) : isBlocked === 1;
}

/** Somebody has answered a stranger's group: what they had read there until then comes once more to those from whom it was hidden. */
export const showWhatWasRead = (store: Store, conversationId: string, userId: string) =>
  store.run('UPDATE message_read_receipts SET read_at = read_at WHERE conversation_id = ? AND user_id = ?', conversationId, userId);
