import type { Row } from '../store/store';

/**
 * Where somebody keeps a conversation in their list is nobody else's business, nor whether they have looked at a request that they
 * haven't answered.
 */
export function placeSeenBy<Place extends Row>(viewerId: string, place: Place): Place {
  if (place.user_id === viewerId) return place;
  const seen = { ...place, is_archived: 0, is_muted: 0, muted_until: null, is_pinned: 0 };
  return place.status === 'pending' ? { ...seen, last_read_at: null, updated_at: place.created_at } : seen;
}
