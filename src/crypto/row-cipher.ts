import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { asyncPrimitives, primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';

const IV_BYTES = 12;

/** Seals many rows for one device under one key, which is handed over once as an ordinary message of the two devices. */
export class RowCipher {
  constructor(private readonly key: Bytes = primitives.randomBytes(32)) {}

  static fromText = (key: string) => new RowCipher(fromBase64(key));
  toText = () => toBase64(this.key);

  /** base64 of the IV, the AES-256-GCM ciphertext and its tag */
  async seal(row: object): Promise<string> {
    const iv = primitives.randomBytes(IV_BYTES);
    const sealed = await asyncPrimitives.aesGcm.seal(this.key, iv, new TextEncoder().encode(JSON.stringify(row)));
    const bytes = new Uint8Array(IV_BYTES + sealed.length);
    bytes.set(iv);
    bytes.set(sealed, IV_BYTES);
    return toBase64(bytes);
  }

  /** Fails for what was sealed with another key, or changed since. */
  async open(text: string): Promise<unknown> {
    const bytes = fromBase64(text);
    const row = await asyncPrimitives.aesGcm.open(this.key, bytes.slice(0, IV_BYTES), bytes.slice(IV_BYTES));
    return JSON.parse(new TextDecoder().decode(row));
  }
}
