/*
 * Gathers the public and private halves of a device's keys into one JSON export, encrypts it and
 * packs it behind its salt; the way back unpacks, decrypts, checks and then replaces the present
 * keys. Files and base64 are two wrappings around the same `seal` and `open`. Opening and
 * importing are separate steps, so a caller can look at the opened keys, or keep their passphrase
 * key, before anything on the device changes.
 */
import { SIGNAL_KEYCHAIN } from '@/crypto/constants';
import { E2EError } from '@/crypto/e2e-error';
import { SignalSenderKeyStore } from '@/crypto/groups/sender-key-store';
import type { StoredIdentity } from '@/crypto/keys/identity-key-store';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { type DerivedState, emptyDerivedState, finishKeyReplacement, replaceKeys } from '@/crypto/keys/key-set';
import { type PrivateKeys, privatePreKeys, privateSignedPreKeys } from '@/crypto/keys/private-key-map';
import { SignalSessionStore } from '@/crypto/sessions/session-store';
import type { Database } from '@/data/database';
import { signalIdentity, signalPrekeys, signalSignedPrekey } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { temporaryFiles } from '@/platform/disk/files';
import { secrets } from '@/platform/storage/secrets';
import {
  decryptBuffer,
  encryptBuffer,
  extractSaltFromFile,
  getPassphraseKey,
  HEADER_LENGTH,
  newPassphraseKey,
  type PassphraseKey,
  packFile,
  unpackFile,
  withPassphrase,
} from '../backup-encryption';
import { isWholeExport, type KeyExport, toKeySet } from './key-export';

/** State that is worthless under other keys. Group epochs and pending group messages don't depend on them. */
export const BUILT_ON_KEYS: DerivedState[] = ['sessions', 'senderKeys', 'trust'];

/**
 * The rows come from the database and the private halves from the key store. A row without its
 * private half is left out: rows 1, 2 and 3 with private keys for 1 and 3 give 1 and 3.
 */
const withPrivateHalf = <Row extends { prekeyId: number }>(rows: Row[], keys: PrivateKeys) =>
  rows.flatMap((row) => {
    const privateKey = keys[row.prekeyId];
    return privateKey ? [{ ...row, privateKey }] : [];
  });

/**
 * Every refusal has the code RESTORE_FAILED, so just the message tells a wrong passphrase from an
 * unknown version. A cause that is no Error is dropped.
 */
const refused = (message: string, cause?: unknown) => new E2EError(message, 'RESTORE_FAILED', cause instanceof Error ? cause : undefined);

/**
 * Decrypted and of a known version, but not yet checked for completeness: `importKeys` does that.
 */
export type OpenedKeys = { keys: KeyExport; passphraseKey: PassphraseKey };

/** This device's keys as one small file, sealed with the backup passphrase, and back again. */
export class KeyBackupService {
  private readonly sessions: SignalSessionStore;
  private readonly senderKeys: SignalSenderKeyStore;

  constructor(private readonly db: Database) {
    this.sessions = new SignalSessionStore(db);
    this.senderKeys = new SignalSenderKeyStore(db);
  }

  async exportKeys(): Promise<KeyExport> {
    // Comes before all reads: identity, rows and private halves lie in different stores, and the
    // export has to show one and the same set of keys.
    await finishKeyReplacement(this.db);
    const entry = await secrets.read(SIGNAL_KEYCHAIN.IDENTITY_KEY);
    if (!entry) throw new E2EError('No identity key found for export', 'IDENTITY_KEY_NOT_FOUND');
    const identityKeyPair: StoredIdentity = JSON.parse(entry);
    const [identity] = await this.db.select().from(signalIdentity).limit(1);
    if (!identity) throw new E2EError('No registration ID found for export', 'REGISTRATION_ID_NOT_FOUND');
    const signedPreKeys = withPrivateHalf(await this.db.select().from(signalSignedPrekey), await privateSignedPreKeys.read());
    const preKeys = withPrivateHalf(await this.db.select().from(signalPrekeys), await privatePreKeys.read());
    return {
      version: 1,
      exportedAt: clock.now(),
      registrationId: identity.registrationId,
      identityKeyPair,
      signedPreKeys: signedPreKeys.map(({ prekeyId, publicKey, privateKey, signature, createdAt }) => ({
        prekeyId,
        publicKey,
        privateKey,
        signature,
        createdAt,
      })),
      preKeys: preKeys.map(({ prekeyId, publicKey, privateKey }) => ({ prekeyId, publicKey, privateKey })),
      sessions: await this.sessions.getAllSessions(),
      senderKeys: await this.senderKeys.getAllSenderKeys(),
    };
  }

