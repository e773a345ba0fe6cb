import { concat, wipe } from './bytes';
import { hkdf } from './hkdf';
import { agree } from './keys';
import type { Bytes, KeyPair, Primitives } from './primitives';

const NO_SALT = new Uint8Array(32);
const TEXT = new TextEncoder().encode('WhisperText');
/** Keeps the input apart from that of any signature or agreement on this curve. */
const PREFIX = new Uint8Array(32).fill(0xff);

/**
 * The first root key of a session between A, who starts it, and B, who published prekeys. Both compute the same:
 *
 *   rootKey = HKDF(salt = 0, FF×32 ‖ DH(IKa, SPKb) ‖ DH(EKa, IKb) ‖ DH(EKa, SPKb) [‖ DH(EKa, OPKb)], "WhisperText")
 *
 * IK are the identity keys, EK is A's base key, SPK B's signed prekey and OPK B's one-time prekey.
 */
function rootKey(p: Primitives, agreements: Bytes[]): Bytes {
  const input = concat(PREFIX, ...agreements);
  const root = hkdf(p, NO_SALT, input, TEXT, 32);
  wipe(input, ...agreements);
  return root;
}

type PublicKeys = { identity: Uint8Array; signedPreKey: Uint8Array; preKey: Uint8Array | undefined };

export function startersRootKey(p: Primitives, identity: KeyPair, baseKey: KeyPair, theirs: PublicKeys): Bytes {
  const dh = (ours: KeyPair, key: Uint8Array) => agree(p, ours.privKey, key);
  return rootKey(p, [
    dh(identity, theirs.signedPreKey),
    dh(baseKey, theirs.identity),
    dh(baseKey, theirs.signedPreKey),
    ...(theirs.preKey ? [dh(baseKey, theirs.preKey)] : []),
  ]);
}

type OwnKeys = { identity: KeyPair; signedPreKey: KeyPair; preKey: KeyPair | undefined };

export function receiversRootKey(p: Primitives, ours: OwnKeys, identity: Uint8Array, baseKey: Uint8Array): Bytes {
  const dh = (own: KeyPair, key: Uint8Array) => agree(p, own.privKey, key);
  return rootKey(p, [
    dh(ours.signedPreKey, identity),
    dh(ours.identity, baseKey),
    dh(ours.signedPreKey, baseKey),
    ...(ours.preKey ? [dh(ours.preKey, baseKey)] : []),
  ]);
}
