import { requirePublicKey } from './keys';
import type { Bytes } from './primitives';
import { ProtocolError } from './protocol-error';

/** Both kinds of messages begin with this byte and hold protobuf fields after it. */
const VERSION = 0x33;
/** Bytes of the authentication code at the end of a whisper message. */
export const MAC_LENGTH = 8;

export type WhisperMessage = {
  ratchetKey: Bytes;
  counter: number;
  /** the number of the last message on the sender's former chain */
  previousCounter: number;
  ciphertext: Bytes;
};

export type PreKeyMessage = {
  registrationId: number;
  /** 0 when no one-time prekey was left */
  preKeyId: number;
  signedPreKeyId: number;
  baseKey: Bytes;
  identityKey: Bytes;
  /** a whole whisper message */
  message: Uint8Array;
};

type Field = [number: number, value: number | Uint8Array];

/** The message without its authentication code, which covers exactly these bytes. */
export const writeWhisper = ({ ratchetKey, counter, previousCounter, ciphertext }: WhisperMessage) =>
  write([
    [1, ratchetKey],
    [2, counter],
    [3, previousCounter],
    [4, ciphertext],
  ]);

export function readWhisper(message: Uint8Array): WhisperMessage & { signed: Uint8Array; mac: Uint8Array } {
  const end = message.length - MAC_LENGTH;
  const signed = message.subarray(0, Math.max(end, 0));
  const fields = read(signed);
  const ratchetKey = bytes(fields, 1);
  requirePublicKey(ratchetKey, 'ratchet key');
  return {
    ratchetKey,
    counter: integer(fields, 2),
    previousCounter: integer(fields, 3),
    ciphertext: bytes(fields, 4),
    signed,
    mac: message.subarray(end),
  };
}

export const writePreKey = ({ registrationId, preKeyId, signedPreKeyId, baseKey, identityKey, message }: PreKeyMessage) =>
  write([
    [5, registrationId],
    [1, preKeyId],
    [6, signedPreKeyId],
    [2, baseKey],
    [3, identityKey],
    [4, message],
  ]);

export function readPreKey(body: Uint8Array): PreKeyMessage {
  const fields = read(body);
  const [baseKey, identityKey] = [bytes(fields, 2), bytes(fields, 3)];
  requirePublicKey(baseKey, 'base key');
  requirePublicKey(identityKey, 'sender key');
  return {
    registrationId: integer(fields, 5),
    preKeyId: integer(fields, 1),
    signedPreKeyId: integer(fields, 6),
    baseKey,
    identityKey,
    message: bytes(fields, 4),
  };
}

// Protobuf, as far as these messages need it: numbers (wire type 0) and byte strings (wire type 2).

const MAX_HEAD = 6;

function write(fields: Field[]): Bytes {
  const size = fields.reduce((sum, [, value]) => sum + MAX_HEAD + (typeof value === 'number' ? 0 : value.length), 1);
  const message = new Uint8Array(size);
  message[0] = VERSION;
  let at = 1;
  const varint = (value: number) => {
    let rest = value;
    for (; rest > 0x7f; rest = Math.floor(rest / 0x80)) message[at++] = (rest & 0x7f) | 0x80;
    message[at++] = rest;
  };
  for (const [number, value] of fields) {
    if (typeof value === 'number') {
      varint(number << 3);
      varint(value);
    } else {
      varint((number << 3) | 2);
      varint(value.length);
      message.set(value, at);
      at += value.length;
    }
  }
  return message.slice(0, at);
}

function read(message: Uint8Array): Map<number, number | Bytes> {
  if (message[0] !== VERSION) throw malformed();
  const fields = new Map<number, number | Bytes>();
  let at = 1;
  const next = () => {
    let value = 0;
    for (let scale = 1; scale <= 2 ** 28; scale *= 0x80) {
      const digit = message[at++];
      if (digit === undefined) throw malformed();
      value += (digit & 0x7f) * scale;
      if (digit < 0x80) return value;
    }
    throw malformed();
  };
  while (at < message.length) {
    const tag = next();
    const value = next();
    if ((tag & 7) === 0) fields.set(tag >>> 3, value);
    else if ((tag & 7) === 2 && at + value <= message.length) {
      fields.set(tag >>> 3, new Uint8Array(message.subarray(at, at + value)));
      at += value;
    } else throw malformed();
  }
  return fields;
}

/** Protobuf leaves out a number that is 0. */
function integer(fields: Map<number, number | Bytes>, number: number): number {
  const value = fields.get(number) ?? 0;
  if (typeof value !== 'number') throw malformed();
  return value;
}

function bytes(fields: Map<number, number | Bytes>, number: number): Bytes {
  const value = fields.get(number);
  if (!(value instanceof Uint8Array)) throw malformed();
  return value;
}

const malformed = () => new ProtocolError('malformed', 'Malformed message');
