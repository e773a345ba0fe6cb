import type { LockContext, Transaction } from '@powersync/common';
import { device } from '@/platform/app/device';
import { nextTask } from '@/platform/basics/clock';
import { groupBy } from '@/platform/basics/group-by';
import { type Circle, findCircle, rememberGroup } from './conversations/friend';
import { tablesOf } from './copy-check';
import { findDoubted } from './doubted-friends';
import { type HistoryRecord, NewHistory } from './messages/history';
import { messageRows } from './messages/message-rows';
import { emptyTakenBack } from './messages/taken-back';
import { rowCodec } from './row-codec';
import { messageLinks, messageMedia } from './schema/messages';
import { rowsOf } from './search/search-index';

/** Reads a message out of an open file, which anybody can have written. Gives nothing for what doesn't come in. */
export type ReadOpen = (record: unknown) => HistoryRecord | undefined;

type Part = { taken: NewHistory; end: number /** how many are read after the next ones */; next: number };
type StoredRow = { id: string; data: string };
const media = rowCodec(messageMedia);
const links = rowCodec(messageLinks);

/** What is no row of its table is passed by. */
const readable = <Row>({ parse }: { parse(row: StoredRow): Row }, rows: StoredRow[]): Row[] =>
  rows.flatMap((row) => {
    try {
      return [parse(row)];
    } catch {
      return [];
    }
  });

/** messages that are read at once out of an open file: as many as hold about so much text, which may be pictures of links */
const [FEWEST, MOST, TEXT] = [250, 2500, 1_000_000];
/** messages that are looked at before taps and frames get their turn */
const AT_ONCE = 100;

/**
 * Takes over the messages of an open file that aren't here yet, as those of another device are. Nobody can say who has written it: it
 * changes nothing that is here, and isn't asked whom the person has verified.
 */
export async function* addHistory(tx: LockContext, userId: string, clean: ReadOpen): AsyncGenerator<number> {
  // Looked up before the first message is added: whoever has written in a chat for two counts as the friend there.
  const circles = new Map<string, Circle | undefined>();
  const mayHaveWritten = ({ conversationId, senderId }: HistoryRecord) => {
    const circle = circles.get(conversationId);
    return !circle || circle.isGroup || senderId === userId || circle.friendIds.includes(senderId);
  };
  const there = await tablesOf(tx);
  const [messages, deleted] = [rowsOf('messages'), rowsOf('deleted_messages')];
  const tables = [rowsOf('message_media'), rowsOf('message_links')] as const;
  const attached = tables.filter((table) => there.has(table));
  // They are found by their messages here: the file's own indexes may say anything.
  await tx.execute('CREATE TEMP TABLE attached_in_copy (message_id TEXT, source TEXT, place INTEGER)');
  let next: Promise<Part> | undefined;
  try {
    for (const table of attached)
      await tx.execute(
        `INSERT INTO attached_in_copy SELECT json_extract(data, '$.message_id'), ?, rowid FROM copy.${table} WHERE json_valid(data)`,
        [table],
      );
    await tx.execute('CREATE INDEX temp.attached_in_copy_idx ON attached_in_copy (message_id)');
    // A file may number its rows as it likes.
    const last = async (rows: string) => (await tx.get<{ last: number | null }>(`SELECT max(rowid) AS last FROM ${rows}`)).last;
    const end = (await last(`copy.${messages} WHERE rowid <= ${Number.MAX_SAFE_INTEGER}`)) ?? 0;
    /** What comes in of the messages after a row. `before` are being stored meanwhile. */
    const readAfter = async (from: number, count: number, before?: NewHistory): Promise<Part> => {
      const numbers = `(SELECT rowid FROM copy.${messages} WHERE rowid > ${from} AND rowid <= ${end} ORDER BY rowid LIMIT ${count})`;
      const part = `copy.${messages} AS old WHERE old.rowid > ${from} AND old.rowid <= (SELECT max(rowid) FROM ${numbers})`;
      const attachedTo = (table: string) =>
        attached.includes(table)
          ? tx.getAll<StoredRow>(
              `SELECT id, data FROM copy.${table} WHERE rowid IN
               (SELECT place FROM attached_in_copy WHERE source = ? AND message_id IN (SELECT old.id FROM ${part}))`,
              [table],
            )
          : [];
      // Asked for together: afterwards the database is busy with the messages before these.
      const [rows, items, itsLinks, reached] = await Promise.all([
        tx.getAll<StoredRow>(
          `SELECT old.id, old.data FROM ${part} AND json_valid(old.data) AND old.id NOT IN (SELECT id FROM main.${messages})`,
        ),
        attachedTo(tables[0]),
        attachedTo(tables[1]),
        last(numbers),
      ]);
      const size = [rows, items, itsLinks].flat().reduce((sum, { data }) => sum + data.length, 1);
      const itemsOf = groupBy(readable(media, items), ({ messageId }) => messageId);
      const linksOf = groupBy(readable(links, itsLinks), ({ messageId }) => messageId);
      const taken = new NewHistory();
      for (let at = 0; at < rows.length; at += AT_ONCE) {
        await nextTask();
        const records = readable({ parse: messageRows.parseGiven }, rows.slice(at, at + AT_ONCE)).flatMap(
          (row) => clean(Object.assign(row, { media: itemsOf(row.id), links: linksOf(row.id) })) ?? [],
        );
        for (const { conversationId } of records)
          if (!circles.has(conversationId)) circles.set(conversationId, await findCircle(tx, conversationId, { userId, deviceId: '' }));
        // A file may give two messages the same id.
        for (const record of records)
          if (mayHaveWritten(record) && !taken.ids.has(record.id) && !before?.ids.has(record.id)) taken.add(record);
      }
      return { taken, end: reached ?? end, next: Math.round(Math.min(MOST, Math.max(FEWEST, (count * TEXT) / size))) };
    };
    next = readAfter(0, FEWEST);
    for (let from = 0; from < end; ) {
      const part = await next;
      const { taken } = part;
      from = part.end;
      // The database stores these while the next ones are looked at here.
      next = readAfter(from, part.next, taken);
      next.catch(() => {});
      if (taken.ids.size) {
        // Whoever opens the file wants what is in it, also what they had removed here.
        await tx.execute(`DELETE FROM main.${deleted} WHERE id IN (SELECT value FROM json_each(?))`, [JSON.stringify([...taken.ids])]);
        await taken.store(tx as Transaction);
      }
      yield from / (end + 1);
    }
    await emptyTakenBack(tx);
  } finally {
    await next?.catch(() => {});
    await tx.execute('DROP TABLE temp.attached_in_copy');
  }
  yield 1;
}

