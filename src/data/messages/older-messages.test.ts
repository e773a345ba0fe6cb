import { afterAll, beforeAll, expect, it } from 'vitest';
import { openDatabase } from '../../../test/open-database';
import { olderMessages } from './older-messages';

let database: Awaited<ReturnType<typeof openDatabase>>;
const me = { userId: 'me', deviceId: 'here' };

beforeAll(async () => {
  database = await openDatabase();
  const put = (table: string, columns: string, ...rows: unknown[][]) =>
    database.powerSync.executeBatch(`INSERT INTO ${table} (${columns}) VALUES (${columns.replace(/\w+/g, '?')})`, rows);
  await put('devices', 'id, user_id, device_id, created_at', ['d1', 'me', 'here', '2026-03'], ['d2', 'lone', 'here', '2026-03']);
  await put('devices', 'id, user_id, device_id, created_at', ['d3', 'me', 'there', '2026-01']);
  await put(
    'conversations',
    'id, type, last_message_id',
    ['silent', 'direct', null],
    ['emptied', 'direct', ''],
    ['written', 'direct', 'm1'],
    ['cleared', 'direct', 'm2'],
    ['early', 'group', 'm3'],
    ['late', 'group', 'm4'],
  );
  const joined = { early: '2026-02', late: '2026-04' };
  for (const userId of ['me', 'lone'])
    await put(
      'conversation_participants',
      'id, conversation_id, user_id, joined_at',
      ...['silent', 'emptied', 'written', 'cleared', 'early', 'late'].map((id) => [
        `${userId}-${id}`,
        id,
        userId,
        joined[id as 'early'] ?? null,
      ]),
    );
  // An empty list of what was cleared is a case of its own.
  expect(await olderMessages(database.powerSync, me, 'silent').execute()).toEqual([]);
  await put('deleted_messages', 'id', ['m2']);
});
afterAll(() => database.close());

it.each([
  ['where nobody ever wrote', 'silent', me, undefined, []],
  ['where the last message is named by an empty text', 'emptied', me, undefined, []],
  ['where somebody wrote, with another device', 'written', me, undefined, [{ has_other_device: 1 }]],
  ['where somebody wrote, without one', 'written', { ...me, userId: 'lone' }, undefined, [{ has_other_device: 0 }]],
  ['what was cleared here', 'cleared', me, undefined, []],
  ['in a group of before', 'early', me, undefined, [{ has_other_device: 1 }]],
  ['in a group of later', 'late', me, undefined, []],
  ['in a group of before the last sign-in', 'late', me, '2026-05', [{ has_other_device: 1 }]],
])('looks for older messages %s', async (_, id, who, since, rows) => {
  expect(await olderMessages(database.powerSync, { ...who, since }, id).execute()).toEqual(rows);
});
