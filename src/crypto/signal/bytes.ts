import type { Bytes } from './primitives';

export function concat(...parts: Uint8Array[]): Bytes {
  let length = 0;
  for (const part of parts) length += part.length;
  const joined = new Uint8Array(length);
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}

/** Takes the same time wherever the first difference lies. */
export function equal(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false;
  let difference = 0;
  for (let at = 0; at < a.length; at++) difference |= (a[at] as number) ^ (b[at] as number);
  return difference === 0;
}

/** Best effort: the script engine may have made copies of its own. */
export function wipe(...secrets: Uint8Array[]) {
  for (const secret of secrets) secret.fill(0);
}

/** As many arguments as one call may have in every script engine. */
const SLICE = 1 << 13;

/** Binary text: one character a byte, the form in which messages travel and records name their sessions. */
export function toBinary(bytes: Uint8Array): string {
  let text = '';
  // Spreading the bytes instead takes seven times as long.
  for (let at = 0; at < bytes.length; at += SLICE)
    text += String.fromCharCode.apply(null, bytes.subarray(at, at + SLICE) as unknown as number[]);
  return text;
}

export function fromBinary(text: string): Bytes {
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code > 0xff) throw new Error('not binary text');
    bytes[at] = code;
  }
  return bytes;
}
