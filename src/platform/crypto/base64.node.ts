import { Buffer } from 'node:buffer';
import type { Bytes } from './crypto.types';

/** Standard base64 with padding. */
export const toBase64 = (bytes: Uint8Array): string => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64');

export function fromBase64(text: string): Bytes {
  const bytes = Buffer.from(text, 'base64');
  // Node skips what is no base64; the others refuse it.
  if (bytes.toString('base64').length !== text.length) throw new Error('This is no base64.');
  return new Uint8Array(bytes);
}
