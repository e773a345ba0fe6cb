import { expect, it, vi } from 'vitest';
import { openDatabase } from '../../test/open-database';
import { MessageRepository } from './messages/message-repository';
import { watchTables } from './watched-query';

it('reports changes of the tables that a statement reads, many of them at once, until it is stopped', async () => {
  const { db, powerSync, close } = await openDatabase();
  const messages = new MessageRepository(db, powerSync);
  const add = (id: string) => messages.upsertMessage({ id, conversationId: 'c', senderId: 'ada' });
  const changed = vi.fn(async () => {});
  const { sql, params } = db.query.conversations.findMany({ with: { lastMessage: true } }).toSQL();
  const throttleMs = 50;
  const started = performance.now();
  const stop = watchTables(powerSync, { sql, params, throttleMs }, changed);
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(1));
  for (let n = 0; n < 40; n++) void add(String(n));
  await add('last');
  await vi.waitFor(() => expect(changed.mock.calls.length).toBeGreaterThan(1));
  await new Promise((done) => setTimeout(done, 100));
  const reports = changed.mock.calls.length;
  expect(reports).toBeLessThanOrEqual(1 + (performance.now() - started) / throttleMs);

  await powerSync.execute("INSERT INTO devices(id) VALUES ('unwatched')");
  stop();
  await add('late');
  await new Promise((done) => setTimeout(done, 100));
  expect(changed).toHaveBeenCalledTimes(reports);
  await close();
});
