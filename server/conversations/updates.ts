/*
 * Takes an edit, deletion or pin from a device, lets the matching action check and apply it, and
 * appends the result to the log as an entry of its own. Delivery waits for the reply. The actions
 * return just the details of the change; receiveUpdate adds who sent it and decides whose entry it
 * is: the whole conversation's, or only the sender's when they delete for themselves.
 */
import { now } from '../accounts/sessions';
import { type Channel, Refused } from '../realtime/channel';
import { camelKeys } from '../rest/camel';
import { entryOf, type Input, isId, textList } from '../rest/input';
import type { Entry, NewEntry } from './log';
import { isEncrypted, refuseLarge } from './messages';
import { announcePin } from './notices';
import { isRequest } from './reading';
import type { ConversationServices } from './services';

/** 15 minutes, and a little for the way */
const EDIT_LIMIT_MS = 16 * 60_000;

/** Edits, deletions and pins, told to everybody whom they concern. */
export function receiveUpdate(services: ConversationServices, channel: Channel, pushed: Input) {
  const { log, delivery } = services;
  const { userId, deviceId } = channel.caller;
  const update = camelKeys(pushed) as Input;
  const apply = entryOf(ACTIONS, String(update.action));
  if (!apply) throw new Refused('INVALID_ACTION', 'There is no such update.');
  refuseLarge(update);
  const isOwnOnly = update.action === 'delete' && update.isDeletedForAll !== true;
  // Each action makes its checks before it writes, so a refusal thrown here leaves nothing
  // changed, logged or sent.
  const details = apply(services, channel, update);
  // The ids come from the channel and stand after the details, so nothing that an action returns
  // can replace them.
  const change: NewEntry = {
    kind: 'update',
    conversationId: channel.id,
    senderId: userId,
    senderDeviceId: deviceId,
    payload: { action: update.action, ...details, conversationId: channel.id, senderId: userId, senderDeviceId: deviceId },
  };
  const entry = log.append({ ...change, ...(isOwnOnly && { onlyUserId: userId }) });
  const isForAll = update.action === 'delete' && !isOwnOnly;
  // Each former reader gets an entry of their own besides the common one, since they are no longer
  // members but still hold the message.
  const others = isForAll ? formerReaders(services, channel, update).map((onlyUserId) => log.append({ ...change, onlyUserId })) : [];
  channel.afterReply(() => {
    for (const one of [entry, ...others]) delivery.send(one);
    if (update.action === 'pin' || update.action === 'unpin') announcePin(services, entry);
  });
  return {};
}

/** Whoever has left since still has what was sent in their time. */
function formerReaders({ log, membership }: ConversationServices, channel: Channel, { messageIds }: Input) {
  // Unknown ids drop out. For messages numbered 7 and 12 the search starts from 7, the earliest,
  // so that whoever could read just one of them is found too.
  const numbers = textList(messageIds).flatMap((id) => log.message(id)?.number ?? []);
  return log.readersOf(channel.id, Math.min(...numbers)).filter((userId) => !membership.isIn(channel.id, userId));
}

type Action = (services: ConversationServices, channel: Channel, update: Input) => Input;

