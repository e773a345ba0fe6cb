/*
 * Holds the local database of a very full device to limits, partly beside the same rows in plain
 * SQLite tables. `measure` opens both, and the helpers time the work, look at query plans and feed
 * new messages to both sides. The steps share their data, so their order counts: pages, home list
 * and searches come first, then the received batches, then a deletion, and last a step that moves
 * the remaining messages into one conversation.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { CommonPowerSyncDatabase } from '@powersync/common';
import { wrapPowerSyncWithDrizzle } from '@powersync/drizzle-driver';
import type { Database as Sqlite } from 'better-sqlite3';
import { conversationListQuery } from '@/data/conversations/conversation-list';
import { ConversationRepository } from '@/data/conversations/conversation-repository';
import { MessageRepository } from '@/data/messages/message-repository';
import { findUnsent } from '@/data/messages/unsent-messages';
import { tables } from '@/data/schema/schema';
import { frequentWords, LARGEST, ME, messageId, openHeavyClient, openPlainTwin, received } from './heavy-user';

/**
 * `budget` is just the limit as text; `ok` holds the result of the comparison, so a new limit has
 * to reach both.
 */
type Figure = { name: string; value: number; unit: string; ratio?: number; budget: string; ok: boolean };

const timed = async (run: () => unknown) => {
  const start = performance.now();
  await run();
  return performance.now() - start;
};
/**
 * Sorts the given array in place. Of five values it takes index 2, the third smallest, and of none
 * it makes 0.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** The quarter mark of many runs: what the work takes while the machine isn't busy with something else. */
async function usual(run: () => unknown, times = 40) {
  const taken: number[] = [];
  for (let n = 0; n < times; n++) taken.push(await timed(run));
  // Index 10 of 40 runs, the eleventh fastest; with 8 runs it is index 2, the third fastest.
  return taken.sort((a, b) => a - b)[times >> 2] ?? 0;
}

/** What the largest tables are asked all day. None of it may read a whole one: they go by their own names, or by one letter. */
async function unindexedReads(powerSync: CommonPowerSyncDatabase) {
  const asked: { sql: string; params: unknown[] }[] = [];
  const logger = { logQuery: (sql: string, params: unknown[]) => void asked.push({ sql, params }) };
  // Wraps `powerSync` and not `observed`, so a query made through drizzle is noted once, by the
  // logger.
  const db = wrapPowerSyncWithDrizzle(powerSync as never, { schema: tables, logger });
  const observed = new Proxy(powerSync, {
    get(target, name) {
      const value = Reflect.get(target, name, target);
      if (typeof value !== 'function') return value;
      return (...args: [string, unknown[]]) => {
        if (name === 'getAll') logger.logQuery(...args);
        // `this` is the real database, so calls that a method makes on itself go past the proxy
        // and aren't noted.
        return value.apply(target, args);
      };
    },
  });
  const messages = new MessageRepository(db, observed);
  const conversations = new ConversationRepository(db, observed);
  const id = messageId(700);
  await messages.getMessagesByConversation(LARGEST);
  await messages.getMessagesAroundMessage(LARGEST, id);
  await findUnsent(observed, { userId: ME, deviceId: 'phone' }, LARGEST, 20);
  await messages.getMessagesPaginated(50, { createdAt: '2024-01-01T00:00:00.000Z', id });
  await messages.getMessagesByIds([id]);
  await messages.getThreadMessages(id);
  await messages.getReadReceiptsForMessage(id);
  await messages.getReactionsForMessage(id);
  await messages.getMediaByConversation(LARGEST, 50, undefined, ['image']);
  await messages.getConversationLinks(LARGEST);
  await conversations.getConversation(LARGEST);
  await conversations.getParticipant(LARGEST, ME);
  // Twelve calls stand above. Reads that went past both the logger and the proxy would leave no
  // plan to examine, and the empty list of scans would look like a success.
  if (asked.length < 12) throw new Error('Some reads were not seen.');
  const scans: string[] = [];
  for (const { sql, params } of asked) {
    // Asked of `powerSync` directly: through `observed` each plan query would join `asked` while
    // the loop walks it, and the loop would never end.
    const plan = await powerSync.getAll<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, params as never[]);
    // The pattern has to match the whole detail: `SCAN m` and `SCAN ps_data__messages` count,
    // `SCAN m USING INDEX …` doesn't.
    scans.push(...plan.map(({ detail }) => detail).filter((detail) => /^SCAN (ps_data\w*|[a-z])$/.test(detail)));
  }
  return scans;
}

/**
 * Prepares the statements once, so the returned function, the part that is timed, just runs them.
 * The ids of the page go to each of the four list queries as one JSON array, a single parameter
 * however many there are.
 */
function readPagePlainly(plain: Sqlite) {
  const page = plain.prepare('SELECT * FROM messages WHERE conversation_id = ? ORDER BY created_at DESC, id DESC LIMIT 50');
  const lists = ['message_read_receipts', 'message_reactions', 'message_media', 'message_links'].map((table) =>
    plain.prepare(`SELECT * FROM ${table} WHERE message_id IN (SELECT value FROM json_each(?))`),
  );
  return () => {
    const ids = JSON.stringify((page.all(LARGEST) as { id: string }[]).map(({ id }) => id));
    return lists.map((list) => list.all(ids));
  };
}

