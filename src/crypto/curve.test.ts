/*
 * Checks the curve wrapper against the platform's own primitives. Agreement is recomputed from
 * hashed seeds with plain X25519, and signatures are checked with plain Ed25519. The tests also
 * hold to the reversed answer of verify, the wording of failures, and results that share no memory
 * with their input.
 */
import { expect, test } from 'vitest';
import { primitives } from '@/platform/crypto/crypto';
import { AsyncCurve25519Wrapper, Curve25519Wrapper } from './curve';

const curve = new Curve25519Wrapper();
const { x25519, sha512, randomBytes, ed25519 } = primitives;
/**
 * The 33-byte form, with the type byte in front.
 */
const typed = (key: Uint8Array) => Uint8Array.of(5, ...key);
const message = new TextEncoder().encode('message');

test('agreement is X25519 of the converted keys, with and without the type byte', () => {
  // The base point of X25519, u = 9, written with the lowest byte first.
  const base = Uint8Array.of(9, ...new Uint8Array(31));
  for (let i = 0; i < 20; i++) {
    const [a, b] = [curve.keyPair(randomBytes(32)), curve.keyPair(randomBytes(32))];
    // The public key of the converted seed is the converted public key.
    const [scalarA, scalarB] = [a, b].map(({ privKey }) => sha512(privKey).slice(0, 32)) as [Uint8Array, Uint8Array];
    // Both sides reach the same secret, so each direction is compared with this one value. The
    // scalars aren't clamped here because X25519 does that itself.
    const secret = x25519(scalarA, x25519(scalarB, base));
    expect(curve.sharedSecret(b.pubKey, a.privKey)).toEqual(secret);
    expect(curve.sharedSecret(typed(a.pubKey), b.privKey)).toEqual(secret);
  }
  // The sign of x plays no part, and what isn't marked as a typed key is read from its first byte.
  const { pubKey, privKey } = curve.keyPair(new Uint8Array(32).fill(7));
  // The top bit of byte 31 is bit 255, the sign, which the conversion masks out.
  const other = pubKey.map((byte, at) => (at === 31 ? byte ^ 0x80 : byte));
  expect(curve.sharedSecret(other, privKey)).toEqual(curve.sharedSecret(pubKey, privKey));
  // This key also has 33 bytes, but the extra one is at the end, so nothing is stripped and the
  // first 32 are read.
  expect(curve.sharedSecret(Uint8Array.of(...pubKey, 1), privKey)).toEqual(curve.sharedSecret(pubKey, privKey));
});

test('verify answers whether a signature is wrong, and never fails', () => {
  const { pubKey, privKey } = curve.keyPair([...new Uint8Array(32).fill(7)]);
  const signature = curve.sign(privKey, message);
  expect(ed25519.verify(pubKey, message, signature)).toBe(true);
  // For verify, false means that the signature is valid.
  expect([curve.verify(pubKey, message, signature), curve.verify(typed(pubKey), message, signature)]).toEqual([false, false]);
  expect(curve.signatureIsValid(pubKey, message, signature)).toBe(true);
  const wrong = (bytes: Uint8Array) => bytes.map((byte, at) => (at === 0 ? byte ^ 1 : byte));
  // A changed key, message or signature, a signature one byte short and an unknown type byte all
  // answer true, including where the primitive might throw.
  expect([
    curve.verify(wrong(pubKey), message, signature),
    curve.verify(pubKey, wrong(message), signature),
    curve.verify(pubKey, message, wrong(signature)),
    curve.verify(pubKey, message, signature.slice(1)),
    curve.verify(Uint8Array.of(6, ...pubKey), message, signature),
  ]).toEqual([true, true, true, true, true]);
});

test('a malformed private key is named by the operation that refused it', async () => {
  const short = new Uint8Array(31);
  expect(() => curve.keyPair(short)).toThrow('[Curve25519] Native keyPair failed: ');
  expect(() => curve.sign(short, message)).toThrow('[Curve25519] Native sign failed: ');
  expect(() => curve.sharedSecret(new Uint8Array(32), randomBytes(32))).toThrow('[Curve25519] Native sharedSecret failed: ');
  // The asynchronous wrapper turns the same failure into a rejection.
  await expect(new AsyncCurve25519Wrapper().keyPair(short)).rejects.toThrow('[Curve25519] Native keyPair failed: ');
});

test('results own their memory', () => {
  // A view into the middle of a larger buffer, so a copy that ignored the offset would take the
  // wrong bytes.
  const seed = randomBytes(64).subarray(16, 48);
  const { pubKey, privKey } = curve.keyPair(seed);
  seed.fill(0);
  expect(privKey).not.toEqual(new Uint8Array(32));
  // Equal lengths show that no result is a view into a larger buffer.
  for (const result of [pubKey, privKey, curve.sign(privKey, message), curve.sharedSecret(pubKey, privKey)])
    expect(result.buffer.byteLength).toBe(result.length);
});
