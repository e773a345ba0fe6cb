import type { CommonPowerSyncDatabase } from '@powersync/common';
import { rowsQuery } from '@/data/watched-query';

/** The identities under which nobody gets the person's messages until the person agrees. */
export const newIdentities = (powerSync: CommonPowerSyncDatabase) =>
  rowsQuery<{ userId: string; fingerprint: string }>(
    powerSync,
    'SELECT user_id AS userId, identity_key_fingerprint AS fingerprint FROM signal_trust_state WHERE needs_agreement = 1',
  );

/** The devices whose keys the server publishes for somebody: whoever has never signed in has none. */
export const publishedKeys = (powerSync: CommonPowerSyncDatabase, userId: string) =>
  rowsQuery<{ id: string }>(powerSync, 'SELECT id FROM signal_device_keys WHERE user_id = ?', [userId]);
