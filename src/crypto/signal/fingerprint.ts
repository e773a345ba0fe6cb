import { concat } from './bytes';
import type { Bytes, Primitives } from './primitives';

export type Identified = { id: string; key: Uint8Array };

/** Rounds between which the interface gets its turn: thousands of hashes take a phone a noticeable time. */
const ROUNDS_IN_A_ROW = 400;

/**
 * The number that two people compare, the same on both sides: 60 digits.
 * A public key proves itself here, so every round costs whoever looks for a key with the same digits.
 */
export async function fingerprint(p: Primitives, rounds: number, ours: Identified, theirs: Identified): Promise<string> {
  const halves = [await digits(p, rounds, ours), await digits(p, rounds, theirs)];
  return halves.sort().join('');
}

async function digits({ sha512 }: Primitives, rounds: number, { id, key }: Identified): Promise<string> {
  // h = 0x0000 ‖ key ‖ id, then each round h = SHA-512(h ‖ key)
  let hash: Bytes = concat(new Uint8Array(2), key, new TextEncoder().encode(id));
  for (let round = 1; round <= rounds; round++) {
    hash = sha512(concat(hash, key));
    if (round % ROUNDS_IN_A_ROW === 0) await new Promise<void>((next) => setTimeout(next));
  }
  // Six groups of 5 bytes, big-endian, modulo 100000.
  const view = new DataView(hash.buffer);
  const group = (at: number) => (view.getUint8(at) * 2 ** 32 + view.getUint32(at + 1)) % 100_000;
  return [0, 5, 10, 15, 20, 25].map((at) => String(group(at)).padStart(5, '0')).join('');
}
