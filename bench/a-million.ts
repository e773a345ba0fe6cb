import { openDatabase } from '../test/open-database';
import { text } from './heavy-user';

export const MILLION = 1_000_000;
export const CHAT = 'chat0000-0000-7000-8000-000000000000';
export const ME = 'me000000-0000-7000-8000-000000000000';

const texts = Array.from({ length: 20_000 }, text);

/** What fills the table of messages with rows of one chat, as the message store writes them. Takes the texts. */
const FILL = `WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n LIMIT ${MILLION}),
  texts AS MATERIALIZED (SELECT key, value FROM json_each(?))
  INSERT INTO ps_data_local__messages(id, data)
  SELECT printf('%08x-0000-7000-8000-000000000000', i), json_object('type', 'text', 'content', value,
    'created_at', strftime('%Y-%m-%dT%H:%M:%fZ', 1600000000 + i * 60, 'unixepoch'), 'updated_at', strftime('%Y-%m-%dT%H:%M:%fZ', 1600000000 + i * 60, 'unixepoch'),
    'status', 'delivered', 'conversation_id', '${CHAT}', 'sender_id', iif(i % 2, '${ME}', 'friend00-0000-7000-8000-000000000000'),
    'sender_device_id', 'device00-0000-7000-8000-000000000000')
  FROM n JOIN texts ON key = i * 7919 % 20000`;

type Made = { name: string; sql: string };

/** A device with a million messages in one chat. The rows are written past everything that would look at each of them. */
export async function openMillion() {
  const device = await openDatabase();
  const { powerSync } = device;
  const indexes = await powerSync.getAll<Made>(
    "SELECT name, sql FROM sqlite_master WHERE tbl_name = 'ps_data_local__messages' AND type = 'index' AND sql IS NOT NULL",
  );
  for (const { name } of indexes) await powerSync.execute(`DROP INDEX "${name}"`);
  await powerSync.execute(FILL, [JSON.stringify(texts)]);
  for (const { sql } of indexes) await powerSync.execute(sql);
  return device;
}
