import type { Channel } from 'phoenix';
import type { Message } from '@/data/schema/messages';
import { E2EError, type E2EErrorCode, getE2EErrorCode } from './e2e-error';
import type { EncryptedMessage } from './encryption-service';

/** how long a push waits for its answer */
const ANSWER_MS = 5000;

/** What a message that is sent again says in clear text, beside what was encrypted for the one device that asked for it. */
export type RedeliveredMessage = Pick<Message, 'id' | 'conversationId' | 'type' | 'createdAt' | 'replyToMessageId' | 'forwardCount'> &
  Pick<EncryptedMessage, 'recipients' | 'senderId' | 'senderDeviceId'>;

type Refusal = { message?: string; reason?: string; code?: string; error_code?: string; errorCode?: string };

function refusal(event: string, reply: Refusal | string | null): E2EError {
  const { message, reason, ...codes } = typeof reply === 'object' && reply ? reply : ({} as Refusal);
  const serverCode = codes.code ?? codes.error_code ?? codes.errorCode;
  const text = message || reason || (typeof reply === 'string' && reply) || 'push error';
  return new E2EError(text, mapServerPushErrorCode(serverCode) ?? 'CHANNEL_PUSH_FAILED', undefined, { event, serverCode });
}

/** Gives nothing for a code that isn't one of the server's. */
export const mapServerPushErrorCode = (code: unknown): E2EErrorCode | undefined => getE2EErrorCode({ code: `SERVER_${code}` });

/**
 * What devices need of each other to read a conversation. It goes over the conversation's channel, which the caller has joined; the
 * server hands it to the device that is named.
 */
export class KeyDistributionService {
  readonly mapServerPushErrorCode = mapServerPushErrorCode;

  /** Gives the answer. Fails when it is a refusal, or doesn't come in time. */
  async pushWithAck(channel: Pick<Channel, 'push'>, event: string, payload: object, timeoutMs = ANSWER_MS): Promise<unknown> {
    const push = channel.push(event, payload, timeoutMs);
    if (!push?.receive) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const answer = new Promise((done, failed) => {
      const expire = () => failed(new E2EError(`${event} timeout`, 'CHANNEL_PUSH_TIMEOUT'));
      timer = setTimeout(expire, timeoutMs);
      push
        .receive('ok', done)
        .receive('error', (reply) => failed(refusal(event, reply)))
        .receive('timeout', expire);
    });
    return answer.finally(() => clearTimeout(timer));
  }

  requestSenderKey(conversationId: string, userId: string, deviceId: string, channel: Channel) {
    return this.pushWithAck(channel, 'request_sender_key', target(conversationId, userId, deviceId));
  }

  requestDirectSessionReset(conversationId: string, userId: string, deviceId: string, channel: Channel) {
    return this.pushWithAck(channel, 'request_direct_session_reset', target(conversationId, userId, deviceId));
  }

  requestMessageRedelivery(conversationId: string, userId: string, deviceId: string, messageId: string, channel: Channel) {
    const payload = { ...target(conversationId, userId, deviceId), message_id: messageId };
    return this.pushWithAck(channel, 'request_message_redelivery', payload);
  }

  sendDirectMessageRedelivery(conversationId: string, userId: string, deviceId: string, message: RedeliveredMessage, channel: Channel) {
    const payload = { ...target(conversationId, userId, deviceId), message: redeliveryEnvelope(message) };
    return this.pushWithAck(channel, 'direct_message_redelivery', payload);
  }
}

const target = (conversationId: string, userId: string, deviceId: string) => ({
  conversation_id: conversationId,
  target_user_id: userId,
  target_device_id: deviceId,
});

const redeliveryEnvelope = (message: RedeliveredMessage) => ({
  id: message.id,
  conversation_id: message.conversationId,
  type: message.type,
  encryption_version: 1,
  recipients: message.recipients.map(({ userId, deviceId, ciphertext, messageType }) => ({
    user_id: userId,
    device_id: deviceId,
    ciphertext,
    message_type: messageType,
  })),
  created_at: message.createdAt,
  sender_id: message.senderId,
  sender_device_id: message.senderDeviceId,
  ...(message.replyToMessageId && { reply_to_message_id: message.replyToMessageId }),
  ...(message.forwardCount && { forward_count: message.forwardCount }),
});
