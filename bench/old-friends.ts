/*
 * Fills a browser's database with a long chat between two people, by writing rows straight into
 * its tables. The messages come from fill, which can be called slice by slice; befriend adds the
 * two participants and the conversation. The id 'years' ties them together.
 */
import type { Batches } from './inside-page';

/** The years that two people have written to each other, as the message store writes them. */
export async function fill(database: Batches, { me, first, count }: { me: string; first: number; count: number }) {
  const rows = Array.from({ length: count }, (_, i) => {
    // Counted over the whole chat, not the slice, so slices that follow each other continue ids
    // and times. A repeated slice replaces its own rows.
    const n = first + i;
    const at = new Date(Date.UTC(2020, 0, 1) + n * 60_000).toISOString();
    // Varies length and beginning: n = 45 is divisible by 9, so the sentence stands four times,
    // and 45 % 40 = 5 characters are cut off the front.
    const words = 'See you on Sunday, by the ferry, if it does not rain all day again. '.repeat(n % 9 ? 1 : 4).slice(n % 40);
    return [
      `m${String(n).padStart(6, '0')}`,
      JSON.stringify({
        conversation_id: 'years',
        type: 'text',
        status: 'sent',
        content: `Text ${n}: ${words}`,
        sender_id: n % 3 ? 'friend' : me,
        created_at: at,
        updated_at: at,
      }),
    ];
  });
  await database.executeBatch('INSERT OR REPLACE INTO ps_data_local__messages(id, data) VALUES (?, ?)', rows);
}

/**
 * The caller names the newest message in last, in the form that fill gives its ids: m and six
 * digits.
 */
export async function befriend(database: Batches, { me, last }: { me: string; last: string }) {
  const put = (table: string, rows: [string, object][]) =>
    database.executeBatch(
      `INSERT OR REPLACE INTO ${table}(id, data) VALUES (?, ?)`,
      rows.map(([id, row]) => [id, JSON.stringify(row)]),
    );
  const now = new Date().toISOString();
  await put('ps_data__conversation_participants', [
    ['p-me', { conversation_id: 'years', user_id: me, user_alias: 'Me', status: 'active', last_read_at: now }],
    ['p-friend', { conversation_id: 'years', user_id: 'friend', user_alias: 'Old Friend', status: 'active' }],
  ]);
  await put('ps_data__conversations', [['years', { type: 'direct', last_message_id: last, created_at: now, updated_at: now }]]);
}
