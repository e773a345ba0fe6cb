import type { Bytes } from '../crypto/crypto.types';
import type { OnShare } from '../disk/file-system.types';

export type SealedFile = {
  /** SHA-256 of the plain file and of the sealed one */
  plainHash: Bytes;
  digest: Bytes;
  plainSize: number;
  sealedSize: number;
};

/** AES-256-GCM over whole files, however large: the sealed file is the ciphertext with the 16 bytes of its tag behind it. */
export type FileCipher = {
  seal(from: string, to: string, key: Bytes, iv: Bytes, onProgress?: OnShare): Promise<SealedFile>;
  /** Fails when the sealed file hasn't the digest, or the key isn't its own. There is a file at `to` only when all of it is genuine. */
  open(from: string, to: string, key: Bytes, iv: Bytes, digest: Bytes, onProgress?: OnShare): Promise<void>;
};

export class DigestMismatch extends Error {
  override readonly message = 'Attachment digest mismatch';
}

export const TAG_BYTES = 16;
