/*
 * Adapts an OpenSSL-like module to the hash, sealer and opener that the file cipher streams
 * through. Each call makes a fresh state, good for one file.
 */
import type { Bytes } from '../crypto/crypto.types';
import type { OpenSsl } from '../crypto/crypto-openssl';
import type { StreamPrimitives } from './file-cipher-streams';

/**
 * Copies the bytes into a plain Uint8Array with memory of its own.
 */
const own = (bytes: Uint8Array): Bytes => new Uint8Array(bytes);

export const streamsOf = (openSsl: OpenSsl): StreamPrimitives => ({
  sha256() {
    const hash = openSsl.createHash('sha256');
    return { update: (slice) => hash.update(slice), digest: () => own(hash.digest()) };
  },
  sealer(key, iv) {
    const cipher = openSsl.createCipheriv('aes-256-gcm', key, iv);
    return {
      update: (slice) => cipher.update(slice) as unknown as Bytes,
      tag() {
        // The tag exists only after `final`. Its output can be dropped, since GCM holds no bytes
        // back.
        cipher.final();
        return own(cipher.getAuthTag());
      },
    };
  },
  opener(key, iv) {
    const decipher = openSsl.createDecipheriv('aes-256-gcm', key, iv);
    return {
      update: (slice) => decipher.update(slice) as unknown as Bytes,
      end(tag) {
        // The tag must be set before `final`, which compares it and throws when it doesn't match.
        decipher.setAuthTag(tag);
        decipher.final();
      },
    };
  },
});
