import { getDeviceId } from '@/api/session/device-id';
import { readSession } from '@/api/session/session';
import { isTokenValid } from '@/api/session/token-refresh';
import type { ChatMessage } from '@/chat/chat-message';
import { withoutMarkup } from '@/chat/mentions';
import { getMessagePreviewText } from '@/chat/message-preview';
import { isMutedNow } from '@/chat/mute';
import { getConversationName, getParticipantName } from '@/chat/people-names';
import { getE2EErrorCode } from '@/crypto/e2e-error';
import { appState } from '@/platform/app/app-state';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock } from '@/platform/basics/clock';
import { reasonOf } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { chatNotifications } from '@/platform/system/chat-notifications';
import { exclusively } from '@/platform/tabs/exclusively';
import type { DeviceListener } from '../device-listener';
import { normalizeGroupCiphertext } from './payload-shapes';
import { type ChatPushEnvelope, isYes, parseEnvelope } from './push-envelope';

export type ChatPushResult = {
  code:
    | 'ignored_non_chat'
    | 'ignored_not_encrypted'
    | 'invalid_payload'
    | 'duplicate_message'
    | 'session_unavailable'
    | 'device_unavailable'
    | 'pending_group_message'
    | 'decrypt_failed'
    | 'notify_failed'
    | 'processed_notified'
    | 'processed_silently'
    | 'internal_error';
  messageId?: string;
  detail?: string;
};

/** What of a result may be written down. */
export const formatPushResultForLog = ({ code, messageId, detail }: ChatPushResult) => ({
  code,
  messageId,
  detail,
  errorCode: getE2EErrorCode({ code: detail }),
});

const ANNOUNCED = 'announcedMessages';
const MOST_ANNOUNCED = 200;

onClearPersonalData('announced messages', () => keyValue.remove(ANNOUNCED));

/** Whether this is the first time: the message may be here already, over the socket, without anybody having heard of it. */
async function isNews(messageId: string): Promise<boolean> {
  const known: string[] = JSON.parse((await keyValue.read(ANNOUNCED)) ?? '[]');
  if (known.includes(messageId)) return false;
  await keyValue.write(ANNOUNCED, JSON.stringify([...known, messageId].slice(-MOST_ANNOUNCED)));
  return true;
}

/**
 * Takes in the message that a push brings, without a screen or a socket, and says who wrote what. It goes the same way in as everything
 * else, so that it is there once, however it comes. Never fails.
 */
export async function handleEncryptedChatPush(
  data: Record<string, unknown>,
  /** the running app's own, or a new one when the push has woken the phone */
  listenerFor: (userId: string, deviceId: string) => DeviceListener,
): Promise<ChatPushResult> {
  if (data.type !== 'chat_message') return { code: 'ignored_non_chat' };
  if (!isYes(data.is_encrypted) && !(Number(data.encryption_version) > 0)) return { code: 'ignored_not_encrypted' };
  const envelope = parseEnvelope(data);
  if (typeof envelope === 'string') {
    const messageId = String(data.message_id ?? '').trim();
    return { code: 'invalid_payload', ...(messageId && { messageId }), ...(envelope && { detail: envelope }) };
  }
  const { messageId, targetUserIds } = envelope;
  try {
    const userId = (await readSession())?.user._id;
    // A push for somebody who was signed in before is dropped.
    if (!userId || (targetUserIds.length && !targetUserIds.includes(userId))) return { code: 'session_unavailable', messageId };
    // Also notes by how much this phone's clock is off.
    await isTokenValid();
    let deviceId: string;
    try {
      deviceId = await getDeviceId();
    } catch (failure) {
      return { code: 'device_unavailable', messageId, detail: reasonOf(failure) };
    }
    return await exclusively(`push:${deviceId}`, () => takeIn(envelope, listenerFor(userId, deviceId)));
  } catch (failure) {
    return { code: 'internal_error', detail: reasonOf(failure) };
  }
}

