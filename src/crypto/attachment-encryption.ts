import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { primitives } from '@/platform/crypto/crypto';
import { pathOfFile } from '@/platform/disk/file-address';
import { fileNameOf } from '@/platform/disk/file-name';
import { fileSystem } from '@/platform/disk/file-system';
import type { OnShare } from '@/platform/disk/file-system.types';
import { fileCipher } from '@/platform/sealed/file-cipher';
import { TAG_BYTES } from '@/platform/sealed/file-cipher.types';

export type EncryptedAttachmentResult = {
  encryptedFilePath: string;
  /** base64, as are the following three */
  key: string;
  iv: string;
  /** SHA-256 of the stored file and of the plain one */
  digest: string;
  plaintextHash: string;
  mimeType: string;
  fileName: string;
  fileSize: number;
  encryptedSize: number;
};

export type AttachmentKeyInfo = { key: string; iv: string; digest: string; fileName: string };

const temporaryPath = (purpose: 'enc' | 'dec', fileName: string) =>
  `${fileSystem.folders.temporary}/${purpose}-${newId()}-${AttachmentEncryptionService.sanitizeFileName(fileName)}`;

/**
 * Attachments travel as files of their own, each under a fresh key that only the encrypted message names. The stored file is the
 * AES-256-GCM ciphertext with its tag behind it. Temporary files belong to the caller.
 */
export const AttachmentEncryptionService = {
  async encryptAttachment(path: string, mimeType: string, fileName: string, onProgress?: OnShare): Promise<EncryptedAttachmentResult> {
    const [key, iv] = [primitives.randomBytes(32), primitives.randomBytes(12)];
    const encryptedFilePath = temporaryPath('enc', fileName);
    const sealed = await fileCipher.seal(pathOfFile(path), encryptedFilePath, key, iv, onProgress);
    return {
      encryptedFilePath,
      key: toBase64(key),
      iv: toBase64(iv),
      digest: toBase64(sealed.digest),
      plaintextHash: toBase64(sealed.plainHash),
      mimeType,
      fileName,
      fileSize: sealed.plainSize,
      encryptedSize: sealed.sealedSize,
    };
  },

  /** Gives the path of the plain file. When the stored file isn't the one that was sent, there is none. */
  async decryptAttachment(path: string, { key, iv, digest, fileName }: AttachmentKeyInfo): Promise<string> {
    const source = pathOfFile(path);
    if (((await fileSystem.sizeOf(source)) ?? 0) < TAG_BYTES) throw new Error('Invalid encrypted attachment');
    const plainPath = temporaryPath('dec', fileName);
    await fileCipher.open(source, plainPath, fromBase64(key), fromBase64(iv), fromBase64(digest));
    return plainPath;
  },

  async cleanupFile(path?: string | null) {
    if (!path) return;
    await fileSystem
      .remove(pathOfFile(path))
      .catch((failure) => log.warn(`[E2E] Failed to cleanup temporary attachment file: ${path}`, failure));
  },

  normalizePath: pathOfFile,

  /** Temporary names begin with an id, and file systems take 255 bytes. */
  sanitizeFileName: (fileName: string) => fileNameOf(fileName.replace(/[/\\]/g, '_')),
};
