/*
 * Measures the message database with a million messages in one chat and returns a row per figure,
 * with its limit and whether that was kept. The size of a message comes from a small database of
 * its own; the other figures come from the big one and from an empty one beside it. The order
 * matters: the copy is written while the chat is whole, and the clearing comes last because it
 * destroys what the earlier steps read.
 */
import { createReadStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { Worker } from 'node:worker_threads';
import type { CommonPowerSyncDatabase } from '@powersync/common';
import { fromOpenFile } from '@/backup/history/local-backup';
import { takeInCopy, writeCopy } from '@/data/database-copy';
import { emptyDatabase } from '@/data/empty-database';
import { hideChat, removeHidden } from '@/data/messages/cleared-chats';
import { MessageRepository } from '@/data/messages/message-repository';
import { openDatabase } from '../test/open-database';
import { CHAT, ME, MILLION, openMillion } from './a-million';
import { frequentWords } from './heavy-user';

const timed = async (run: () => unknown) => {
  const start = performance.now();
  await run();
  return performance.now() - start;
};
/** The better half of the runs: what the work takes while the machine isn't busy with something else. */
async function usual(run: () => unknown, times = 9) {
  const taken: number[] = [];
  for (let n = 0; n < times; n++) taken.push(await timed(run));
  // Sorted upwards, the entry at a quarter of the list: of 9 runs that is index 9 >> 2 = 2, the
  // third fastest.
  return taken.sort((a, b) => a - b)[times >> 2] ?? 0;
}

const row = (name: string, value: number, unit: string, limit: number) => ({
  name,
  value,
  unit,
  budget: `${limit.toLocaleString('en')} ${unit}`,
  ok: value <= limit,
});

/** What a message takes on the disk when it has come, and when its writer has heard that it arrived. */
async function sizeOfMessage() {
  const { db, powerSync, close } = await openDatabase();
  const messages = new MessageRepository(db, powerSync);
  await messages.setupSearch();
  // Counts whole pages of the database. setupSearch has run before the first call, so what it
  // creates isn't charged to the messages.
  const size = async () =>
    (await powerSync.get<{ size: number }>('SELECT page_count * page_size AS size FROM pragma_page_count, pragma_page_size')).size;
  const before = await size();
  const count = 20_000;
  const device = 'device00-0000-7000-8000-000000000000';
  const records = Array.from({ length: count }, (_, n) => {
    const at = new Date(1_700_000_000_000 + n * 60_000).toISOString();
    const id = `${String(n).padStart(8, '0')}-0000-7000-8000-000000000000`;
    const content = `Are you coming on Sunday, or do we meet at the ferry at ${n}?`;
    return {
      id,
      conversationId: CHAT,
      senderId: ME,
      senderDeviceId: device,
      content,
      status: 'sent' as const,
      createdAt: at,
      updatedAt: at,
    };
  });
  await messages.upsertMany(records);
  // Every second record (n = 1, 3, 5 …) is noted as delivered, 10,000 of the 20,000, so the figure
  // is an average over both kinds.
  await messages.noteDelivered(
    records.filter((_, n) => n % 2).map(({ id, createdAt }) => ({ messageId: id, conversationId: CHAT, deliveredAt: createdAt })),
  );
  const value = ((await size()) - before) / count;
  await close();
  return value;
}

/** Where the chat's name still stands on the disk. */
async function traces(powerSync: CommonPowerSyncDatabase) {
  const [{ file }] = (await powerSync.getAll('PRAGMA database_list')) as [{ file: string }];
  let found = 0;
  // Counts the pieces of the files that contain the name, not how often it occurs. The -wal file
  // is read too, since pages may stand there that haven't reached the main file.
  for (const path of [file, `${file}-wal`]) for await (const part of createReadStream(path)) if (part.includes(CHAT)) found++;
  return found;
}

/** One chat with a million messages, on a phone or a computer: the database without a browser's storage below it. */
export async function measure() {
  const rows = [row('what a message takes on the disk', await sizeOfMessage(), 'bytes', 1000)];
  const { db, powerSync, close } = await openMillion();
  const messages = new MessageRepository(db, powerSync);
  const [{ file }] = (await powerSync.getAll('PRAGMA database_list')) as [{ file: string }];
  const copy = `${file}-copy`;
  try {
    await messages.setupSearch();
    // Pins 20 messages spread over the chat: n = 7, 50,007 and so on up to 950,007. The ids carry
    // n in hexadecimal, so 50,007 becomes 0000c357, unlike the decimal ids in sizeOfMessage.
    for (let n = 7; n < MILLION; n += MILLION / 20)
      await messages.pinMessage(`${n.toString(16).padStart(8, '0')}-0000-7000-8000-000000000000`, ME);
    const found: number[] = [];
    // Three words, each typed as one letter, two letters and whole, give the 9 beginnings. The
    // slowest of them has to keep the limit.
    for (const word of frequentWords.slice(0, 3))
      for (const typed of [word.slice(0, 1), word.slice(0, 2), word]) found.push(await usual(() => messages.searchMessages(typed, CHAT)));
    rows.push(row('a search in a chat of a million messages, the slowest of 9 beginnings', Math.max(...found), 'ms', 100));
    rows.push(row('… its pinned messages', await usual(() => messages.getPinnedMessages(CHAT)), 'ms', 20));

    await writeCopy(powerSync, copy, ME);
    // Both devices take in the same file, so the two times differ by what is already there.
    const takeIn = (into: typeof powerSync) => timed(() => takeInCopy(into, copy, { userId: ME, clean: fromOpenFile }));
    const again = await takeIn(powerSync);
    rows.push(row('… a copy of them taken in where they all are', again / 1000, 's', 5));

    // The worker given here replaces the default one, whose path is ignored; it opens databases in
    // better-sqlite3's unsafe mode.
    const empty = await openDatabase({ openWorker: (_, options) => new Worker(join(import.meta.dirname, 'trusting-worker.mjs'), options) });
    await new MessageRepository(empty.db, empty.powerSync).setupSearch();
    rows.push(row('… the same copy taken in on an empty device', (await takeIn(empty.powerSync)) / 1000, 's', 60));
    const signedOut = await timed(() => emptyDatabase(empty.powerSync));
    rows.push(row('… that device emptied, as at a sign-out', signedOut / 1000, 's', 1));
    // Has to come after the emptying and before the close. With a limit of 0, a single piece with
    // the name fails the row.
    rows.push(row('… parts of its files that still tell of the chat', await traces(empty.powerSync), 'parts', 0));
    await empty.close();

    const hidden = await timed(async () => {
      await hideChat(powerSync, CHAT);
      // The check is part of the measured time, and its error ends the benchmark, so a fast
      // hideChat that leaves messages visible can't pass as a good figure.
      if ((await messages.getMessagesByConversation(CHAT)).length) throw new Error('Cleared messages are still shown.');
    });
    rows.push(row('… the chat cleared, until nobody finds anything of it any more', hidden / 1000, 's', 1));
    // Enabled just before the removal and disabled right after it, so that other steps don't
    // colour the delays.
    const loop = monitorEventLoopDelay({ resolution: 1 });
    loop.enable();
    const gone = await timed(() => removeHidden(powerSync, CHAT, (ids) => messages.hardDeleteMessages(ids)));
    loop.disable();
    rows.push(row('… until all of it is gone', gone / 1000, 's', 60));
    // The histogram counts in nanoseconds: 16,000,000 of them are the 16 ms allowed.
    rows.push(row('… meanwhile the interface waits at most (99 of 100 times)', loop.percentile(99) / 1e6, 'ms', 16));
  } finally {
    await close();
    // With force, a copy that was never written is no error here.
    await rm(copy, { force: true });
  }
  return rows;
}
