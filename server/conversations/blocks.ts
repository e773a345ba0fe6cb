import type { Store } from '../store/store';

export const hasBlocked = (store: Store, userId: string, otherId: string) =>
  store.get('SELECT 1 FROM contacts WHERE owner_user_id = ? AND contact_user_id = ? AND is_blocked = 1', userId, otherId) !== undefined;
