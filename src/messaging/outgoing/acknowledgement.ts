import type { Message } from '@/data/schema/messages';

type Fields = Record<string, unknown>;

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});

/** Of an encrypted message the server has only the envelope: what was written is known here alone. */
const WRITTEN = [
  'content',
  'mentions',
  'locationData',
  'metadata',
  'replyToMessageId',
  'replyPreview',
  'replySenderName',
  'replyMedia',
  'replyMediaIndex',
];

/** What the server's record of a message that it took has to say to the sender's own. */
export function acknowledgedFields(record: unknown): Partial<Message> {
  const fields = { ...fieldsOf(record) };
  const isEncrypted = [1, 2].includes(Number(fields.encryptionVersion ?? fields.encryption_version));
  if (isEncrypted) for (const field of WRITTEN) delete fields[field];
  return fields;
}

export const mergeLocalMessageWithAck = <Local extends Partial<Message>>(local: Local, record: unknown): Local => ({
  ...local,
  ...acknowledgedFields(record),
});

const firstText = (...values: unknown[]) => values.find((value) => typeof value === 'string' && value) as string | undefined;

/** Codes come under several names, also as the reason. */
export function getChannelErrorCode(reply: unknown): string | undefined {
  const { code, error_code, errorCode, reason } = fieldsOf(reply);
  return firstText(code, error_code, errorCode, reason);
}

export function getChannelErrorMessage(reply: unknown): string | undefined {
  const { message, error_message, reason } = fieldsOf(reply);
  return firstText(message, error_message, reason);
}