const ACTIONS: Record<string, Action> = {
  edit(services, channel, update) {
    const message = find(services, channel, update.messageId);
    if (message.sender_id !== channel.caller.userId) throw new Refused('UNAUTHORIZED', 'Only its author can edit a message.');
    // A message received at 10:00:00 can still be edited at 10:16:00 sharp, but no longer a moment
    // later.
    if (Date.now() - Date.parse(message.received_at) > EDIT_LIMIT_MS)
      throw new Refused('EDIT_TIME_EXPIRED', 'It is too late to edit this message.');
    const conversation = services.membership.conversation(channel.id);
    // Rewriting an old message would reach somebody who has blocked the writer.
    if (services.membership.isBlocked(conversation, channel.caller.userId))
      throw new Refused('FORBIDDEN', 'This person takes no messages from you.');
    const encrypted = isEncrypted(update);
    // Keeps an edit from putting plain text into a conversation that is encrypted.
    if (!encrypted && conversation.is_encrypted) throw new Refused('ENCRYPTION_REQUIRED', 'This conversation is encrypted.');
    if (!encrypted && typeof update.content !== 'string') throw new Refused('INVALID_PAYLOAD', 'The new text is missing.');
    const { messageId, content, editedAt, encryptionVersion, recipients, groupCiphertext, ownCopy } = update;
    // An encrypted edit carries on only the sealed fields; plain content sent beside them is
    // dropped and doesn't reach the log.
    const text = encrypted ? { encryptionVersion, recipients, groupCiphertext, ownCopy } : { content };
    return { messageId, editedAt: typeof editedAt === 'string' ? editedAt : now(), isEdited: true, ...text };
  },

  delete(services, channel, update) {
    const messageIds = textList(update.messageIds).filter(isId);
    const isDeletedForAll = update.isDeletedForAll === true;
    if (isDeletedForAll) {
      const messages = messageIds.map((id) => services.log.message(id));
      // An unknown id has no conversation and fails here as well. A single wrong id refuses the
      // whole list, before anything is forgotten.
      if (messages.some((message) => message?.conversation_id !== channel.id))
        throw new Refused('NOT_FOUND', 'There is no such message here.');
      if (messages.some((message) => message?.sender_id !== channel.caller.userId))
        throw new Refused('UNAUTHORIZED', 'Only its author can delete a message for everyone.');
      services.log.forget(messageIds);
    }
    // A deletion for oneself gets here without those checks: it leaves the messages in the log and
    // is addressed to its sender alone.
    const deletion = { messageIds, isDeletedForAll, deletedAt: typeof update.deletedAt === 'string' ? update.deletedAt : now() };
    // From a device that has only the end of a conversation which its person clears.
    const isCleared = !isDeletedForAll && typeof update.clearedUntil === 'string';
    return isCleared ? { ...deletion, clearedUntil: update.clearedUntil } : deletion;
  },

  pin(services, channel, update) {
    const message = findToPin(services, channel, update.messageId);
    // Pinning twice is refused, so the first time and the first person's name stand.
    if (message.pinned_at) throw new Refused('ALREADY_PINNED', 'This message is pinned already.');
    const pinnedAt = typeof update.pinnedAt === 'string' ? update.pinnedAt : now();
    services.log.setPinned(message.message_id as string, pinnedAt);
    return { messageId: update.messageId, pinnedAt, pinnedBy: channel.caller.userId, isPinned: true };
  },

  unpin(services, channel, update) {
    const message = findToPin(services, channel, update.messageId);
    if (!message.pinned_at) throw new Refused('NOT_PINNED', 'This message is not pinned.');
    services.log.setPinned(message.message_id as string, null);
    return { messageId: update.messageId, isPinned: false };
  },
};

function find({ log }: ConversationServices, channel: Channel, id: unknown): Entry {
  const message = typeof id === 'string' ? log.message(id) : undefined;
  // Covers three cases at once: an id that isn't text, one that the log doesn't know, and one from
  // another conversation.
  if (message?.conversation_id !== channel.id) throw new Refused('NOT_FOUND', 'There is no such message here.');
  // A deleted message can still be found in the log, so it has to be ruled out here for edits and
  // for pins.
  if (message.deleted_at) throw new Refused('MESSAGE_DELETED', 'This message was deleted.');
  return message;
}

function findToPin(services: ConversationServices, channel: Channel, id: unknown): Entry {
  const { membership, store } = services;
  // A pin would tell the stranger that their request was seen.
  if (isRequest(store, channel.id, channel.caller.userId)) throw new Refused('FORBIDDEN', 'A request is answered first.');
  const conversation = membership.conversation(channel.id);
  // A pin shows above the other's chat, with the name of whoever pinned: blocked people shouldn't get there.
  if (membership.isBlocked(conversation, channel.caller.userId)) throw new Refused('FORBIDDEN', 'This person takes nothing from you.');
  const { type, can_pin_messages } = conversation;
  // In a chat for two either may pin. Elsewhere the conversation has to allow it to members, or
  // the person has to be an admin.
  const mayPin = type === 'direct' || can_pin_messages === 1;
  if (!mayPin && !membership.isAdmin(channel.id, channel.caller.userId))
    throw new Refused('UNAUTHORIZED', 'Only admins can pin messages here.');
  // The message is looked up last, so whoever may not pin gets the same refusal whether or not it
  // exists.
  return find(services, channel, id);
}
