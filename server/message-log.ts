import type { Store } from './store';

export type StoredMessage = {
  number: number;
  id: string;
  conversation_id: string;
  sender_id: string;
  sender_device_id: string;
  content: string;
  is_encrypted: number;
  created_at: string;
  received_at: string;
  delivered_at: string | null;
  deleted_at: string | null;
};

/** Older messages of a conversation, newest first, as far as the person was there. `before` is the last page's cursor. */
export function messagePage(store: Store, conversationId: string, userId: string, limit: number, before: number) {
  const found = store.all<StoredMessage>(
    `SELECT * FROM messages AS message WHERE conversation_id = ? AND number < ? AND deleted_at IS NULL AND EXISTS (
       SELECT 1 FROM memberships WHERE conversation_id = message.conversation_id AND user_id = ?
       AND number > after_message AND number <= coalesce(up_to_message, number))
     ORDER BY number DESC LIMIT ?`,
    conversationId,
    before || Number.MAX_SAFE_INTEGER,
    userId,
    limit + 1,
  );
  const page = found.slice(0, limit);
  return {
    messages: page.map((message) => JSON.parse(message.content)),
    has_more: found.length > limit,
    cursor: page.length ? String(page.at(-1)?.number) : null,
  };
}
