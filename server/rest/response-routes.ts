import { now } from '../accounts/sessions';
import type { ConversationLog } from '../conversations/log';
import type { Membership } from '../conversations/membership';
import { isFull } from '../conversations/reactions';
import { isRequest, type Reading } from '../conversations/reading';
import type { Row, Store } from '../store/store';
import { type Route, route } from './http';
import { type Input, isEmoji, requiredId, requiredText } from './input';
import { badRequest, forbidden, notFound, Refusal } from './refusal';

type Response = Row & { user_id: string };

/** Reactions and read receipts: people write their own, and see those of their conversations. */
export function responseRoutes(store: Store, membership: Membership, log: ConversationLog, reading: Reading): Route[] {
  function own(body: Input, userId: string) {
    if (body.user_id !== userId) throw forbidden('This belongs to somebody else.');
    const conversationId = requiredText(body, 'conversation_id');
    const messageId = requiredId(body, 'message_id');
    if (!membership.isIn(conversationId, userId)) throw forbidden('You are not in this conversation.');
    // Messages older than this server's memory can be answered too.
    const message = log.message(messageId);
    if (message && message.conversation_id !== conversationId) throw notFound('Message');
    const { alias } = store.get<{ alias: string }>('SELECT alias FROM users WHERE id = ?', userId) ?? { alias: '' };
    return {
      id: requiredId(body, 'id'),
      message_id: messageId,
      user_id: userId,
      user_name: alias,
      conversation_id: conversationId,
    };
  }

  const isStored = (table: string, id: unknown) => Boolean(store.get(`SELECT 1 FROM ${table} WHERE id = ?`, String(id)));

  const remove =
    (table: 'message_reactions' | 'message_read_receipts') =>
    ({ params, caller }: { params: Record<string, string>; caller: { userId: string } }) => {
      const response = store.get<Response>(`SELECT * FROM ${table} WHERE id = ?`, params.id as string);
      if (!response) throw notFound('This');
      if (response.user_id !== caller.userId) throw forbidden('This belongs to somebody else.');
      store.run(`DELETE FROM ${table} WHERE id = ?`, params.id as string);
      return { success: true };
    };

  return [
    route('POST', '/api/message-reactions', ({ body, caller }) => {
      if (isStored('message_reactions', body.id)) throw new Refusal(409, 'This reaction is known already.');
      const { emoji } = body;
      if (!isEmoji(emoji)) throw badRequest('This is no emoji.');
      const reaction = { ...own(body, caller.userId), emoji };
      if (membership.isBlocked(membership.conversation(reaction.conversation_id), caller.userId))
        throw forbidden('This person takes no reactions from you.');
      // A reaction would tell the stranger that their request was seen.
      if (isRequest(store, reaction.conversation_id, caller.userId)) throw forbidden('A request is answered first.');
      if (isFull(store, reaction.message_id, caller.userId, emoji)) throw forbidden('So many reactions to one message are enough.');
      store.insert('message_reactions', { ...reaction, created_at: now() });
      return reaction;
    }),
    route('DELETE', '/api/message-reactions/:id', remove('message_reactions')),
    route('POST', '/api/message-read-receipts', ({ body, caller }) => {
      const message = requiredText(body, 'message_id');
      const reader = requiredText(body, 'user_id');
      if (store.get('SELECT 1 FROM message_read_receipts WHERE message_id = ? AND user_id = ?', message, reader))
        throw new Refusal(409, 'This receipt is known already.');
      const receipt = { ...own(body, caller.userId), read_at: now() };
      if (isRequest(store, receipt.conversation_id, caller.userId)) return receipt;
      store.insert('message_read_receipts', receipt);
      const entry = log.message(message);
      if (entry) reading.tellAuthor(entry, { userId: receipt.user_id, userName: receipt.user_name, readAt: receipt.read_at });
      return receipt;
    }),
    route('DELETE', '/api/message-read-receipts/:id', remove('message_read_receipts')),
  ];
}
