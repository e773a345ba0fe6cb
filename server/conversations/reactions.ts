/*
 * Adds and removes one person's emoji reactions to a message, as two handlers that the
 * conversation topic spreads among its events. Both pass the payload through the same check, write
 * to message_reactions and then leave the telling to channel.afterReply. Adding has two more gates
 * before it writes: a block, and the limit for one message.
 */
import { now } from '../accounts/sessions';
import { type Channel, Refused } from '../realtime/channel';
import { type Input, isEmoji, isId, isRecord, momentOr } from '../rest/input';
import type { Store } from '../store/store';
import { isRequest } from './reading';
import type { ConversationServices } from './services';

/** of one person to one message */
const MOST_REACTIONS = 20;

/** Whether the person has given the message as many others as anybody may. */
export const isFull = (store: Store, messageId: string, userId: string, emoji: string) =>
  (store.get<{ count: number }>(
    'SELECT count(*) AS count FROM message_reactions WHERE message_id = ? AND user_id = ? AND emoji <> ?',
    messageId,
    userId,
    emoji,
  )?.count ?? 0) >= MOST_REACTIONS;

/** Reactions reach those who have the conversation open at once, and everybody over the sync stream. */
export function reactions({ store, log, membership, connections }: ConversationServices, channel: Channel) {
  const { userId } = channel.caller;

  function read(payload: Input) {
    // A reaction would tell the stranger that their request was seen.
    if (isRequest(store, channel.id, userId)) throw new Refused('FORBIDDEN', 'A request is answered first.');
    // Anything but an object becomes an empty one, so a malformed payload ends in INVALID_PAYLOAD
    // below and not in a TypeError.
    const reaction = isRecord(payload.reaction) ? payload.reaction : {};
    const { id, messageId, emoji, createdAt } = reaction;
    if (!isId(id) || !isId(messageId) || !isEmoji(emoji)) throw new Refused('INVALID_PAYLOAD', 'The reaction is incomplete.');
    const message = log.message(messageId);
    // Only a message known to belong to another conversation is refused; an id that the log
    // doesn't find passes.
    if (message && message.conversation_id !== channel.id) throw new Refused('NOT_FOUND', 'There is no such message here.');
    return { id, messageId, emoji, createdAt: momentOr(createdAt, now()) };
  }

  // Goes to each member's channels on this topic, the caller's other devices among them; just the
  // channel that sent the reaction is left out.
  function tell(event: string, reaction: object) {
    const userName = store.get<{ alias: string }>('SELECT alias FROM users WHERE id = ?', userId)?.alias ?? '';
    for (const memberId of membership.memberIds(channel.id))
      for (const other of connections.channels(memberId, channel.topic))
        if (other !== channel) other.push(event, { reaction, userId, userName });
  }

  return {
    'reaction:add': (payload: Input) => {
      if (membership.isBlocked(membership.conversation(channel.id), userId))
        throw new Refused('FORBIDDEN', 'This person takes no reactions from you.');
      const reaction = read(payload);
      // With 20 other emojis on the message a new one is refused. Repeating one of those 20 counts
      // 19 others and passes, and the insert then adds no row.
      if (isFull(store, reaction.messageId, userId, reaction.emoji))
        throw new Refused('TOO_MANY', 'So many reactions to one message are enough.');
      // The check for duplicates is part of the insert, so a repeated id, or the same emoji from
      // the same person, changes nothing and raises no error.
      store.run(
        `INSERT INTO message_reactions (id, message_id, user_id, user_name, emoji, conversation_id, created_at)
         SELECT ?1, ?2, ?3, (SELECT alias FROM users WHERE id = ?3), ?4, ?5, ?6 WHERE NOT EXISTS (
           SELECT 1 FROM message_reactions WHERE id = ?1 OR (message_id = ?2 AND user_id = ?3 AND emoji = ?4))`,
        reaction.id,
        reaction.messageId,
        userId,
        reaction.emoji,
        channel.id,
        reaction.createdAt,
      );
      channel.afterReply(() => tell('reaction:added', reaction));
    },
    'reaction:remove': (payload: Input) => {
      const reaction = read(payload);
      // Deletes by person, message and emoji and not by the reaction's id, so a device that knows
      // another id can still remove it.
      store.run(
        'DELETE FROM message_reactions WHERE message_id = ? AND user_id = ? AND emoji = ?',
        reaction.messageId,
        userId,
        reaction.emoji,
      );
      channel.afterReply(() => tell('reaction:removed', reaction));
    },
  };
}
