/*
 * Backs up and restores about 500 MB of messages within this process and measures the memory, the
 * time and how long a newly written message has to wait. `measure` fills the table, then starts a
 * loop that keeps writing small messages while two backups run, of which only the second is timed.
 * The loop ends before the restore, which reads from the path that the second backup gave.
 * `growth` wraps the measured calls.
 */
import { backupService } from '@/backup/history/backup-service';
import { MessageRepository } from '@/data/messages/message-repository';
import { getPowerSyncInstance, PowerSyncManager } from '@/data/power-sync-manager';
import { features } from '@/platform/basics/features';

const MB = 1 << 20;
/**
 * Divided by 8300 bytes for a row, this makes 63,168 rows. Their content is 4000 random bytes
 * written as 8000 hex digits.
 */
const SIZE = 500 * MB;
const PASSPHRASE = 'cherry jam on toast';

/** How far the memory grows while something runs. */
async function growth(run: () => Promise<unknown>): Promise<number> {
  // The function exists only when the process was started with the collector exposed; otherwise
  // this step is skipped.
  globalThis.gc?.();
  const before = process.memoryUsage.rss();
  // Starting from `before` keeps the growth from going below 0, even when memory shrinks.
  let most = before;
  const watch = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 20);
  await run();
  clearInterval(watch);
  return (most - before) / MB;
}

export async function measure() {
  Object.assign(features, { cloudBackup: true });
  const { db, powerSync } = getPowerSyncInstance();
  const messages = new MessageRepository(db, powerSync);
  const say = (id: string) => messages.upsertMany([{ id, conversationId: 'now', senderId: 'me', content: id }]);
  await say('first');
  // Words as hard to compress as any; 8 KB each keeps the making short.
  await powerSync.execute(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
     INSERT INTO ps_data_local__messages (id, data)
     SELECT 'm' || i, json_object('conversation_id', 'c' || i % 200, 'created_at', i, 'content', hex(randomblob(4000))) FROM n`,
    [Math.ceil(SIZE / 8300)],
  );
  // Comes after the big insert and before the first backup, so this work falls into none of the
  // figures.
  await PowerSyncManager.getInstance().checkpointWAL();

  let longest = 0;
  let isRunning = true;
  const chatting = (async () => {
    // Writes one message at a time and pauses 50 ms in between. The pause isn't part of `longest`,
    // but the waits during the first, untimed backup are.
    for (let n = 0; isRunning; n++) {
      const start = performance.now();
      await say(`while-${n}`);
      longest = Math.max(longest, performance.now() - start);
      await new Promise((done) => setTimeout(done, 50));
    }
  })();
  // The first one of a process brings along code and buffers, whatever the size of the data.
  await backupService.backup('me', { passphrase: PASSPHRASE });
  let path = '';
  const start = performance.now();
  const memory = await growth(async () => {
    ({ path } = await backupService.backup('me', { passphrase: PASSPHRASE }));
  });
  const seconds = (performance.now() - start) / 1000;
  // The loop looks at this flag before each round, so it has to be cleared before the loop is
  // awaited, or the wait would never end.
  isRunning = false;
  await chatting;
  const back = await growth(() => backupService.restore(path, 'me', { passphrase: PASSPHRASE }));
  return [
    { name: 'a second backup of 500 MB: memory beyond what was there', value: memory, unit: 'MB', budget: '64 MB', ok: memory <= 64 },
    { name: '… its restore', value: back, unit: 'MB', budget: '64 MB', ok: back <= 64 },
    { name: '… the longest that a message waits meanwhile', value: longest, unit: 'ms', budget: '500 ms', ok: longest <= 500 },
    { name: '… the time it takes', value: seconds, unit: 's', budget: '60 s', ok: seconds <= 60 },
  ];
}
