import { clock } from '@/platform/basics/clock';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { primitives } from '@/platform/crypto/crypto';
import { Curve25519Wrapper } from './curve';
import type { Primitives } from './signal/primitives';

/** What the pairwise protocol runs on, on this platform. */
export const protocolPrimitives: Primitives = {
  ...primitives,
  curve: new Curve25519Wrapper(),
  toBase64,
  fromBase64,
  now: () => clock.now(),
};
