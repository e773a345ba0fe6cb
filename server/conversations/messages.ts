import { now } from '../accounts/sessions';
import { type Channel, Refused } from '../realtime/channel';
import { camelKeys } from '../rest/camel';
import { type Input, isId, isRecord } from '../rest/input';
import { isUnasked, showWhatWasRead } from './blocks';
import type { ConversationServices } from './services';

/** Version 1 carries a ciphertext for each device, version 2 one for the group. */
export function isEncrypted(payload: Input) {
  const version = Number(payload.encryptionVersion);
  const isWhole = version === 1 ? Array.isArray(payload.recipients) : version === 2 && isRecord(payload.groupCiphertext);
  if (payload.encryptionVersion !== undefined && !isWhole) throw new Refused('INVALID_PAYLOAD', 'The message has no ciphertext.');
  return isWhole;
}

/** characters of one message, with a ciphertext for each device of its readers: the longest text with a hundred attachments fits */
const LARGEST = 4_000_000;
/** Nobody writes so much by hand, and every device that reads it would freeze over it. */
export function refuseLarge(payload: Input) {
  if (JSON.stringify(payload).length > LARGEST) throw new Refused('TOO_LARGE', 'The message is too large.');
}

function read(payload: Input): Input {
  if (isRecord(payload.messageWithMedia)) return payload.messageWithMedia;
  const message = camelKeys(payload.message);
  if (!isRecord(message)) throw new Refused('INVALID_PAYLOAD', 'The message is missing.');
  return message;
}

/** Whether the server has the message from this person, so that only its answer can have got lost. */
export function isRepeated({ log }: ConversationServices, { caller }: Channel, payload: Input) {
  const { id } = read(payload);
  return isId(id) && log.message(id)?.sender_id === caller.userId;
}

export function receiveMessage({ store, log, membership, delivery, autoDelete }: ConversationServices, channel: Channel, payload: Input) {
  const { userId, deviceId } = channel.caller;
  const { status: _, ...message } = read(payload);
  const { id, conversationId } = message;
  if (!isId(id)) throw new Refused('INVALID_PAYLOAD', 'The message has no valid id.');
  refuseLarge(message);
  if (conversationId !== undefined && conversationId !== channel.id) throw new Refused('INVALID_PAYLOAD', 'The message belongs elsewhere.');

  const known = log.message(id);
  if (known) {
    if (known.sender_id !== userId || known.conversation_id !== channel.id) throw new Refused('INVALID_PAYLOAD', 'This id is taken.');
    return acknowledgement(known.payload ? JSON.parse(known.payload) : {}, id);
  }

  const conversation = membership.conversation(channel.id);
  const encrypted = isEncrypted(message);
  if (conversation.is_encrypted && !encrypted) throw new Refused('ENCRYPTION_REQUIRED', 'This conversation is encrypted.');
  // Which kinds of attachments a message has is encrypted: those are up to the clients.
  const mayWrite = conversation.can_send_messages && (message.type !== 'media' || conversation.can_send_media);
  if (!mayWrite && conversation.type !== 'direct' && !membership.isAdmin(channel.id, userId))
    throw new Refused('FORBIDDEN', 'Only admins can write this here.');
  if (membership.isBlocked(conversation, userId)) throw new Refused('FORBIDDEN', 'This person takes no messages from you.');

  const sent = {
    ...message,
    id,
    conversationId: channel.id,
    senderId: userId,
    senderDeviceId: deviceId,
    createdAt: log.dateFor(channel.id, userId, message.createdAt),
  };
  const isAnswer = isUnasked(store, channel.id, userId);
  const seconds = conversation.type === 'direct' ? null : conversation.auto_delete_messages;
  const entry = store.atomically(() => {
    // Somebody who deleted a direct conversation has it again with the next message.
    for (const person of conversation.direct_participants_key?.split(':') ?? [])
      if (person === userId) membership.accept(conversation, person);
      else membership.invite(conversation, person, userId);
    const written = log.append({
      kind: 'message',
      messageId: id,
      conversationId: channel.id,
      senderId: userId,
      senderDeviceId: deviceId,
      payload: sent,
      expiresAt: seconds ? new Date(Date.now() + seconds * 1000).toISOString() : undefined,
    });
    store.run('INSERT OR IGNORE INTO writers (conversation_id, user_id) VALUES (?, ?)', channel.id, userId);
    if (isAnswer) showWhatWasRead(store, channel.id, userId);
    store.run(
      'UPDATE conversations SET last_message_id = ?, total_messages = total_messages + 1, updated_at = ? WHERE id = ?',
      id,
      now(),
      channel.id,
    );
    return written;
  });
  if (isAnswer) membership.onAccept(channel.id);
  if (entry.expires_at) autoDelete.schedule();
  channel.afterReply(() => delivery.send(entry));
  return acknowledgement(sent, id);
}

/** The client lays this over its own copy, so it holds nothing that the client knows better. */
const acknowledgement = ({ conversationId, senderId, senderDeviceId, createdAt, encryptionVersion }: Input, id: string) => ({
  message: { id, conversationId, senderId, senderDeviceId, createdAt, encryptionVersion, status: 'sent' },
  local_id: id,
});
