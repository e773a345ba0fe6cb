/*
 * Writes a given number of group chats into the page's database, past the app's own repositories.
 * The function is sent to the page as source, so everything it uses is inside it. Conversations go
 * in last, when the messages they name and their participants are there.
 */
import type { Batches } from './inside-page';

/** Rows as the sync stream and the message store write them: a thousand conversations of three, each with its newest message. */
export async function fillChats(database: Batches, { me, count }: { me: string; count: number }) {
  const numbers = Array.from({ length: count }, (_, n) => n);
  // Each chat is a minute older than the one before, so Chat 0 is the newest.
  const at = (n: number) => new Date(Date.UTC(2026, 0, 1) - n * 60_000).toISOString();
  const put = (table: string, rows: [string, object][]) =>
    database.executeBatch(
      `INSERT OR REPLACE INTO ${table}(id, data) VALUES (?, ?)`,
      rows.map(([id, row]) => [id, JSON.stringify(row)]),
    );
  await put(
    'ps_data_local__messages',
    numbers.map((n) => [
      `m${n}`,
      { conversation_id: `c${n}`, type: 'text', content: `Text ${n}`, sender_id: `a${n}`, created_at: at(n), updated_at: at(n) },
    ]),
  );
  await put(
    'ps_data__conversation_participants',
    numbers.flatMap((n) =>
      [me, `a${n}`, `b${n}`].map((user, place): [string, object] => [
        `p${n}-${place}`,
        { conversation_id: `c${n}`, user_id: user, user_alias: `Friend ${n}`, status: 'active' },
      ]),
    ),
  );
  await put(
    'ps_data__conversations',
    numbers.map((n) => [`c${n}`, { type: 'group', name: `Chat ${n}`, last_message_id: `m${n}`, created_at: at(n), updated_at: at(n) }]),
  );
}
