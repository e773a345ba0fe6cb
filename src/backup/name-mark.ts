import { primitives } from '@/platform/crypto/crypto';

/** Stands for an account, a device or a passphrase's salt in the name of a file: any drive takes it, and it says nothing to others. */
export const nameMark = (of: string | Uint8Array): string =>
  Array.from(primitives.sha256(typeof of === 'string' ? new TextEncoder().encode(of) : of).subarray(0, 8), (byte) =>
    byte.toString(16).padStart(2, '0'),
  ).join('');
