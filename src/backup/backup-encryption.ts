import { concat, equal } from '@/crypto/signal/bytes';
import { log } from '@/platform/basics/log';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { asyncPrimitives, primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { secrets } from '@/platform/storage/secrets';
import { exclusively } from '@/platform/tabs/exclusively';
import { BACKUP_CONSTANTS } from './backup-constants';
import { BackupError } from './backup-error';

const { SALT_LENGTH, IV_LENGTH, AUTH_TAG_LENGTH, PBKDF2_ITERATIONS, KEYCHAIN_SERVICE: KEY } = BACKUP_CONSTANTS;
const SALT = `${KEY}-salt`;
const KEY_LENGTH = 32;
const IV_AT = SALT_LENGTH;
const TAG_AT = IV_AT + IV_LENGTH;
export const HEADER_LENGTH = TAG_AT + AUTH_TAG_LENGTH;

export type SealedBuffer = { encrypted: Bytes; iv: Bytes; authTag: Bytes };
export type PassphraseKey = { key: Bytes; salt: Bytes };

/** Prevents a race: key and salt are two entries, and a new passphrase writes one after the other. */
const withKeys = <Result>(task: () => Promise<Result>) =>
  exclusively(KEY, async () => {
    await finishNewPassphrase();
    return task();
  });

export const generateEncryptionKey = () => primitives.randomBytes(KEY_LENGTH);
export const generateSalt = () => primitives.randomBytes(SALT_LENGTH);
export const generateIV = () => primitives.randomBytes(IV_LENGTH);

async function derive(text: string, salt: Uint8Array): Promise<Bytes> {
  try {
    return await asyncPrimitives.pbkdf2Sha256(new TextEncoder().encode(text), salt, PBKDF2_ITERATIONS, KEY_LENGTH);
  } catch (failure) {
    throw new BackupError('Failed to derive key from passphrase', 'ENCRYPTION_FAILED', failure);
  }
}

/** Some keyboards write "é" as one character, others as two. */
const composed = (passphrase: string) => passphrase.normalize('NFC');

export const deriveKeyFromPassphrase = (passphrase: string, salt: Uint8Array) => derive(composed(passphrase), salt);

/** Earlier versions made the key from the characters as they were typed. */
const keysOf = (passphrase: string, salt: Uint8Array) =>
  Promise.all([...new Set([composed(passphrase), passphrase])].map((text) => derive(text, salt)));

export async function withPassphrase<Result>(passphrase: string, salt: Uint8Array, open: (key: Bytes) => Promise<Result>): Promise<Result> {
  const [key, former] = await keysOf(passphrase, salt);
  return open(key as Bytes).catch((failure) => {
    if (!former) throw failure;
    return open(former);
  });
}

// ---- the file: salt, IV, tag, ciphertext

export const packFile = (salt: Uint8Array, { encrypted, iv, authTag }: SealedBuffer): Bytes => concat(salt, iv, authTag, encrypted);

export const extractSaltFromFile = (file: Bytes): Bytes => file.slice(0, SALT_LENGTH);

/** Expects at least a whole header. */
export const unpackFile = (file: Bytes): SealedBuffer => ({
  iv: file.slice(IV_AT, TAG_AT),
  authTag: file.slice(TAG_AT, HEADER_LENGTH),
  encrypted: file.subarray(HEADER_LENGTH),
});

export async function encryptBuffer(plaintext: Uint8Array, key: Uint8Array): Promise<SealedBuffer> {
  const iv = generateIV();
  const sealed = await asyncPrimitives.aesGcm.seal(key, iv, plaintext);
  return { encrypted: sealed.subarray(0, -AUTH_TAG_LENGTH), iv, authTag: sealed.slice(-AUTH_TAG_LENGTH) };
}

export async function decryptBuffer(encrypted: Uint8Array, key: Uint8Array, iv: Uint8Array, authTag: Uint8Array): Promise<Bytes> {
  if (key.length !== KEY_LENGTH) throw new RangeError(`Invalid key length: ${key.length}`);
  try {
    return await asyncPrimitives.aesGcm.open(key, iv, concat(encrypted, authTag));
  } catch (failure) {
    throw new BackupError('Decryption failed - wrong key or corrupted data', 'DECRYPTION_FAILED', failure);
  }
}

// ---- the device's backup key: made from a passphrase when there is a salt beside it, else random

/** Throws when the key store can't be read. Treated as empty, it would get a new key, and all backups under the old one would be lost. */
async function read(service: string, what: string): Promise<string | null> {
  try {
    return await secrets.read(service);
  } catch (failure) {
    log.error(`[Encryption] Failed to retrieve ${what} from Keychain:`, failure);
    throw failure;
  }
}
const readBytes = async (service: string, what: string) => {
  const text = await read(service, what);
  return text ? fromBase64(text) : null;
};

export const getKeyFromKeychain = () => readBytes(KEY, 'key');
export const getSaltFromKeychain = () => readBytes(SALT, 'salt');

/**
 * A new passphrase comes into force with one write: the salt's entry carries the key along until that is in its own place. Wherever the
 * app ends, key and salt belong together, and whoever comes next completes the rest.
 */
async function finishNewPassphrase() {
  const [salt, key] = (await read(SALT, 'salt'))?.split(' ') ?? [];
  if (!salt || !key) return;
  await secrets.write(KEY, KEY, key);
  await secrets.write(SALT, SALT, salt);
}

export async function storeKeyInKeychain(key: Uint8Array) {
  try {
    await secrets.write(KEY, KEY, toBase64(key));
  } catch (failure) {
    throw new BackupError('Failed to store encryption key in Keychain', 'ENCRYPTION_FAILED', failure);
  }
}

/** This device's own key, whatever it was made from. */
export const getStoredKey = () => withKeys(getKeyFromKeychain);

/** The key and the salt it was made with, where a passphrase is configured. */
export const getPassphraseKey = () =>
  withKeys(async (): Promise<PassphraseKey | null> => {
    const [key, salt] = [await getKeyFromKeychain(), await getSaltFromKeychain()];
    return key && salt && { key, salt };
  });

/** Expects that no salt is stored. */
export async function getOrCreateEncryptionKey() {
  const stored = await getKeyFromKeychain();
  const key = stored ?? generateEncryptionKey();
  if (!stored) await storeKeyInKeychain(key);
  return { key, isPassphraseDerived: false };
}

export async function getEncryptionKeyForBackup(passphrase?: string) {
  if (passphrase) return { ...(await newPassphraseKey(passphrase)), isPassphraseDerived: true };
  return withKeys(async () => {
    const salt = await getSaltFromKeychain();
    if (!salt) return { ...(await getOrCreateEncryptionKey()), salt: null };
    const key = await getKeyFromKeychain();
    if (!key) throw new BackupError('Passphrase configured but key not found in Keychain', 'KEYCHAIN_ERROR');
    return { key, salt, isPassphraseDerived: true };
  });
}

export async function newPassphraseKey(passphrase: string): Promise<PassphraseKey> {
  const salt = generateSalt();
  return { key: await deriveKeyFromPassphrase(passphrase, salt), salt };
}

/** @public */
export const storePassphraseDerivedKey = async (passphrase: string) => storePassphraseKey(await newPassphraseKey(passphrase));

/** When any step fails, the former key and salt are in place. */
export const storePassphraseKey = ({ key, salt }: PassphraseKey): Promise<PassphraseKey> =>
  withKeys(async () => {
    const former = await secrets.read(SALT);
    try {
      await secrets.write(SALT, SALT, `${toBase64(salt)} ${toBase64(key)}`);
    } catch (failure) {
      throw new BackupError('Failed to store salt in Keychain', 'KEYCHAIN_ERROR', failure);
    }
    try {
      await storeKeyInKeychain(key);
    } catch (failure) {
      await (former === null ? secrets.remove(SALT) : secrets.write(SALT, SALT, former));
      throw failure;
    }
    await finishNewPassphrase().catch((failure) => log.warn('[Encryption] The new passphrase is completed later:', failure));
    return { key, salt };
  });

/** This device's own key, if this is the passphrase that it was made from. */
export async function passphraseKeyFor(passphrase: string): Promise<PassphraseKey | null> {
  const stored = await getPassphraseKey();
  return stored && (await keysOf(passphrase, stored.salt)).some((key) => equal(key, stored.key)) ? stored : null;
}

export const verifyPassphrase = async (passphrase: string): Promise<boolean> => (await passphraseKeyFor(passphrase)) !== null;

/** @public */
export const deleteKeyFromKeychain = () =>
  exclusively(KEY, async () => {
    try {
      await secrets.remove(KEY);
      await secrets.remove(SALT).catch(() => {});
    } catch (failure) {
      log.warn('[Encryption] Failed to delete key from Keychain:', failure);
    }
  });
