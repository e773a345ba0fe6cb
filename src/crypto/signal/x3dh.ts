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
async function rootKey(p: Primitives, pairs: [ours: KeyPair, theirs: Uint8Array][]): Promise<Bytes> {
  const agreements: Bytes[] = [];
  for (const [ours, theirs] of pairs) {
    agreements.push(agree(p, ours.privKey, theirs));
    await p.rest();
  }
  const input = concat(PREFIX, ...agreements);
  const root = hkdf(p, NO_SALT, input, TEXT, 32);
  wipe(input, ...agreements);
  return root;
}

type PublicKeys = { identity: Uint8Array; signedPreKey: Uint8Array; preKey: Uint8Array | undefined };

export function startersRootKey(p: Primitives, identity: KeyPair, baseKey: KeyPair, theirs: PublicKeys): Promise<Bytes> {
  return rootKey(p, [
    [identity, theirs.signedPreKey],
    [baseKey, theirs.identity],
    [baseKey, theirs.signedPreKey],
    ...(theirs.preKey ? [[baseKey, theirs.preKey] as [KeyPair, Uint8Array]] : []),
  ]);
}

type OwnKeys = { identity: KeyPair; signedPreKey: KeyPair; preKey: KeyPair | undefined };

export function receiversRootKey(p: Primitives, ours: OwnKeys, identity: Uint8Array, baseKey: Uint8Array): Promise<Bytes> {
  return rootKey(p, [
    [ours.signedPreKey, identity],
    [ours.identity, baseKey],
    [ours.signedPreKey, baseKey],
    ...(ours.preKey ? [[ours.preKey, baseKey] as [KeyPair, Uint8Array]] : []),
  ]);
}
