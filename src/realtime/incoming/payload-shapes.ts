import type { GroupCiphertext } from '@/crypto/groups/group-cipher';
import { isId } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';

type Fields = Record<string, unknown>;

/** What says in clear text which message an encrypted one is. The device id may be missing in what old clients sent. */
export type Envelope = Fields & { id: string; conversationId: string; senderId: string; senderDeviceId?: string };

/** The server writes camelCase on conversation topics; what devices hand to each other may also keep the names of the push. */
export const either = (payload: Fields, name: string) =>
  payload[name] ?? payload[name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)];

/** An id in another form than ours counts as missing. */
export const textOf = (payload: Fields, name: string) => {
  const value = either(payload, name);
  const isFit = /^id$|Id$/.test(name) ? isId(value) : value !== '';
  return typeof value === 'string' && isFit ? value : undefined;
};

/** The named texts of a payload; nothing when one is missing. */
export function textsOf<Name extends string>(payload: unknown, ...names: Name[]): Record<Name, string> | undefined {
  const texts = names.map((name) => [name, isRecord(payload) ? textOf(payload, name) : undefined]);
  return texts.every(([, text]) => text) ? Object.fromEntries(texts) : undefined;
}

const ENVELOPE = [
  'conversationId',
  'senderId',
  'senderDeviceId',
  'createdAt',
  'replyToMessageId',
  'forwardCount',
  'encryptionVersion',
  'groupCiphertext',
];

/** A copy with the envelope's fields in camelCase. What is no object is given back unchanged. */
export function normalizeIncomingMessage(payload: unknown): unknown {
  if (!isRecord(payload)) return payload;
  return { ...payload, ...Object.fromEntries(ENVELOPE.map((name) => [name, either(payload, name)])) };
}

export const isGroupEncryptedPayload = (payload: Fields) =>
  Number(either(payload, 'encryptionVersion')) === 2 && Boolean(either(payload, 'groupCiphertext'));

const number = (value: unknown) => {
  const read = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof read === 'number' && !Number.isNaN(read) ? read : undefined;
};

/** Gives nothing for an incomplete one. */
export function normalizeGroupCiphertext(payload: Fields): GroupCiphertext | undefined {
  const given = either(payload, 'groupCiphertext');
  if (!isRecord(given)) return undefined;
  const [senderKeyId, iteration, groupEpoch] = ['senderKeyId', 'iteration', 'groupEpoch'].map((name) => number(either(given, name)));
  const [ciphertext, signature] = [textOf(given, 'ciphertext'), textOf(given, 'signature')];
  if (senderKeyId === undefined || iteration === undefined || groupEpoch === undefined || !ciphertext || !signature) return undefined;
  return { senderKeyId, iteration, groupEpoch, ciphertext, signature };
}
