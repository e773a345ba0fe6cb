import { wipe } from './bytes';
import { hkdf } from './hkdf';
import type { Primitives } from './primitives';

const SEED = Uint8Array.of(0x01);
const NEXT = Uint8Array.of(0x02);
const MESSAGE_KEYS = new TextEncoder().encode('WhisperMessageKeys');
const NO_SALT = new Uint8Array(32);

/**
 * One step of the symmetric ratchet. The seed makes the keys of one message, the next chain key all that follow;
 * neither leads back to the chain key, which is wiped.
 */
export function stepChain({ hmacSha256 }: Primitives, chainKey: Uint8Array) {
  // seed = HMAC(chainKey, 0x01), chainKey' = HMAC(chainKey, 0x02)
  const mac = hmacSha256(chainKey);
  const step = { seed: mac(SEED), next: mac(NEXT) };
  wipe(chainKey);
  return step;
}

/** cipherKey ‖ macKey ‖ iv = HKDF(salt = 0, seed, "WhisperMessageKeys") */
export function messageKeys(p: Primitives, seed: Uint8Array) {
  const keys = hkdf(p, NO_SALT, seed, MESSAGE_KEYS, 80);
  return { cipherKey: keys.subarray(0, 32), macKey: keys.subarray(32, 64), iv: keys.subarray(64), wipe: () => wipe(seed, keys) };
}
