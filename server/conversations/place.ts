import type { Row, Store } from '../store/store';

export const hasBlocked = (store: Store, userId: string, otherId: string) =>
  store.get('SELECT 1 FROM contacts WHERE owner_user_id = ? AND contact_user_id = ? AND is_blocked = 1', userId, otherId) !== undefined;

/**
 * Where somebody keeps a conversation in their list is nobody else's business, nor whether they have looked at a request that they
 * haven't answered. Whom they have blocked sees them as one who was asked into a group and doesn't answer.
 */
export function placeSeenBy<Place extends Row>(store: Store, viewerId: string, place: Place): Place {
  if (place.user_id === viewerId) return place;
  const seen = { ...place, is_archived: 0, is_muted: 0, muted_until: null, is_pinned: 0 };
  if (place.status !== 'pending') return seen;
  const joined_at = place.joined_at ?? (hasBlocked(store, place.user_id as string, viewerId) ? place.created_at : null);
  return { ...seen, last_read_at: null, updated_at: place.created_at, joined_at };
}
