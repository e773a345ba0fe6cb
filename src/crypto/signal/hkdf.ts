import { concat, wipe } from './bytes';
import type { Bytes, Primitives } from './primitives';

const BLOCK = 32;

/** HKDF-SHA256 of RFC 5869. */
export function hkdf(
  { hmacSha256 }: Pick<Primitives, 'hmacSha256'>,
  salt: Uint8Array,
  input: Uint8Array,
  info: Uint8Array,
  length: number,
) {
  // PRK = HMAC(salt, input)
  const prk = hmacSha256(salt, input);
  // T(0) = "", T(i) = HMAC(PRK, T(i-1) ‖ info ‖ i); the output is T(1) ‖ T(2) ‖ …
  const output: Bytes = new Uint8Array(Math.ceil(length / BLOCK) * BLOCK);
  let block: Uint8Array = new Uint8Array(0);
  for (let i = 1; (i - 1) * BLOCK < length; i++) {
    block = hmacSha256(prk, concat(block, info, Uint8Array.of(i)));
    output.set(block, (i - 1) * BLOCK);
  }
  wipe(prk, block);
  return output.subarray(0, length);
}
