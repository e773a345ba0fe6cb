import type { Bytes } from '@/platform/crypto/crypto.types';
import { fileSystem } from '@/platform/disk/file-system';
import type { NewFile, OpenedFile } from '@/platform/disk/file-system.types';
import { fileStreams } from '@/platform/sealed/file-streams';
import { BACKUP_CONSTANTS } from './backup-constants';
import {
  deriveKeyFromPassphrase,
  extractSaltFromFile,
  generateIV,
  generateSalt,
  getStoredKey,
  HEADER_LENGTH,
  packFile,
  unpackFile,
  withPassphrase,
} from './backup-encryption';
import { BackupError } from './backup-error';

const { SALT_LENGTH } = BACKUP_CONSTANTS;
/** Small slices: the garbage collector frees the earlier ones before much more is read. */
const SLICE_LENGTH = 1 << 18;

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

export async function getEncryptionKeyForRestore(encryptedFile: string, passphrase?: string): Promise<Bytes> {
  if (passphrase) return deriveKeyFromPassphrase(passphrase, await saltOfFile(encryptedFile));
  const key = await getStoredKey();
  if (key) return key;
  throw new BackupError('No encryption key found in Keychain - backup may require a passphrase', 'DECRYPTION_FAILED');
}

/** Opens a backup with its passphrase, or with this device's own key. */
export async function openBackup(source: string, target: string, passphrase?: string) {
  const open = (key: Bytes) => decryptFile(source, target, key);
  return passphrase ? withPassphrase(passphrase, await saltOfFile(source), open) : open(await getEncryptionKeyForRestore(source));
}

/** The last failure counts. */
export async function openWithAny(source: string, target: string, [passphrase, ...others]: string[]): Promise<void> {
  await openBackup(source, target, passphrase).catch((failure) => {
    if (!others.length) throw failure;
    return openWithAny(source, target, others);
  });
}
