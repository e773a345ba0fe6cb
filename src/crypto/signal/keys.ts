import { concat } from './bytes';
import type { Bytes, KeyPair, Primitives } from './primitives';

const TYPE = Uint8Array.of(0x05);

export type PreKey = { keyId: number; keyPair: KeyPair };
export type SignedPreKey = PreKey & { signature: Bytes };

/** Thirty-two bytes twice: a source that is missing, stuck or empty must not make a single key. */
export function requireRandomness({ randomBytes }: Primitives) {
  const [first, second] = [randomBytes(32), randomBytes(32)];
  if (first.length !== 32 || first.every((byte, at) => byte === second[at])) throw new Error('No secure random source');
}

export function generateKeyPair({ curve, randomBytes }: Primitives): KeyPair {
  const { pubKey, privKey } = curve.keyPair(randomBytes(32));
  return { pubKey: concat(TYPE, pubKey), privKey };
}

export const isPublicKey = (key: Uint8Array) => key.length === 33 && key[0] === TYPE[0];

export function requirePublicKey(key: Uint8Array, what: string) {
  if (!isPublicKey(key)) throw new Error(`Malformed ${what}`);
}

function requireKeyId(keyId: number) {
  if (!Number.isInteger(keyId) || keyId < 0) throw new TypeError(`Invalid key id: ${keyId}`);
}

export function generateIdentityKeyPair(p: Primitives): KeyPair {
  requireRandomness(p);
  return generateKeyPair(p);
}

/** 0 to 16383 */
export function generateRegistrationId({ randomBytes }: Primitives): number {
  const [high = 0, low = 0] = randomBytes(2);
  return ((high << 8) | low) & 0x3fff;
}

export function generatePreKey(p: Primitives, keyId: number): PreKey {
  requireKeyId(keyId);
  return { keyId, keyPair: generateKeyPair(p) };
}

/** signature = Sign(identity, public key of 33 bytes) */
export function generateSignedPreKey(p: Primitives, identity: KeyPair, keyId: number): SignedPreKey {
  if (identity.privKey.length !== 32 || identity.pubKey.length !== 33) throw new TypeError('Invalid identity key pair');
  requireKeyId(keyId);
  const keyPair = generateKeyPair(p);
  return { keyId, keyPair, signature: p.curve.sign(identity.privKey, keyPair.pubKey) };
}
