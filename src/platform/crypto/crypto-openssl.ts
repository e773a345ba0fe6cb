import type { Buffer } from 'node:buffer';
import type * as crypto from 'node:crypto';
import { wait } from '../basics/clock';
import type { AsyncPrimitives, Bytes, Primitives } from './crypto.types';

/** What Node and the phone's native module both offer, under the same names. */
export type OpenSsl = Pick<
  typeof crypto,
  'createCipheriv' | 'createDecipheriv' | 'createHash' | 'createHmac' | 'createPrivateKey' | 'createPublicKey' | 'diffieHellman'
> &
  Pick<typeof crypto, 'pbkdf2' | 'randomBytes' | 'sign' | 'verify'> & { Buffer: typeof Buffer };

type Curve = 'Ed25519' | 'X25519';

const TAG = 16;
/** A long text is sealed in slices, between which the interface gets its turn. */
const SLICE = 1 << 20;

export function primitivesOver(openSsl: OpenSsl): { primitives: Primitives; asyncPrimitives: AsyncPrimitives } {
  // Some results are views into memory that others share: those are copied.
  const own = (bytes: Uint8Array): Bytes =>
    bytes.length === bytes.buffer.byteLength ? new Uint8Array(bytes.buffer as ArrayBuffer) : new Uint8Array(bytes);
  const join = (a: Uint8Array, b: Uint8Array): Bytes => {
    const joined = new Uint8Array(a.length + b.length);
    joined.set(a);
    joined.set(b, a.length);
    return joined;
  };

  // Keys go in and out as JWK: it is the one raw form that both know, and ten times faster than DER.
  const text = (bytes: Uint8Array) => openSsl.Buffer.from(bytes).toString('base64url');
  const need32 = (bytes: Uint8Array, what: string) => {
    if (bytes.length !== 32) throw new Error(`${what} must have 32 bytes, not ${bytes.length}`);
  };
  // "x" is required but not read when there is a "d".
  const anyPublic = 'A'.repeat(43);
  const privateKey = (crv: Curve, seed: Uint8Array) => {
    need32(seed, 'private key');
    return openSsl.createPrivateKey({ key: { kty: 'OKP', crv, d: text(seed), x: anyPublic }, format: 'jwk' });
  };
  const publicKey = (crv: Curve, key: Uint8Array) => {
    need32(key, 'public key');
    return openSsl.createPublicKey({ key: { kty: 'OKP', crv, x: text(key) }, format: 'jwk' });
  };

  const primitives: Primitives = {
    randomBytes: (length) => own(openSsl.randomBytes(length)),
    ed25519: {
      publicKey: (seed) => own(openSsl.Buffer.from(privateKey('Ed25519', seed).export({ format: 'jwk' }).x ?? '', 'base64url')),
      sign: (seed, message) => own(openSsl.sign(null, message, privateKey('Ed25519', seed))),
      verify(key, message, signature) {
        try {
          return signature.length === 64 && openSsl.verify(null, message, publicKey('Ed25519', key), signature);
        } catch {
          return false;
        }
      },
    },
    x25519: (scalar, u) => own(openSsl.diffieHellman({ privateKey: privateKey('X25519', scalar), publicKey: publicKey('X25519', u) })),
    sha256: (data) => own(openSsl.createHash('sha256').update(data).digest()),
    sha512: (data) => own(openSsl.createHash('sha512').update(data).digest()),
    hmacSha256: (key) => (message) => own(openSsl.createHmac('sha256', key).update(message).digest()),
    aesCbc: {
      encrypt(key, iv, plaintext) {
        const cipher = openSsl.createCipheriv('aes-256-cbc', key, iv);
        return join(cipher.update(plaintext), cipher.final());
      },
      decrypt(key, iv, ciphertext) {
        const cipher = openSsl.createDecipheriv('aes-256-cbc', key, iv);
        return join(cipher.update(ciphertext), cipher.final());
      },
    },
  };

  async function inSlices(cipher: { update(data: Uint8Array): Uint8Array }, from: Uint8Array, to: Uint8Array) {
    for (let at = 0; at < from.length; at += SLICE) {
      if (at > 0) await wait(0);
      to.set(cipher.update(from.subarray(at, at + SLICE)), at);
    }
  }

  const asyncPrimitives: AsyncPrimitives = {
    pbkdf2Sha256: (password, salt, iterations, length) =>
      new Promise((resolve, reject) =>
        openSsl.pbkdf2(password, salt, iterations, length, 'sha256', (failure, key) => (failure ? reject(failure) : resolve(own(key)))),
      ),
    aesGcm: {
      async seal(key, iv, plaintext, associated) {
        const cipher = openSsl.createCipheriv('aes-256-gcm', key, iv);
        if (associated) cipher.setAAD(associated);
        const sealed = new Uint8Array(plaintext.length + TAG);
        await inSlices(cipher, plaintext, sealed);
        cipher.final();
        sealed.set(cipher.getAuthTag(), plaintext.length);
        return sealed;
      },
      async open(key, iv, sealed, associated) {
        const length = sealed.length - TAG;
        if (length < 0) throw new Error('too short to be sealed');
        const cipher = openSsl.createDecipheriv('aes-256-gcm', key, iv);
        if (associated) cipher.setAAD(associated);
        cipher.setAuthTag(sealed.subarray(length));
        const plaintext = new Uint8Array(length);
        await inSlices(cipher, sealed.subarray(0, length), plaintext);
        cipher.final();
        return plaintext;
      },
    },
  };

  return { primitives, asyncPrimitives };
}
