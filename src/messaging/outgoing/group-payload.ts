import { getConversation } from '@/api/requests/conversations-api';
import { isUnanswered } from '@/api/requests/unanswered';
import { renewRefusedToken } from '@/api/session/token-refresh';
import type { ChatMessage } from '@/chat/chat-message';
import { E2EError, getE2EErrorCode, lacksOwnKeys } from '@/crypto/e2e-error';
import { messageToPlaintext } from '@/crypto/payload-codec';
import { Withheld } from '@/crypto/sessions/withheld';
import { isGroupConversation } from '@/data/conversations/group-conversation';
import type { Addressees } from '@/data/messages/unsent-messages';
import type { MessageType } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import type { PushChannel } from '@/line/ask';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { TOKEN_CODES } from './acknowledgement';
import { SendFailure } from './send-failure';

type GroupCiphertext = { sender_key_id: number; iteration: number; group_epoch: number; ciphertext: string; signature: string };

/** A message as it travels to a group. */
type GroupEnvelope = {
  id: string;
  conversation_id: string;
  type: MessageType;
  encryption_version: 2;
  group_ciphertext: GroupCiphertext;
  created_at: string;
  sender_id: string;
  sender_device_id: string;
  reply_to_message_id?: string;
  forward_count?: number;
};

const ENCRYPTED: unknown[] = [true, 1, 'true'];

type Answer = { type?: string; isEncrypted?: unknown; conversation?: Answer; data?: Answer };

/** Nothing leaves for a group that the server takes for unencrypted. The server switches that on, and the row may not have come yet. */
async function isGroupEncryptionReady({ conversations }: OwnDevice, { id, isEncrypted }: Addressees): Promise<boolean> {
  if (isEncrypted) return true;
  const answer: Answer = await getConversation(id).catch((failure) => {
    if (mayPass(failure)) throw failure;
    log.warn('[E2E] Failed to refresh conversation encryption state from server:', failure);
    return {};
  });
  const record = answer.data?.conversation ?? answer.data ?? answer.conversation ?? answer;
  if (record.type === 'direct' || !ENCRYPTED.includes(record.isEncrypted)) return false;
  void conversations.updateConversation(id, { isEncrypted: true, encryptionEnabledAt: clock.iso() });
  return true;
}

/**
 * Hands the own key to all devices in the group, right before what is written with it leaves on the same channel. Those that couldn't be had
 * get one retry, on a new session. Gives the key's id.
 */
async function distributeSenderKeyWithRetry(
  { groups, userId }: OwnDevice,
  conversationId: string,
  epoch: Promise<number>,
  channel: PushChannel,
) {
  const { distribution } = groups;
  const { senderKeyId, failed } = await distribution.distributeSenderKey(conversationId, epoch, channel, { isFollowed: true });
  const groupEpoch = await epoch;
  let failedCount = 0;
  for (const device of failed) {
    try {
      await distribution.distributeSenderKeyToDevice(conversationId, device.userId, device.deviceId, groupEpoch, channel, {
        forceSessionRebuild: true,
      });
    } catch (failure) {
      if (mayPass(failure)) throw failure;
      // The writer's own other devices needn't have it for the others to read it.
      if (device.userId !== userId) failedCount++;
    }
  }
  if (!failedCount) return senderKeyId;
  const message = `sender key distribution incomplete (${failedCount} participant device failures)`;
  throw new E2EError(message, 'SENDER_KEY_DISTRIBUTION_INCOMPLETE', undefined, { conversationId, groupEpoch, failedCount });
}

/** Encrypts texts that leave together for everybody who is in the group now, and sees to it that they can open them. */
async function encryptForGroup(
  device: OwnDevice,
  conversationId: string,
  texts: object[],
  channel: PushChannel,
): Promise<GroupCiphertext[]> {
  const { cipher } = device.groups;
  await device.encryption.requireOwnKeys();
  const epoch = cipher.fetchGroupEpoch(conversationId);
  const distributedKeyId = await distributeSenderKeyWithRetry(device, conversationId, epoch, channel);
  const plaintexts = texts.map((text) => new TextEncoder().encode(JSON.stringify(text)));
  try {
    const messages = await cipher.encryptGroupMessages(conversationId, plaintexts, await epoch, distributedKeyId);
    return messages.map(({ senderKeyId, iteration, groupEpoch, ciphertext, signature }) => {
      return { sender_key_id: senderKeyId, iteration, group_epoch: groupEpoch, ciphertext, signature };
    });
  } catch (failure) {
    // A race: somebody left after the key was distributed, and must not read this.
    if (getE2EErrorCode(failure) === 'GROUP_SENDER_KEY_MISMATCH') return encryptForGroup(device, conversationId, texts, channel);
    throw failure;
  }
}

const isTokenRefused = (failure: unknown) => failure instanceof E2EError && TOKEN_CODES.includes(failure.details?.serverCode);
const mayPass = (failure: unknown) =>
  isUnanswered(failure) ||
  isTokenRefused(failure) ||
  lacksOwnKeys(failure) ||
  failure instanceof Withheld ||
  getE2EErrorCode(failure) === 'CHANNEL_PUSH_TIMEOUT';

const MESSAGE_FAILURES = {
  log: '[E2E] Group encryption failed:',
  notReady: 'Group encryption is initializing. Please retry in a moment.',
  incomplete: 'Group key distribution incomplete. Ask all participants to open chat once, then retry.',
  other: 'Group encryption failed. Please try again.',
};

/** Fails with a `SendFailure` when the texts can't leave as they are. What a retry may mend is thrown as it came. */
export async function groupCiphertexts(
  device: OwnDevice,
  texts: object[],
  conversation: Addressees,
  channel: PushChannel,
  failures = MESSAGE_FAILURES,
): Promise<GroupCiphertext[]> {
  try {
    if (!isGroupConversation(conversation)) throw new Withheld('no-group', device.userId);
    if (!(await isGroupEncryptionReady(device, conversation))) throw new SendFailure(failures.notReady);
    return await encryptForGroup(device, conversation.id, texts, channel);
  } catch (failure) {
    if (isTokenRefused(failure)) void renewRefusedToken();
    if (mayPass(failure) || failure instanceof SendFailure) throw failure;
    log.error(failures.log, failure);
    const isIncomplete = getE2EErrorCode(failure) === 'SENDER_KEY_DISTRIBUTION_INCOMPLETE';
    throw new SendFailure(isIncomplete ? failures.incomplete : failures.other);
  }
}

/** For messages that leave together. */
export async function groupPayloads(
  device: OwnDevice,
  messages: ChatMessage[],
  conversation: Addressees,
  channel: PushChannel,
): Promise<{ message: GroupEnvelope }[]> {
  const texts = messages.map((message) => messageToPlaintext(message as never));
  const ciphertexts = await groupCiphertexts(device, texts, conversation, channel);
  return messages.map(({ id, conversationId, type, createdAt, replyToMessageId, forwardCount }, at) => ({
    message: {
      id,
      conversation_id: conversationId,
      type,
      encryption_version: 2,
      group_ciphertext: ciphertexts[at] as GroupCiphertext,
      created_at: createdAt,
      sender_id: device.userId,
      sender_device_id: device.deviceId,
      ...(replyToMessageId && { reply_to_message_id: replyToMessageId }),
      ...(forwardCount && { forward_count: forwardCount }),
    },
  }));
}
