import type { CommonPowerSyncDatabase } from '@powersync/common';
import { rowsQuery } from '@/data/watched-query';

/**
 * The identities that wait for the person's word: those under which nobody gets their messages before that, and their own devices that came
 * after this one had looked around.
 */
export const newIdentities = (powerSync: CommonPowerSyncDatabase, ownId: string) =>
  rowsQuery<{ userId: string; fingerprint: string; isWithheld: number }>(
    powerSync,
    `SELECT user_id AS userId, identity_key_fingerprint AS fingerprint, needs_agreement = 1 AS isWithheld FROM signal_trust_state
     WHERE needs_agreement = 1 OR user_id = ? AND trust_level <> 'verified'
       AND EXISTS (SELECT 1 FROM signal_trust_state WHERE user_id = ? AND trust_level = 'verified')`,
    [ownId, ownId],
  );

/** The devices whose keys the server publishes for somebody: whoever has never signed in has none. */
export const publishedKeys = (powerSync: CommonPowerSyncDatabase, userId: string) =>
  rowsQuery<{ id: string }>(powerSync, 'SELECT id FROM signal_device_keys WHERE user_id = ?', [userId]);
