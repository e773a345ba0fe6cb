/*
 * Makes the key pairs, prekeys and registration id of a device and checks the public keys that
 * come from others, with randomness and the curve passed in as Primitives. Each key pair comes
 * from generateKeyPair, which puts the type byte before the public key; a prekey adds a number to
 * it, a signed prekey also a signature by the identity. Bad remote keys end in a ProtocolError,
 * bad local arguments in a TypeError.
 */
import { concat } from './bytes';
import type { Bytes, KeyPair, Primitives } from './primitives';
import { ProtocolError } from './protocol-error';

const TYPE = Uint8Array.of(0x05);

export type PreKey = { keyId: number; keyPair: KeyPair };
export type SignedPreKey = PreKey & { signature: Bytes };

/** Refuses a source that is missing or empty: thirty-two equal bytes are no chance. */
export function generateKeyPair({ curve, randomBytes }: Primitives): KeyPair {
  const seed = randomBytes(32);
  if (seed.length !== 32 || seed.every((byte) => byte === seed[0])) throw new Error('No secure random source');
  const { pubKey, privKey } = curve.keyPair(seed);
  return { pubKey: concat(TYPE, pubKey), privKey };
}

/** DH(ours, theirs). A key that leads to no secret is none. */
export function agree({ curve }: Primitives, ours: Uint8Array, theirs: Uint8Array): Bytes {
  try {
    // The curve takes the public key first, the other way round from agree.
    return curve.sharedSecret(theirs, ours);
  } catch (failure) {
    throw new ProtocolError('malformed', `No agreement: ${failure instanceof Error ? failure.message : failure}`);
  }
}

export function requirePublicKey(key: Uint8Array, what: string) {
  if (key.length !== 33 || key[0] !== TYPE[0]) throw new ProtocolError('malformed', `Malformed ${what}`);
}

function requireKeyId(keyId: number) {
  if (!Number.isInteger(keyId) || keyId < 0) throw new TypeError(`Invalid key id: ${keyId}`);
}

/** 0 to 16383 */
export function generateRegistrationId({ randomBytes }: Primitives): number {
  const [high = 0, low = 0] = randomBytes(2);
  // The mask keeps 14 of the 16 bits: 0xff and 0xff give 0xffff, which becomes 0x3fff, 16383.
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