async function takeIn(envelope: ChatPushEnvelope, { device, incoming }: DeviceListener): Promise<ChatPushResult> {
  const { messageId, conversationId, senderId, lacks } = envelope;
  const receive = async () => {
    const payload = { ...envelope.payload, senderDeviceId: envelope.senderDeviceId || (await writerOf(envelope, device)) };
    const arrived = await incoming.receive([payload], conversationId, device.shown.showArrivals);
    return arrived.find(({ id }) => id === messageId);
  };
  const message: ChatMessage | undefined = await (lacks ? device.messages.getMessage(messageId) : receive());
  const reason = message || lacks ? undefined : await pendingReason(envelope, device);
  if (!message && !reason && (await device.messages.getDeletedIds([messageId])).size) return { code: 'duplicate_message', messageId };

  const conversation = await device.conversations.getConversation(conversationId);
  const own = conversation?.participants.find(({ userId }) => userId === device.userId);
  const isRead = message?.readReceipts?.some(({ userId }) => userId === device.userId);
  if (!(await isNews(messageId)) || isRead) return { code: 'duplicate_message', messageId };
  if (appState.current() === 'active' || isMutedNow(own) || senderId === device.userId) return { code: 'processed_silently', messageId };

  // The names that the person gave them come before those that the server gives.
  const names = message
    ? {
        senderName: (conversation && own && getParticipantName(conversation, senderId)) || envelope.senderName,
        conversationName: getConversationName(conversation, device.userId) || envelope.conversationName,
      }
    : { senderName: 'Mivra', conversationName: 'Mivra' };
  try {
    await chatNotifications.renderDecryptedChatNotification({ ...describe(envelope, message), ...names });
  } catch (failure) {
    return { code: 'notify_failed', messageId, detail: reasonOf(failure) };
  }
  if (reason) return { code: 'pending_group_message', messageId, detail: reason };
  if (lacks) return { code: 'invalid_payload', messageId, detail: lacks };
  return { code: message ? 'processed_notified' : 'decrypt_failed', messageId };
}

const describe = ({ messageId, conversationId, senderId, isGroupChat, messageTimestampSec }: ChatPushEnvelope, message?: ChatMessage) => ({
  messageId,
  conversationId,
  // Of an unreadable message the sender is only the server's claim.
  senderId: message ? senderId : '',
  isGroupChat,
  messageTimestampSec,
  body: withoutMarkup((message?.type === 'unknown' ? getMessagePreviewText(message) : message?.content) || 'New message'),
  messageType: message?.type || 'text',
});

type Device = DeviceListener['device'];

/** The device that a group message comes from, when the push doesn't say so. */
async function writerOf({ conversationId, senderId, payload }: ChatPushEnvelope, { groups }: Device): Promise<string> {
  const { senderKeyId, sender_key_id = senderKeyId } = (payload.groupCiphertext ?? {}) as Record<string, unknown>;
  return (await groups.senderKeys.getSenderDeviceIdsBySenderKeyId(conversationId, senderId, Number(sender_key_id)))[0] ?? '';
}

/** Why a group message waits for the key of its sender, if it does. One from an unnamed device is kept here. */
async function pendingReason(envelope: ChatPushEnvelope, device: Device): Promise<string | undefined> {
  const { messageId, conversationId, senderId, payload } = envelope;
  const ciphertext = normalizeGroupCiphertext(payload);
  if (!ciphertext) return undefined;
  if (!payload.senderDeviceId) {
    const sender = { conversationId, senderUserId: senderId, senderDeviceId: '' };
    await device.pendingGroupMessages.enqueue({ id: messageId, ...sender, ...ciphertext, payload, receivedAt: clock.iso() });
  }
  if (!(await device.pendingGroupMessages.has(messageId))) return undefined;
  const writer = envelope.senderDeviceId || (await writerOf(envelope, device));
  const hasKey = writer && (await device.groups.cipher.hasSenderKey(conversationId, senderId, writer));
  const why = hasKey ? 'recoverable_group_decrypt_error' : writer ? 'sender_key_not_available' : 'no_sender_key_records';
  return `${why}:key_id=${ciphertext.senderKeyId}`;
}
