import { type Channel, Refused } from '../realtime/channel';
import { camelKeys } from '../rest/camel';
import { type Input, isId, isRecord } from '../rest/input';
import { isUnasked } from './blocks';
import type { Entry } from './log';
import { refuseLarge } from './messages';
import { isRequest } from './reading';
import type { ConversationServices } from './services';

const dateOf = ({ payload }: Entry) => JSON.parse(payload).createdAt;

/**
 * What devices need of each other to read a conversation: sender keys, a new session, a message once more.
 * Only members are served, and only members are asked.
 */
export function keyExchange({ store, log, membership, mailbox, delivery }: ConversationServices, channel: Channel) {
  const { userId, deviceId } = channel.caller;

  function target(payload: Input) {
    const { target_user_id: targetUser, target_device_id: targetDevice } = payload;
    if (typeof targetUser !== 'string' || !targetUser) throw new Refused('TARGET_USER_ID_REQUIRED', 'The person is missing.');
    if (typeof targetDevice !== 'string' || !targetDevice) throw new Refused('TARGET_DEVICE_ID_REQUIRED', 'The device is missing.');
    if (!membership.isIn(channel.id, targetUser)) throw new Refused('NOT_PARTICIPANT', 'This person is not in the conversation.');
    return { userId: targetUser, deviceId: targetDevice };
  }

  const request = (event: string) => (payload: Input) => {
    const { userId: targetUser, deviceId: targetDeviceId } = target(payload);
    // An answer would tell whoever is blocked, or hasn't been accepted yet, that somebody's phone is on.
    const isUnanswered = isRequest(store, channel.id, targetUser) || isUnasked(store, channel.id, targetUser);
    if (targetUser !== userId && (isUnanswered || membership.isBlocked(membership.conversation(channel.id), userId))) return;
    const details = { conversationId: channel.id, requesterUserId: userId, requesterDeviceId: deviceId, targetDeviceId };
    const message = isId(payload.message_id) ? { messageId: payload.message_id } : {};
    mailbox.send([{ userId: targetUser, deviceId: targetDeviceId, event, payload: { ...details, ...message } }]);
  };

  return {
    sender_key_distribution: ({ distribution_messages: keys }: Input) => {
      if (!Array.isArray(keys)) throw new Refused('INVALID_PAYLOAD', 'There are no keys.');
      // Somebody may have left while the keys were made: the others get theirs all the same.
      const members = new Set(membership.memberIds(channel.id));
      mailbox.send(
        keys.filter(isRecord).flatMap((key) => {
          const [keyUser, keyDevice] = [String(key.user_id), String(key.device_id)];
          if (!members.has(keyUser)) return [];
          const payload = {
            targetDeviceId: keyDevice,
            conversationId: channel.id,
            senderUserId: userId,
            senderDeviceId: deviceId,
            ciphertext: key.ciphertext,
            messageType: key.message_type,
            groupEpoch: key.group_epoch,
          };
          return [{ userId: keyUser, deviceId: keyDevice, event: 'sender_key_received', payload }];
        }),
      );
    },
    request_sender_key: request('request_sender_key'),
    request_direct_session_reset: request('request_direct_session_reset'),
    request_message_redelivery: request('request_message_redelivery'),

    /** Arrives like any message, at the one device that asked for it. */
    direct_message_redelivery: (payload: Input) => {
      const to = target(payload);
      const message = camelKeys(payload.message);
      if (!isRecord(message) || !Array.isArray(message.recipients)) throw new Refused('INVALID_PAYLOAD', 'The message is missing.');
      refuseLarge(message);
      const original = log.message(String(message.id));
      if (original?.conversation_id !== channel.id || original.deleted_at) throw new Refused('NOT_FOUND', 'There is no such message here.');
      // Who is blocked may still say that there is nothing to send, but no new words.
      if (message.recipients.length && to.userId !== userId && membership.isBlocked(membership.conversation(channel.id), userId))
        throw new Refused('FORBIDDEN', 'This person takes no messages from you.');
      // To one's own devices one may also hand on what others wrote.
      if (original.sender_id !== userId && to.userId !== userId)
        throw new Refused('UNAUTHORIZED', 'Only its author can send a message again.');
      const entry = log.append({
        kind: 'message',
        conversationId: channel.id,
        senderId: userId,
        senderDeviceId: deviceId,
        // It keeps its place, whatever date it comes with.
        payload: { ...message, conversationId: channel.id, senderId: userId, senderDeviceId: deviceId, createdAt: dateOf(original) },
        onlyUserId: to.userId,
        onlyDeviceId: to.deviceId,
      });
      channel.afterReply(() => delivery.send(entry));
    },
  };
}