/** The same new messages, received by the client and written to the plain tables. */
async function receive({ messagesRepo, powerSync }: Awaited<ReturnType<typeof openHeavyClient>>, plain: Sqlite) {
  const runs: { client: number; ratio: number; held: number }[] = [];
  for (const first of [100_000, 105_000, 110_000, 115_000, 120_000]) {
    const records = received(first, 5000);
    const loop = monitorEventLoopDelay({ resolution: 1 });
    loop.enable();
    const client = await timed(() => messagesRepo.upsertMany(records));
    loop.disable();
    // The batches rise in number, so what lies at or above `first` is the batch just written. This
    // needs ids that sort as text in the order of their numbers.
    const rows = await powerSync.getAll<object>('SELECT * FROM messages WHERE id >= ?', [messageId(first)]);
    // There is no list of columns, so the keys of a row must come in the order of the plain
    // table's columns; the values are bound by name.
    const insert = plain.prepare(`INSERT INTO messages VALUES (${Object.keys(rows[0] ?? {}).map((name) => `@${name}`)})`);
    const write = plain.transaction(() => {
      for (const row of rows) insert.run(row);
    });
    // The plain write is timed here, as one transaction. The loop's delay comes in nanoseconds,
    // and 1e6 of them make a millisecond.
    runs.push({ client, ratio: client / (await timed(write)), held: loop.percentile(99) / 1e6 });
  }
  return {
    client: middle(runs.map((run) => run.client)),
    ratio: middle(runs.map((run) => run.ratio)),
    held: middle(runs.map((run) => run.held)),
  };
}

/** One person's device with 100,000 messages, 300 conversations and 200,000 receipts. */
export async function measure(): Promise<Figure[]> {
  const client = await openHeavyClient();
  const { powerSync, messagesRepo, conversationsRepo } = client;
  const plain = await openPlainTwin(powerSync);
  const ms = (name: string, value: number, limit: number): Figure => ({
    name,
    value,
    unit: 'ms',
    budget: `< ${limit} ms`,
    ok: value < limit,
  });
  const against = (name: string, value: number, ratio: number, limit: number): Figure => ({
    name,
    value,
    unit: 'ms',
    ratio,
    budget: `${limit} × plain tables`,
    ok: ratio <= limit,
  });
  try {
    const page = await usual(() => messagesRepo.getMessagesByConversation(LARGEST));
    const plainPage = await usual(readPagePlainly(plain));
    const scans = await unindexedReads(powerSync);
    for (const scan of scans) console.warn(scan);

    const list = conversationListQuery(powerSync, ME);
    const home = await usual(async () => {
      // Writes a new value on each run, so the row really changes before the list is read. The
      // time of the update is part of the figure.
      await powerSync.execute('UPDATE messages SET status = ? WHERE id = ?', [String(performance.now()), messageId(99_999)]);
      await list.execute();
    });

    const searches: number[] = [];
    // Each word is searched as it would be typed: `garden` as `g`, `ga` and `garden`. The figure
    // is the slowest of them, not an average.
    for (const word of frequentWords)
      for (const typed of [word.slice(0, 1), word.slice(0, 2), word])
        searches.push(
          await usual(
            () => Promise.all([messagesRepo.searchMessages(typed, undefined, 50), conversationsRepo.searchConversations(typed, ME, 50)]),
            8,
          ),
        );

    const writing = await receive(client, plain);
    // Comes after `receive`, which collects its rows with `id >= …`: numbers from 200,000 on would
    // fall among them.
    await messagesRepo.upsertMany(received(200_000, 1000, 'gone'));
    const deleting = await timed(() => messagesRepo.deleteMessagesByConversation('gone'));

    // The 100,000 messages from the start and five batches of 5,000 make the 125,000 of the last
    // figure. This overwrites the conversation in the stored JSON, so whatever needs the messages
    // spread over conversations has to be measured before.
    await powerSync.execute("UPDATE ps_data_local__messages SET data = json_set(data, '$.conversation_id', ?)", [LARGEST]);
    const found: number[] = [];
    for (const word of frequentWords)
      for (const typed of [word.slice(0, 1), word.slice(0, 2), word])
        found.push(await usual(() => messagesRepo.searchMessages(typed, LARGEST), 8));

    return [
      against('first page of a conversation, with its lists', page, page / plainPage, 10),
      { name: 'reads that go through a whole table', value: scans.length, unit: 'reads', budget: '0', ok: !scans.length },
      ms('home list of 300 conversations, after a change', home, 100),
      ms('search as typed, the slowest of 15 beginnings', Math.max(...searches), 50),
      against('5,000 received messages written', writing.client, writing.ratio, 5),
      ms('… meanwhile the interface waits at most (99 of 100 times)', writing.held, 16),
      ms('a conversation of 1,000 messages deleted', deleting, 200),
      ms('hits as typed in a conversation of 125,000 messages, the slowest of 15 beginnings', Math.max(...found), 50),
    ];
  } finally {
    plain.close();
    await client.close();
  }
}