/**
 * Finds what was to be sent when the copy was made and is in nobody's queue any more: that of a device which may be lost, or of this one,
 * where the person has removed it since.
 */
const STRANDED = `(instr(old.data, '"status":"sending"') OR instr(old.data, '"status":"failed"'))
  AND json_extract(old.data, '$.status') IN ('sending', 'failed') AND json_extract(old.data, '$.sender_id') = ?
  AND (json_extract(old.data, '$.sender_device_id') IS NOT ? OR NOT EXISTS (SELECT 1 FROM main.${rowsOf('messages')} WHERE id = old.id))`;

/** Whether they have left isn't known here, unless somebody has read them. The person may try again: the server takes each once. */
const offerToSend = (tx: LockContext, stranded: string[], deviceId: string) =>
  tx.execute(
    `UPDATE main.${rowsOf('messages')} SET data = json_set(data, '$.sender_device_id', ?,
       '$.status', iif(id IN (SELECT message_id FROM message_read_receipts), 'sent', 'failed'))
     WHERE id IN (SELECT value FROM json_each(?)) AND json_extract(data, '$.status') IN ('sending', 'failed')`,
    [deviceId, JSON.stringify(stranded)],
  );

/** rows that go over at once */
const PART = 5000;

/**
 * Takes over the history of a file that was encrypted, which only the person can have written: its messages take the place of those here,
 * unless these are newer.
 */
