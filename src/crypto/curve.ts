import { primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';

type BytesLike = ArrayBuffer | ArrayBufferView | readonly number[];

const TYPE = 0x05;
/** 2^255 - 19 */
const P = (1n << 255n) - 19n;

/** A copy, so that no result shares memory with what a caller holds. */
function copy(input: BytesLike): Bytes {
  if (ArrayBuffer.isView(input)) return new Uint8Array(new Uint8Array(input.buffer, input.byteOffset, input.byteLength));
  return input instanceof ArrayBuffer ? new Uint8Array(input.slice(0)) : Uint8Array.from(input);
}

function publicBytes(input: BytesLike): Bytes {
  const key = copy(input);
  return key.length === 33 && key[0] === TYPE ? key.slice(1) : key;
}

/** 1/a mod P by Euclid, 0 for 0. Its time depends on a, which is why only public keys come here. */
function inverse(a: bigint): bigint {
  let [r, next, x, nextX] = [P, a, 0n, 1n];
  while (next > 0n) {
    const quotient = r / next;
    [r, next, x, nextX] = [next, r - quotient * next, nextX, x - quotient * nextX];
  }
  return r === 1n ? ((x % P) + P) % P : 0n;
}

/** The X25519 form of an Ed25519 public key. */
function toMontgomery(publicKey: Bytes): Bytes {
  let hex = '';
  for (const byte of publicKey.subarray(0, 32)) hex = byte.toString(16).padStart(2, '0') + hex;
  // Bit 255 is the sign of x, which the u-coordinate doesn't need.
  const y = BigInt.asUintN(255, BigInt(`0x${hex || '0'}`)) % P;
  // u = (1 + y) / (1 - y)
  const u = ((1n + y) * inverse((1n - y + P) % P)) % P;
  const digits = u.toString(16).padStart(64, '0');
  return Uint8Array.from({ length: 32 }, (_, i) => Number.parseInt(digits.slice(62 - 2 * i, 64 - 2 * i), 16));
}

/** One remote key enters two or three agreements in a row, and big numbers are slow on phones. */
const converted = new Map<string, Bytes>();
function toMontgomeryOnce(publicKey: Bytes): Bytes {
  const id = String.fromCharCode(...publicKey);
  const u = converted.get(id) ?? toMontgomery(publicKey);
  converted.delete(id);
  converted.set(id, u);
  for (const oldest of converted.keys()) {
    if (converted.size <= 8) break;
    converted.delete(oldest);
  }
  return u;
}

function native<T>(operation: string, run: () => T): T {
  try {
    return run();
  } catch (failure) {
    throw new Error(`[Curve25519] Native ${operation} failed: ${failure instanceof Error ? failure.message : failure}`);
  }
}

/**
 * The curve of the pairwise sessions: Ed25519 keys throughout, converted to X25519 for agreement. Private keys are 32-byte seeds.
 * Public keys have 32 bytes here, and everywhere else a type byte 0x05 before them.
 */
export class Curve25519Wrapper {
  static async create() {
    return new Curve25519Wrapper();
  }

  keyPair(privateKey: BytesLike): { pubKey: Bytes; privKey: Bytes } {
    const privKey = copy(privateKey);
    return native('keyPair', () => ({ pubKey: primitives.ed25519.publicKey(privKey), privKey }));
  }

  sharedSecret(publicKey: BytesLike, privateKey: BytesLike): Bytes {
    return native('sharedSecret', () => {
      const u = toMontgomeryOnce(publicBytes(publicKey));
      const seed = copy(privateKey);
      // scalar = clamp(SHA-512(seed)[0..32])
      const hash = primitives.sha512(seed);
      const scalar = hash.slice(0, 32);
      scalar[0] = (scalar[0] ?? 0) & 0xf8;
      scalar[31] = ((scalar[31] ?? 0) & 0x7f) | 0x40;
      try {
        return primitives.x25519(scalar, u);
      } finally {
        for (const secret of [seed, hash, scalar]) secret.fill(0);
      }
    });
  }

  sign(privateKey: BytesLike, message: BytesLike): Bytes {
    return native('sign', () => primitives.ed25519.sign(copy(privateKey), copy(message)));
  }

  /** Whether the signature is WRONG: false for a valid one. `signatureIsValid` answers in the natural sense. */
  verify(publicKey: BytesLike, message: BytesLike, signature: BytesLike): boolean {
    try {
      return !primitives.ed25519.verify(publicBytes(publicKey), copy(message), copy(signature));
    } catch {
      return true;
    }
  }

  /** @public */
  signatureIsValid(publicKey: BytesLike, message: BytesLike, signature: BytesLike): boolean {
    return !this.verify(publicKey, message, signature);
  }
}

/** @public */
export class AsyncCurve25519Wrapper {
  private readonly curve = Curve25519Wrapper.create();

  async keyPair(privateKey: BytesLike) {
    return (await this.curve).keyPair(privateKey);
  }

  async sharedSecret(publicKey: BytesLike, privateKey: BytesLike) {
    return (await this.curve).sharedSecret(publicKey, privateKey);
  }

  async sign(privateKey: BytesLike, message: BytesLike) {
    return (await this.curve).sign(privateKey, message);
  }

  async verify(publicKey: BytesLike, message: BytesLike, signature: BytesLike) {
    return (await this.curve).verify(publicKey, message, signature);
  }
}
