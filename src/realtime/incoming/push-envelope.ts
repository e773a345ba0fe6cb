import { clock } from '@/platform/basics/clock';
import { isId, madeAt } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';
import { fromBase64 } from '@/platform/crypto/base64';
import { either, normalizeGroupCiphertext } from './payload-shapes';

type Fields = Record<string, unknown>;

/** A message as a push brings it, in the form in which the socket would, and what the push says about it besides. */
export type ChatPushEnvelope = {
  /** For whom it says that it is; nobody when it doesn't say. */
  targetUserIds: string[];
  messageId: string;
  conversationId: string;
  senderId: string;
  senderDeviceId: string;
  senderName: string;
  conversationName: string;
  isGroupChat: boolean;
  messageTimestampSec: number;
  payload: Fields;
  /** What is missing: the message was too large to come along. */
  lacks?: string;
};

/** What stands under the first of the keys that says anything. */
const textIn = (data: Fields, ...keys: string[]) => keys.map((name) => String(data[name] ?? '').trim()).find(Boolean) ?? '';

export const isYes = (value: unknown) => value === 'true' || value === '1';

function seconds(value: string): number {
  const given = Number(value);
  if (!Number.isFinite(given) || given <= 0) return Math.floor(clock.now() / 1000);
  return Math.floor(given > 1_000_000_000_000 ? given / 1000 : given);
}

/** A push names the second alone. The id of a message holds its exact time, by which it stands among the others of that second. */
function timeOf(messageId: string, second: number): string {
  const written = madeAt(messageId) ?? 0;
  return new Date(Math.abs(written - second * 1000 - 500) <= 1500 ? written : second * 1000).toISOString();
}

/** Some senders write bytes as "\x" escapes or leave control characters bare, which JSON doesn't know. */
const repaired = (json: string) =>
  json
    .replace(/\\x([\da-f]{2})/gi, (_, digits) => `\\u00${digits.toUpperCase()}`)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

function parsed(...attempts: string[]): unknown {
  for (const json of attempts) {
    try {
      return JSON.parse(json);
    } catch {}
  }
  return undefined;
}

function binary(base64: unknown): string {
  try {
    return typeof base64 === 'string' ? Array.from(fromBase64(base64), (byte) => String.fromCharCode(byte)).join('') : '';
  } catch {
    return '';
  }
}

function parseRecipients(json: string) {
  const list = parsed(json, repaired(json));
  return (Array.isArray(list) ? list.filter(isRecord) : []).flatMap((entry) => {
    const given = String(entry.ciphertext ?? '');
    const isBase64 = String(either(entry, 'ciphertextEncoding') ?? '').toLowerCase() === 'base64';
    const ciphertext = (isBase64 ? binary(given) : given) || binary(entry.ciphertext_b64 ?? entry.ciphertextBase64);
    const [userId, deviceId] = [String(either(entry, 'userId') ?? ''), String(either(entry, 'deviceId') ?? '')];
    const messageType = either(entry, 'messageType') === 'prekey' ? 'prekey' : 'whisper';
    return userId && deviceId && ciphertext ? [{ userId, deviceId, ciphertext, messageType }] : [];
  });
}

/** Nothing for an incomplete one. */
const parseGroupCiphertext = (json: string) => normalizeGroupCiphertext({ groupCiphertext: parsed(json) });

/** Gives a text that says what is missing when the push can't be read. */
export function parseEnvelope(data: Fields): ChatPushEnvelope | string {
  const messageId = textIn(data, 'message_id', 'messageId', '_id', 'id');
  const conversationId = textIn(data, 'conversation_id', 'conversationId', 'notification_tag', 'android_notification_tag');
  const senderId = textIn(data, 'sender_id', 'senderId');
  const senderDeviceId = textIn(data, 'sender_device_id', 'senderDeviceId');
  const senderName = textIn(data, 'sender_name', 'senderName') || 'Unknown';
  const encryptionVersion = Number(textIn(data, 'encryption_version', 'encryptionVersion')) || 0;
  const forEach = textIn(data, 'recipients_json', 'recipientsJson', 'recipients');
  const forGroup = textIn(data, 'group_ciphertext_json', 'groupCiphertextJson', 'groupCiphertext');
  const recipients = parseRecipients(forEach);
  const groupCiphertext = parseGroupCiphertext(forGroup);
  if (!isId(messageId)) return 'missing_message_id';
  if (!isId(conversationId)) return 'missing_conversation_id';
  if (!isId(senderId)) return 'missing_sender_id';
  if (encryptionVersion <= 0) return 'invalid_encryption_version';
  if (encryptionVersion === 1 && !isId(senderDeviceId)) return 'missing_sender_device_id_v1';
  if (encryptionVersion > 2) return '';
  let lacks: string | undefined;
  if (encryptionVersion === 1 && !recipients.length) lacks = 'missing_or_invalid_recipients_json_v1';
  if (encryptionVersion === 2 && !groupCiphertext) lacks = 'missing_or_invalid_group_ciphertext_json_v2';
  if (lacks && (forEach || forGroup)) return lacks;
  const messageTimestampSec = seconds(textIn(data, 'message_timestamp', 'messageTimestamp'));
  const createdAt = timeOf(messageId, messageTimestampSec);
  const written = encryptionVersion === 1 ? { recipients } : { groupCiphertext };
  const targetUserId = textIn(data, 'user_id', 'userId');
  return {
    targetUserIds: targetUserId ? [targetUserId] : recipients.map(({ userId }) => userId),
    messageId,
    conversationId,
    senderId,
    senderDeviceId,
    senderName,
    conversationName: textIn(data, 'conversation_name', 'conversationName') || senderName,
    isGroupChat: isYes(textIn(data, 'is_group_chat', 'isGroupChat')),
    messageTimestampSec,
    payload: { id: messageId, conversationId, senderId, senderDeviceId, createdAt, encryptionVersion, ...written },
    ...(lacks && { lacks }),
  };
}