  /** Gives the name of a working file, which is the caller's to remove. @public */
  async backupToFile(passphrase?: string): Promise<string> {
    // `removeLeftovers` reads the time out of this name to tell files from before the app's start,
    // so the pattern there has to change along with this one.
    const path = `signal-keys-${clock.now()}.enc`;
    await temporaryFiles.writeBytes(path, await this.seal(passphrase));
    return path;
  }

  /** The whole file as base64. @public */
  getBackupData = async (passphrase?: string): Promise<string> => toBase64(await this.seal(passphrase));

  /** @public */
  async restoreFromFile(path: string, passphrase: string) {
    await this.importKeys((await this.open(await temporaryFiles.readBytes(path), passphrase)).keys);
  }

  /** @public */
  async restoreFromData(base64: string, passphrase: string) {
    await this.importKeys((await this.open(fromBase64(base64), passphrase)).keys);
  }

  /** Sessions and sender keys are not brought back: using a message key twice would give both messages away. */
  async importKeys(keys: KeyExport) {
    // Checked before `replaceKeys`, so an incomplete file leaves the device's present keys as they
    // are.
    if (!isWholeExport(keys)) throw refused('Backup file is incomplete');
    await replaceKeys(this.db, toKeySet(keys), BUILT_ON_KEYS);
  }

  /** Throws before anything is deleted when the key store refuses. @public */
  async clearAllKeys() {
    await new KeyGenerationService(this.db).deleteAllKeys();
    await emptyDerivedState(this.db, BUILT_ON_KEYS);
  }

  hasStoredPassphraseKey = async (): Promise<boolean> => (await getPassphraseKey()) !== null;

  /**
   * Takes a key instead of a passphrase, so a copy can be renewed without asking the person.
   */
  async sealWith({ key, salt }: PassphraseKey): Promise<Bytes> {
    const plaintext = new TextEncoder().encode(JSON.stringify(await this.exportKeys()));
    // The salt has to be readable in the file: `open` needs it, together with the passphrase,
    // before it can decrypt anything.
    return packFile(salt, await encryptBuffer(plaintext, key));
  }

  private async seal(passphrase?: string): Promise<Bytes> {
    // A given passphrase goes before the stored key. An empty one counts as none.
    const key = passphrase ? await newPassphraseKey(passphrase) : await getPassphraseKey();
    if (!key) throw new E2EError('No stored passphrase key found. Please configure backup passphrase first.', 'BACKUP_FAILED');
    return this.sealWith(key);
  }

  /** Gives what made the keys readable as well: whoever goes on with the passphrase keeps that. */
  async open(file: Bytes, passphrase: string): Promise<OpenedKeys> {
    // Comes before the header is cut into its parts. A file of exactly HEADER_LENGTH bytes passes
    // and is left to the decryption.
    if (file.length < HEADER_LENGTH) throw refused('Backup file is corrupted - too small');
    const { encrypted, iv, authTag } = unpackFile(file);
    const salt = extractSaltFromFile(file);
    // The key leaves the callback along with the plaintext, so the result carries the very key
    // that has opened this file.
    const { plaintext, key } = await withPassphrase(passphrase, salt, async (key) => ({
      key,
      plaintext: await decryptBuffer(encrypted, key, iv, authTag).catch((failure) => {
        // Decryption can't tell a wrong key from damaged bytes, since the tag fails to match in
        // both cases. Hence one message for the two.
        throw refused('Wrong passphrase or corrupted backup', failure);
      }),
    }));
    const keys = JSON.parse(new TextDecoder().decode(plaintext));
    // `exportKeys` writes version 1. The question mark lets a file that holds just `null` be
    // refused here too, instead of failing with a TypeError.
    if (keys?.version !== 1) throw refused(`Unsupported backup version: ${keys?.version}`);
    return { keys, passphraseKey: { key, salt } };
  }
}
