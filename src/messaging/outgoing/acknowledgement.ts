import type { Message } from '@/data/schema/messages';

type Fields = Record<string, unknown>;

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});

const TIMES = ['createdAt', 'updatedAt', 'statusUpdatedAt', 'deliveredAt', 'readAt'] as const;
const STATUSES = ['sent', 'delivered', 'read'] as const;

/** What the server answers when it has taken a message: its own record of it. */
export type MessageAck = { message?: unknown; local_id?: string };

/** What the server answers when the device's token is no longer good. */
export const TOKEN_CODES: unknown[] = ['UNAUTHORIZED', 'AUTH_REQUIRED'];

const isTime = (value: unknown): value is string => typeof value === 'string' && !Number.isNaN(Date.parse(value));

/**
 * What the server's record of a message that it took has to say to the sender's own: how far the message has come, and when. What was
 * written is the writer's alone, whatever the record holds.
 */
export function acknowledgedFields(record: unknown): Partial<Message> {
  const fields = fieldsOf(record);
  const status = STATUSES.find((known) => known === fields.status);
  const times = TIMES.flatMap((name) => (isTime(fields[name]) ? [[name, fields[name]]] : []));
  return { ...(status && { status }), ...Object.fromEntries(times) };
}

/** @public */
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
