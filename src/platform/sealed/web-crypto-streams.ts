import { ghash } from '@noble/ciphers/_polyval.js';
import { sha256 } from '@noble/hashes/sha2.js';
import type { Bytes } from '../crypto/crypto.types';
import type { StreamPrimitives } from './file-cipher-streams';

const BLOCK = 16;
const own = (bytes: Uint8Array) => bytes as Bytes;

/**
 * The browser's own AES-GCM takes a file only whole, and holds it four times. Counter mode takes it in pieces, and that is all that GCM
 * encrypts with: the text under the counters from 2 on, and GHASH of the ciphertext under counter 1 as the tag.
 */
function gcm(rawKey: Bytes, iv: Bytes) {
  const key = crypto.subtle.importKey('raw', rawKey, 'AES-CTR', false, ['encrypt']);
  const under = async (counter: Bytes, slice: Bytes) =>
    new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CTR', counter, length: 32 }, await key, slice));
  const counterOf = (number: number) => {
    const counter = new Uint8Array(BLOCK);
    counter.set(iv);
    new DataView(counter.buffer).setUint32(12, number);
    return counter;
  };
  const none = new Uint8Array(BLOCK);
  const hashing = under(none, none).then((hashKey) => ghash.create(hashKey));
  let size = 0;

  return {
    async crypt(slice: Bytes, ciphertextIs: 'given' | 'made') {
      const made = await under(counterOf(2 + size / BLOCK), slice);
      size += slice.length;
      (await hashing).update(ciphertextIs === 'given' ? slice : made);
      return made;
    },
    async tag() {
      const lengths = new Uint8Array(BLOCK);
      new DataView(lengths.buffer).setBigUint64(8, BigInt(size) * 8n);
      const hash = (await hashing).update(lengths).digest();
      return under(counterOf(1), own(hash));
    },
  };
}

export const webStreams: StreamPrimitives = {
  sha256() {
    const hash = sha256.create();
    return { update: (slice) => hash.update(slice), digest: () => own(hash.digest()) };
  },
  sealer(key, iv) {
    const cipher = gcm(key, iv);
    return { update: (slice) => cipher.crypt(slice, 'made'), tag: cipher.tag };
  },
  opener(key, iv) {
    const cipher = gcm(key, iv);
    return {
      update: (slice) => cipher.crypt(slice, 'given'),
      async end(expected) {
        const tag = await cipher.tag();
        if (expected.length !== BLOCK || tag.some((byte, at) => byte !== expected[at])) throw new Error('The file is not genuine.');
      },
    };
  },
};
