import type { Database } from '@/data/database';
import { signalIdentity } from '@/data/schema/keys';
import { clock, wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { toBase64 } from '@/platform/crypto/base64';
import { SIGNAL_CONFIG } from '../constants';
import { getE2EErrorCode } from '../e2e-error';
import { protocolPrimitives as p } from '../protocol';
import {
  generateKeyPair,
  generatePreKey,
  generateRegistrationId,
  generateSignedPreKey,
  type PreKey,
  type SignedPreKey,
} from '../signal/keys';
import type { KeyPair } from '../signal/primitives';
import { SignalIdentityKeyStore } from './identity-key-store';
import { keptTrust } from './kept-trust';
import { type DerivedState, emptyDerivedState, type KeySet, replaceKeys } from './key-set';
import {
  type PublicPreKey,
  preKeyRows,
  privateHalves,
  SignalPreKeyStore,
  SignalSignedPreKeyStore,
  type SignedPublicPreKey,
  signedPreKeyRow,
} from './prekey-store';

const { PREKEY_BATCH_SIZE, PREKEY_REPLENISH_THRESHOLD } = SIGNAL_CONFIG;
/** Somebody who asks for bundle after bundle must not make the key store grow for ever. Bundles without a one-time prekey serve too. */
const MAX_UNUSED_PREKEYS = 500;
const SESSION_STATE: DerivedState[] = ['sessions', 'senderKeys', 'groupEpochs', 'pendingGroupMessages'];
const ALL_STATE: DerivedState[] = [...SESSION_STATE, 'trust'];

export type GeneratedKeys = { registrationId: number; identityKeyPair: KeyPair; signedPreKey: SignedPreKey; preKeys: PreKey[] };

/** The public half of this device's keys, as the key server is to know them. */
export type LocalPreKeyBundle = {
  registrationId: number;
  deviceId: string;
  identityKey: string;
  signedPreKey: SignedPublicPreKey;
  /** every one that isn't used up, published or not */
  preKeys: PublicPreKey[];
};

/** Makes this device's keys and keeps them fit for use. Publishing them is its callers' business. */
export class KeyGenerationService {
  private readonly identity: SignalIdentityKeyStore;
  private readonly preKeys: SignalPreKeyStore;
  private readonly signedPreKeys: SignalSignedPreKeyStore;

  constructor(private readonly db: Database) {
    this.identity = new SignalIdentityKeyStore(db);
    this.preKeys = new SignalPreKeyStore(db);
    this.signedPreKeys = new SignalSignedPreKeyStore(db);
  }

  /** A whole new identity. `emptied` names what was built on a former one. */
  generateInitialKeys = (emptied: DerivedState[] = []): Promise<GeneratedKeys> =>
    this.makeKeys(generateKeyPair(p), generateRegistrationId(p), emptied, emptied.length ? {} : { madeAt: clock.iso() });

  async hasRegisteredKeys(): Promise<boolean> {
    if (!(await this.identity.hasLocalIdentity())) return false;
    try {
      await this.identity.getLocalRegistrationId();
      return true;
    } catch (failure) {
      if (getE2EErrorCode(failure) !== 'REGISTRATION_ID_NOT_FOUND') throw failure;
      log.warn('[E2E] Keychain identity exists but local registration is missing');
      return false;
    }
  }

  /** The identity outlived the database: it stays, with whom the person trusts. All else is made anew. */
  async rebuildAfterReinstall(): Promise<GeneratedKeys> {
    const identity = await this.identity.getIdentityKeyPair();
    const registrationId = await this.identity.getRegistrationIdFromKeychain();
    return this.makeKeys(identity, registrationId ?? generateRegistrationId(p), ALL_STATE, { trust: await keptTrust() });
  }

  needsSignedPreKeyRotation = () => this.signedPreKeys.needsRotation();

  /** The key server may have fewer left to give out than this device has unused: not everybody who gets one writes. */
  async needsPreKeyReplenishment(leftOnServer = Number.POSITIVE_INFINITY): Promise<boolean> {
    const unused = await this.preKeys.getAvailableCount();
    return Math.min(unused, leftOnServer) < PREKEY_REPLENISH_THRESHOLD && unused < MAX_UNUSED_PREKEYS;
  }

  async generateMorePreKeys(count: number = PREKEY_BATCH_SIZE): Promise<PreKey[]> {
    const added = await this.generatePreKeyBatch((await this.preKeys.getMaxPrekeyId()) + 1, count);
    await this.preKeys.storePreKeys(added);
    return added;
  }

  async rotateSignedPreKey(): Promise<SignedPreKey> {
    const identity = await this.identity.getIdentityKeyPair();
    const next = generateSignedPreKey(p, identity, await this.signedPreKeys.getNextSignedPreKeyId());
    await this.signedPreKeys.storeSignedPreKey(next.keyId, next.keyPair, next.signature);
    return next;
  }

  async getPreKeyBundle(deviceId: string): Promise<LocalPreKeyBundle> {
    const registrationId = await this.identity.getLocalRegistrationId();
    const { pubKey } = await this.identity.getIdentityKeyPair();
    const signedPreKey = await this.signedPreKeys.getForUpload();
    const preKeys = await this.preKeys.getAvailablePreKeys();
    if (!signedPreKey) throw new Error('No signed prekey available');
    return { registrationId, deviceId, identityKey: toBase64(pubKey), signedPreKey, preKeys };
  }

  /** Whether the key server has all that others need. An upload that failed is found here, also after a restart. */
  async isPublished(): Promise<boolean> {
    const publishedAt = await this.preKeys.getPublishedAt();
    return publishedAt !== undefined && this.signedPreKeys.existedAt(publishedAt);
  }

  markPreKeysUploaded = (keyIds: number[]) => this.preKeys.markUploaded(keyIds);

  /** Rotation comes before pruning, which goes by age alone: the current signed prekey is then never old enough. */
  async runMaintenance(leftOnServer?: number) {
    const rotatedSignedPreKey = await this.needsSignedPreKeyRotation();
    if (rotatedSignedPreKey) await this.rotateSignedPreKey();
    const replenishedPreKeys = await this.needsPreKeyReplenishment(leftOnServer);
    const newPreKeyCount = replenishedPreKeys ? (await this.generateMorePreKeys()).length : 0;
    await this.signedPreKeys
      .pruneOldSignedPreKeys()
      .catch((failure) => log.warn('[KeyGenerationService] Failed to prune signed prekeys:', failure));
    return { rotatedSignedPreKey, replenishedPreKeys, newPreKeyCount };
  }

  /** @public */
  async getKeyStatus() {
    const hasIdentity = await this.hasRegisteredKeys();
    return {
      hasIdentity,
      registrationId: hasIdentity ? await this.identity.getLocalRegistrationId().catch(() => null) : null,
      availablePreKeys: await this.preKeys.getAvailableCount(),
      signedPreKeyNeedsRotation: await this.needsSignedPreKeyRotation(),
    };
  }

  async deleteAllKeys() {
    await this.identity.deleteLocalIdentity();
    await this.preKeys.deleteAllPreKeys();
    await this.signedPreKeys.deleteAllSignedPreKeys();
  }

  /** @public */
  clearAndRegenerateKeys = () => this.generateInitialKeys(ALL_STATE);

  /** All but the identity in the key store. @public */
  async clearEphemeralState() {
    await this.db.delete(signalIdentity);
    await this.preKeys.deleteAllPreKeys();
    await this.signedPreKeys.deleteAllSignedPreKeys();
    await emptyDerivedState(this.db, ALL_STATE);
  }

  /** The database is back at an older state: its sessions would use message keys twice, and what it says of the server is outdated. */
  async clearEphemeralStateAfterRestore() {
    await this.preKeys.markUnpublished();
    await emptyDerivedState(this.db, SESSION_STATE);
  }

  async generatePreKeyBatch(first: number, count: number): Promise<PreKey[]> {
    const batch: PreKey[] = [];
    for (let at = 0; at < count; at++) {
      // The interface gets its turn in between.
      if (at % 10 === 0) await wait(0);
      batch.push(generatePreKey(p, first + at));
    }
    return batch;
  }

  /** Nothing is stored before everything is made. */
  private async makeKeys(
    identityKeyPair: KeyPair,
    registrationId: number,
    emptied: DerivedState[],
    more: Pick<KeySet, 'madeAt' | 'trust'>,
  ): Promise<GeneratedKeys> {
    const signedPreKey = generateSignedPreKey(p, identityKeyPair, 1);
    const preKeys = await this.generatePreKeyBatch(1, PREKEY_BATCH_SIZE);
    const identity = { pubKey: toBase64(identityKeyPair.pubKey), privKey: toBase64(identityKeyPair.privKey), registrationId };
    const keys = {
      identity,
      ...more,
      preKeys: preKeyRows(preKeys),
      privatePreKeys: privateHalves(preKeys),
      signedPreKeys: [signedPreKeyRow(signedPreKey)],
      privateSignedPreKeys: privateHalves([signedPreKey]),
    };
    await replaceKeys(this.db, keys, emptied);
    return { registrationId, identityKeyPair, signedPreKey, preKeys };
  }
}
