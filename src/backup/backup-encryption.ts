import { concat, equal } from '@/crypto/signal/bytes';
import { log } from '@/platform/basics/log';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { asyncPrimitives, primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { fileSystem } from '@/platform/disk/file-system';
import type { NewFile, OpenedFile } from '@/platform/disk/file-system.types';
import { fileStreams } from '@/platform/sealed/file-streams';
import { secrets } from '@/platform/storage/secrets';
import { exclusively } from '@/platform/tabs/exclusively';
import { BACKUP_CONSTANTS } from './backup-constants';
import { BackupError } from './backup-error';

const { SALT_LENGTH, IV_LENGTH, AUTH_TAG_LENGTH, PBKDF2_ITERATIONS, KEYCHAIN_SERVICE: KEY } = BACKUP_CONSTANTS;
const SALT = `${KEY}-salt`;
const KEY_LENGTH = 32;
/** Small slices: the garbage collector frees the earlier ones before much more is read. */
const SLICE_LENGTH = 1 << 18;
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

const at = (workingFile: string) => `${fileSystem.folders.temporary}/${workingFile}`;

/** Gives what is left of the file in slices of one length, as the cipher wants them. */
async function* slicesOf(file: OpenedFile, size: number): AsyncGenerator<Bytes> {
  for (let left = size; left > 0; ) {
    const slice = await file.read(Math.min(SLICE_LENGTH, left));
    if (slice.length < Math.min(SLICE_LENGTH, left)) throw new Error('The file became shorter while it was read.');
    left -= slice.length;
    yield slice;
  }
}

/** Reads one working file and writes another, piece by piece. When anything fails there is no other. */
async function convert<Result>(source: string, target: string, use: (from: OpenedFile, to: NewFile) => Promise<Result>): Promise<Result> {
  const from = await fileSystem.open(at(source));
  try {
    const to = await fileSystem.create(at(target));
    try {
      const result = await use(from, to);
      await to.close();
      return result;
    } catch (failure) {
      await to.discard().catch(() => {});
      throw failure;
    }
  } finally {
    await from.close();
  }
}

/** Both paths name working files. The header's place stays empty until the tag is known, so a torn file never opens. */
export const encryptFile = (source: string, target: string, key: Bytes, salt: Bytes = generateSalt()) =>
  convert(source, target, async (from, to) => {
    const iv = generateIV();
    const cipher = fileStreams.sealer(key, iv);
    await to.write(new Uint8Array(HEADER_LENGTH));
    for await (const slice of slicesOf(from, from.size)) await to.write(await cipher.update(slice));
    const authTag = await cipher.tag();
    await to.overwrite(0, packFile(salt, { iv, authTag, encrypted: new Uint8Array() }));
    return { salt, iv, authTag, encryptedSize: HEADER_LENGTH + from.size };
  });

export const decryptFile = (source: string, target: string, key: Bytes) =>
  convert(source, target, async (from, to) => {
    if (from.size < HEADER_LENGTH) throw new BackupError('Encrypted file is too small - missing header', 'DECRYPTION_FAILED');
    const { iv, authTag } = unpackFile(await from.read(HEADER_LENGTH));
    const cipher = fileStreams.opener(key, iv);
    for await (const slice of slicesOf(from, from.size - HEADER_LENGTH)) await to.write(await cipher.update(slice));
    try {
      await cipher.end(authTag);
    } catch (failure) {
      throw new BackupError('Decryption failed - wrong passphrase or corrupted backup', 'WRONG_PASSPHRASE', failure);
    }
  });

async function saltOfFile(source: string): Promise<Bytes> {
  const file = await fileSystem.open(at(source));
  try {
    return extractSaltFromFile(await file.read(SALT_LENGTH));
  } finally {
    await file.close();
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

export async function getEncryptionKeyForRestore(encryptedFile: string, passphrase?: string): Promise<Bytes> {
  if (passphrase) return deriveKeyFromPassphrase(passphrase, await saltOfFile(encryptedFile));
  const key = await withKeys(getKeyFromKeychain);
  if (key) return key;
  throw new BackupError('No encryption key found in Keychain - backup may require a passphrase', 'DECRYPTION_FAILED');
}

/** Opens a backup with its passphrase, or with this device's own key. */
export async function openBackup(source: string, target: string, passphrase?: string) {
  const open = (key: Bytes) => decryptFile(source, target, key);
  return passphrase ? withPassphrase(passphrase, await saltOfFile(source), open) : open(await getEncryptionKeyForRestore(source));
}

export async function newPassphraseKey(passphrase: string): Promise<PassphraseKey> {
  const salt = generateSalt();
  return { key: await deriveKeyFromPassphrase(passphrase, salt), salt };
}

/** @public */
export const storePassphraseDerivedKey = async (passphrase: string) => storePassphraseKey(await newPassphraseKey(passphrase));

/** The last failure counts. */
export async function openWithAny(source: string, target: string, [passphrase, ...others]: string[]): Promise<void> {
  await openBackup(source, target, passphrase).catch((failure) => {
    if (!others.length) throw failure;
    return openWithAny(source, target, others);
  });
}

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
