import { now } from './accounts/sessions';
import type { Store } from './store/store';

const DAY_MS = 86_400_000;

/** Ends what has run out: mutes, sessions, and events for devices that never came back. */
export function tidy(store: Store) {
  store.run('UPDATE conversation_participants SET is_muted = 0, muted_until = NULL, updated_at = ?1 WHERE muted_until <= ?1', now());
  store.run('DELETE FROM sessions WHERE expires_at <= ?', Date.now());
  store.run('DELETE FROM device_events WHERE created_at < ?', new Date(Date.now() - 30 * DAY_MS).toISOString());
}
