import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { getDeviceStatus, publishPreKeys, updateSignedPreKey } from '@/crypto/keys/key-server';
import { published, registerKeys } from '@/crypto/keys/register-keys';
import type { Database } from '@/data/database';
import { hasEverHadKeys } from './key-copies';
import { KeyRecoveryService } from './key-recovery-service';

/** How a device stands once its keys were looked after. */
export type KeysOutcome =
  /** The person has to choose: the cloud copy of the keys, or new ones. */
  | { outcome: 'undecided'; hasCloudBackup: boolean }
  /** Others can write to this device. A copy of keys that are new, or have changed, lacks them by now. */
  | { outcome: 'published'; sessionsReset: boolean; areNew: boolean; haveChanged: boolean };

/** The keys may be in the cloud drive, which doesn't say so just now. */
export class SilentCloudDrive extends Error {}

/** After the database was restored or emptied. Throws before anything is cleared when the key store can't be read. */
export async function forgetSessions(db: Database) {
  await new KeyRecoveryService(db).getKeyIntegrityStatus();
  await new KeyGenerationService(db).clearEphemeralStateAfterRestore();
}

/**
 * Makes, keeps or renews this device's keys and sees that the server knows them.
 * `proceed` comes before every step that others would notice; it throws when the person has signed out or the database is another one.
 */
export async function settleKeys(db: Database, deviceId: string, proceed: () => void): Promise<KeysOutcome> {
  const recovery = new KeyRecoveryService(db);
  const generation = new KeyGenerationService(db);
  const register = () => {
    proceed();
    return registerKeys(generation, deviceId);
  };
  const done = (state: { sessionsReset?: boolean; areNew?: boolean; haveChanged?: boolean } = {}): KeysOutcome => ({
    outcome: 'published',
    sessionsReset: state.sessionsReset ?? false,
    areNew: state.areNew ?? false,
    haveChanged: state.areNew || (state.haveChanged ?? false),
  });

  const { status, details } = await recovery.getKeyIntegrityStatus();
  if (status === 'sqlite_only' || status === 'mismatch' || status === 'none') {
    const { exists, isUnknown } = await recovery.getCloudBackupStatus();
    // New keys would take the place of a copy for good.
    if (isUnknown && (await hasEverHadKeys())) throw new SilentCloudDrive('Whether the keys are in the cloud is not known yet.');
    if (exists || status !== 'none') return { outcome: 'undecided', hasCloudBackup: exists };
  }
  proceed();

  if (status === 'keychain_only' && details.hasKeychainIdentity) {
    await generation.rebuildAfterReinstall();
    await register();
    return done({ sessionsReset: true, areNew: true });
  }
  if (!(await generation.hasRegisteredKeys())) {
    await generation.generateInitialKeys();
    await register();
    return done({ areNew: true });
  }

  const { identityKey } = await generation.getPreKeyBundle(deviceId);
  const server = await getDeviceStatus(deviceId, identityKey);
  proceed();
  // Whatever identity the server names, this device keeps its own. Else one lie would cost the person every "verified" mark, and messages.
  if (!server.registered || !server.identityKeyMatches || !(await generation.isPublished())) {
    await register();
    // Keys that the server didn't know aren't in the cloud either.
    return done({ haveChanged: true });
  }
  return done({ haveChanged: await maintain(generation, deviceId, server.availablePrekeys, proceed) });
}

async function maintain(
  generation: KeyGenerationService,
  deviceId: string,
  leftOnServer: number | undefined,
  proceed: () => void,
): Promise<boolean> {
  const { rotatedSignedPreKey, replenishedPreKeys } = await generation.runMaintenance(leftOnServer);
  if (!rotatedSignedPreKey && !replenishedPreKeys) return false;
  const { signedPreKey, preKeys } = await generation.getPreKeyBundle(deviceId);
  proceed();
  if (rotatedSignedPreKey) await updateSignedPreKey({ ...published(signedPreKey), signature: signedPreKey.signature });
  if (replenishedPreKeys) await publishPreKeys(preKeys.map(published));
  // Marked after a rotation too: the time says when the server last had everything.
  await generation.markPreKeysUploaded(preKeys.map(({ keyId }) => keyId));
  return true;
}
