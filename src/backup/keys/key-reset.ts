/*
 * Wipes this device's encryption keys store by store, and can build and register a new set
 * afterwards. Clearing collects failures in a report instead of throwing, and a reset goes on only
 * when that report has none. It then generates keys, reads them back as a bundle, hands the public
 * part to the caller's `register`, and marks the prekeys as uploaded last.
 */
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { SIGNAL_KEYCHAIN } from '@/crypto/constants';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import type { DeviceKeyRegistration } from '@/crypto/keys/key-server';
import { published } from '@/crypto/keys/register-keys';
import type { Database } from '@/data/database';
import * as keys from '@/data/schema/keys';
import { log, reasonOf } from '@/platform/basics/log';
import { secrets } from '@/platform/storage/secrets';

const { IDENTITY_KEY, PREKEYS, SIGNED_PREKEY, TRUST } = SIGNAL_KEYCHAIN;

/** Each store with what it is called in a report; its private half, where it has one, goes first. */
const STORES = {
  identityKey: { name: 'identity key', service: IDENTITY_KEY, table: keys.signalIdentity },
  prekeys: { name: 'prekeys', service: PREKEYS, table: keys.signalPrekeys },
  signedPrekeys: { name: 'signed prekeys', service: SIGNED_PREKEY, table: keys.signalSignedPrekey },
  sessions: { name: 'sessions', table: keys.signalSessions },
  senderKeys: { name: 'sender keys', table: keys.signalSenderKeys },
  groupEpochs: { name: 'group epochs', table: keys.signalGroupEpochs },
  pendingGroupMessages: { name: 'pending group messages', table: keys.pendingGroupMessages },
  trustStates: { name: 'trust states', service: TRUST, table: keys.signalTrustState },
} satisfies Record<string, { name: string; service?: string; table: SQLiteTable }>;
type Store = keyof typeof STORES;

export type KeyClearReport = { success: boolean; cleared: Record<Store, boolean>; errors: string[] };
export type KeyResetResult = { success: boolean; clearResult: KeyClearReport; registered: boolean; error?: string };

/** Removes every trace of encryption keys from this device. A store that refuses doesn't save the others. */
export async function clearAllE2EKeys(db: Database): Promise<KeyClearReport> {
  // Every store starts as not cleared, so one that fails keeps false without further work in the
  // catch.
  const cleared = Object.fromEntries(Object.keys(STORES).map((store) => [store, false])) as Record<Store, boolean>;
  const errors: string[] = [];
  for (const store of Object.keys(STORES) as Store[]) {
    const { name, table, ...privateHalf } = STORES[store];
    try {
      // Should the keychain refuse, the table below is left untouched and the loop moves on to the
      // next store. Stores without a service go straight to their table.
      if ('service' in privateHalf) await secrets.remove(privateHalf.service);
      await db.delete(table);
      // Reached only when both halves are gone.
      cleared[store] = true;
    } catch (failure) {
      const error = `Failed to clear ${name}: ${reasonOf(failure)}`;
      errors.push(error);
      log.error(`[ClearLegacyKeys] ${error}`);
    }
  }
  return { success: errors.length === 0, cleared, errors };
}

/** Whether this device has an identity at all, whole or not. */
export async function hasLegacyKeys(db: Database): Promise<boolean> {
  try {
    // Either half is enough: a secret without a row, or a row without a secret, counts as an
    // identity. Rows are counted only when the keychain holds nothing.
    return (await secrets.read(IDENTITY_KEY)) !== null || (await db.$count(keys.signalIdentity)) > 0;
  } catch {
    // A failed read gives the same answer as an empty device, so false alone doesn't prove that no
    // keys are there.
    return false;
  }
}

/** Gives this device a new identity and tells the server through `register`. @public */
export async function resetAndRegenerateE2EKeys(
  db: Database,
  deviceId: string,
  register: (registration: DeviceKeyRegistration) => Promise<unknown>,
): Promise<KeyResetResult> {
  const clearResult = await clearAllE2EKeys(db);
  // Carries the clearing report along, so a caller can still see which stores were emptied when a
  // later step fails.
  const failed = (error: string): KeyResetResult => {
    log.error(`[ResetE2E] ${error}`);
    return { success: false, clearResult, registered: false, error };
  };
  // New keys are never generated beside leftovers of the old ones. With only the prekeys refused,
  // for example, the other seven stores are empty, and the reset stops here without calling
  // `register`.
  if (!clearResult.success) return failed('Failed to clear existing keys');
  try {
    const generation = new KeyGenerationService(db);
    await generation.generateInitialKeys();
    const { registrationId, identityKey, signedPreKey, preKeys } = await generation.getPreKeyBundle(deviceId);
    const signedPrekey = { ...published(signedPreKey), signature: signedPreKey.signature };
    await register({ registrationId, deviceId, identityKey, signedPrekey, prekeys: preKeys.map(published) });
    // Has to follow `register`: if that rejects, the new keys stay on the device unmarked, and
    // another reset clears them and starts over.
    await generation.markPreKeysUploaded(preKeys.map(({ keyId }) => keyId));
    return { success: true, clearResult, registered: true };
  } catch (failure) {
    return failed(`Failed to regenerate/register keys: ${reasonOf(failure)}`);
  }
}