export async function* replaceHistory(tx: LockContext, userId: string, isOlder = false): AsyncGenerator<number> {
  const there = await tablesOf(tx);
  const [messages, media, links, deleted, trust, friends, readers] = [
    'messages',
    'message_media',
    'message_links',
    'deleted_messages',
    'signal_trust_state',
    'chats_for_two',
    'signal_group_readers',
  ].map(rowsOf) as [string, string, string, string, string, string, string];
  const value = (row: string, column: string) => `json_extract(${row}.data, '$.${column}')`;

  // What was deleted for everybody, corrected or sent since then stays so.
  const changed = await tx.getAll<{ id: string }>(
    `SELECT now.id FROM copy.${messages} AS old JOIN main.${messages} AS now ON now.id = old.id WHERE json_valid(old.data)
     AND (${value('now', 'is_deleted_for_all')} = 1 OR ${value('now', 'updated_at')} > ${value('old', 'updated_at')}
       OR ${value('now', 'status_updated_at')} > ifnull(${value('old', 'status_updated_at')}, ''))`,
  );
  const doubted = await findDoubted(tx, userId, there.has(trust));
  const removed = isOlder
    ? await tx.getAll<{ id: string }>(`SELECT id FROM main.${deleted} WHERE id IN (SELECT id FROM copy.${messages})`)
    : [];
  const kept = [JSON.stringify([...[...changed, ...removed].map(({ id }) => id), ...doubted.messageIds])];
  const isReplaced = (id: string) => `${id} NOT IN (SELECT value FROM json_each(?))`;
  const deviceId = await device.uniqueId();
  const stranded: string[] = [];
  // Each device gives the links of a text ids of its own.
  if (there.has(links))
    await tx.execute(
      `DELETE FROM main.${links} AS now WHERE ${value('now', 'message_id')} IN
       (SELECT id FROM copy.${messages}) AND ${isReplaced(value('now', 'message_id'))}`,
      kept,
    );

  const replaced = [messages, media, links].filter((table) => there.has(table));
  const ends = await Promise.all(
    replaced.map(async (table) => (await tx.get<{ last: number | null }>(`SELECT max(rowid) AS last FROM copy.${table}`)).last ?? 0),
  );
  const all = ends.reduce((sum, end) => sum + end, 1);
  let before = 0;
  for (const [at, table] of replaced.entries()) {
    const end = ends[at] ?? 0;
    for (let from = 0; from < end; from += PART) {
      const part = `copy.${table} AS old WHERE old.rowid > ${from} AND old.rowid <= ${from + PART} AND json_valid(old.data)
        AND ${isReplaced(table === messages ? 'old.id' : value('old', 'message_id'))}`;
      if (table === messages) {
        const found = await tx.getAll<{ id: string }>(`SELECT old.id FROM ${part} AND ${STRANDED}`, [...kept, userId, deviceId]);
        stranded.push(...found.map(({ id }) => id));
      }
      await tx.execute(`DELETE FROM main.${table} WHERE id IN (SELECT old.id FROM ${part})`, kept);
      await tx.execute(`INSERT INTO main.${table} (id, data) SELECT old.id, old.data FROM ${part}`, kept);
      yield (before + Math.min(from + PART, end)) / all;
    }
    before += end;
  }
  if (stranded.length) await offerToSend(tx, stranded, deviceId);
  if (there.has(deleted))
    await tx.execute(`INSERT INTO main.${deleted} (id, data) SELECT old.id, old.data FROM copy.${deleted} AS old
      WHERE json_valid(old.data) AND NOT EXISTS (SELECT 1 FROM main.${deleted} AS now WHERE now.id = old.id)`);
  await tx.execute(`DELETE FROM main.${deleted} WHERE id IN (SELECT id FROM main.${messages})`);
  await emptyTakenBack(
    tx,
    changed.map(({ id }) => id),
  );

  // Whom the person has verified, but for devices that they have met again meanwhile.
  if (there.has(trust))
    await tx.execute(
      `INSERT INTO main.${trust} (id, data) SELECT old.id, old.data FROM copy.${trust} AS old
      WHERE json_valid(old.data) AND ${value('old', 'user_id')} NOT IN (SELECT value FROM json_each(?)) AND NOT EXISTS (SELECT 1 FROM main.${trust} AS now WHERE now.id = old.id
        OR (${value('now', 'user_id')} = ${value('old', 'user_id')} AND ${value('now', 'device_id')} = ${value('old', 'device_id')}))`,
      [JSON.stringify(doubted.ids)],
    );

  // With whom they talk in which chat, or else the server would say it anew. Of groups only that they are some: nobody has this device's key.
  if (there.has(friends))
    await tx.execute(`INSERT INTO main.${friends} (id, data) SELECT old.id, old.data FROM copy.${friends} AS old
      WHERE json_valid(old.data) AND NOT EXISTS (SELECT 1 FROM main.${friends} AS now WHERE now.id = old.id)
        AND NOT EXISTS (SELECT 1 FROM main.${readers} AS now WHERE ${value('now', 'conversation_id')} = old.id)`);
  if (there.has(readers)) {
    const groups = await tx.getAll<{ id: string }>(
      `SELECT DISTINCT ${value('old', 'conversation_id')} AS id FROM copy.${readers} AS old WHERE json_valid(old.data)`,
    );
    for (const { id } of groups) await rememberGroup(tx, id, userId);
  }
  yield 1;
}
