import { now } from './accounts/sessions';
import type { Store } from './store/store';

const KEPT_MS = 30 * 86_400_000;

/** Ends what has run out: mutes, sessions, and events for devices that never came back. */
export function tidy(store: Store) {
  store.run('UPDATE conversation_participants SET is_muted = 0, muted_until = NULL, updated_at = ?1 WHERE muted_until <= ?1', now());
  store.run('DELETE FROM sessions WHERE expires_at <= ?', Date.now());
  // Checks the oldest event first, since a DELETE by date would read the whole table each time.
  const oldest = store.get<{ created_at: string }>('SELECT created_at FROM device_events ORDER BY number LIMIT 1');
  const limit = new Date(Date.now() - KEPT_MS).toISOString();
  if (oldest && oldest.created_at < limit) store.run('DELETE FROM device_events WHERE created_at < ?', limit);
}
