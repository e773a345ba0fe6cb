import { cbc } from '@noble/ciphers/aes.js';
import { ed25519, x25519 } from '@noble/curves/ed25519.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256, sha512 } from '@noble/hashes/sha2.js';
import type { AsyncPrimitives, Bytes, Primitives } from './crypto.types';

// The compiler doesn't know that these libraries never hand out shared memory.
const own = (bytes: Uint8Array) => bytes as Bytes;

/** Copied into for each message, which then costs no new hash states. */
const scratch = hmac.create(sha256, new Uint8Array(0));

export const primitives: Primitives = {
  randomBytes: (length) => crypto.getRandomValues(new Uint8Array(length)),
  ed25519: {
    publicKey: (seed) => own(ed25519.getPublicKey(seed)),
    sign: (seed, message) => own(ed25519.sign(message, seed)),
    verify(publicKey, message, signature) {
      try {
        // as strict as the phone's
        return ed25519.verify(signature, message, publicKey, { zip215: false });
      } catch {
        return false;
      }
    },
  },
  x25519: (scalar, u) => own(x25519.getSharedSecret(scalar, u)),
  sha256: (data) => own(sha256(data)),
  sha512: (data) => own(sha512(data)),
  hmacSha256(key) {
    const keyed = hmac.create(sha256, key);
    return (message) => own(keyed._cloneInto(scratch).update(message).digest());
  },
  aesCbc: {
    encrypt: (key, iv, plaintext) => own(cbc(key, iv).encrypt(plaintext)),
    decrypt: (key, iv, ciphertext) => own(cbc(key, iv).decrypt(ciphertext)),
  },
};

const view = (bytes: Uint8Array) => bytes as Uint8Array<ArrayBuffer>;
const gcm = async (key: Uint8Array, iv: Uint8Array, associated: Uint8Array | undefined, use: 'encrypt' | 'decrypt') => ({
  key: await crypto.subtle.importKey('raw', view(key), 'AES-GCM', false, [use]),
  how: { name: 'AES-GCM', iv: view(iv), ...(associated && { additionalData: view(associated) }) },
});

export const asyncPrimitives: AsyncPrimitives = {
  async pbkdf2Sha256(password, salt, iterations, length) {
    const key = await crypto.subtle.importKey('raw', view(password), 'PBKDF2', false, ['deriveBits']);
    return new Uint8Array(
      await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt: view(salt), iterations }, key, length * 8),
    );
  },
  aesGcm: {
    async seal(rawKey, iv, plaintext, associated) {
      const { key, how } = await gcm(rawKey, iv, associated, 'encrypt');
      return new Uint8Array(await crypto.subtle.encrypt(how, key, view(plaintext)));
    },
    async open(rawKey, iv, sealed, associated) {
      const { key, how } = await gcm(rawKey, iv, associated, 'decrypt');
      return new Uint8Array(await crypto.subtle.decrypt(how, key, view(sealed)));
    },
  },
};
