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
  const prk = hmacSha256(salt)(input);
  const mac = hmacSha256(prk);
  // T(1) = HMAC(PRK, info ‖ 1), T(i) = HMAC(PRK, T(i-1) ‖ info ‖ i); the output is T(1) ‖ T(2) ‖ …
  const output: Bytes = new Uint8Array(Math.ceil(length / BLOCK) * BLOCK);
  const step = concat(new Uint8Array(BLOCK), info, Uint8Array.of(0));
  for (let i = 1; (i - 1) * BLOCK < length; i++) {
    step[step.length - 1] = i;
    const block = mac(i === 1 ? step.subarray(BLOCK) : step);
    output.set(block, (i - 1) * BLOCK);
    step.set(block);
    wipe(block);
  }
  wipe(prk, step);
  return output.subarray(0, length);
}
