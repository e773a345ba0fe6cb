/*
 * Tests when SyncConnection connects, waits, gives up and recovers. The connector is a fake that
 * writes its calls into a list, while the database underneath comes from the real manager. The
 * first tests run on fake timers, where pass moves the time on and state reads status and error as
 * a pair. The last group puts broken files in the database's place and goes back to real timers.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { getPowerSyncInstance, PowerSyncManager } from '@/data/power-sync-manager';
import { messages } from '@/data/schema/messages';
import { appState } from '@/platform/app/app-state.node';
import { events } from '@/platform/basics/events';
import { network } from '@/platform/network/network.node';
import { SyncConnection } from './sync-connection';
import type { LocalPowerSyncConnector } from './sync-connector';

const manager = PowerSyncManager.getInstance();
const ada = { token: 'first', userId: 'ada' };
const calls: string[] = [];
let failures = 0;

const connector = {
  async connectToLocal() {
    calls.push('connect');
    // The count drops with each call: set to 7, calls one to seven throw and the eighth connects.
    if (failures-- > 0) throw new Error('no room on the disk');
    return true as const;
  },
  disconnect: async () => void calls.push('disconnect'),
  disconnectAndClear: async () => void calls.push('clear'),
} as unknown as LocalPowerSyncConnector;

let connection: SyncConnection;
let stop: () => void;
/**
 * The async form lets promises settle between timers, so even pass(0) carries a waiting connect
 * through.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const state = () => {
  const { connectionStatus, error } = connection.getState();
  return [connectionStatus, error];
};

function begin() {
  connection = new SyncConnection(() => connector);
  stop = connection.start();
}

beforeEach(async () => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Done before the fake timers take over, so that opening the database doesn't hang on a time
  // that nobody moves on.
  await getPowerSyncInstance().powerSync.init();
  vi.useFakeTimers();
  calls.length = 0;
  failures = 0;
  begin();
});
afterEach(() => {
  // Comes first, so that putting the app state and the network back doesn't set this connection
  // going again.
  stop();
  appState.becomes('active');
  network.goes('online');
  vi.useRealTimers();
});

it('connects only while somebody is signed in, the app is in front and the device is online', async () => {
  await pass(1000);
  expect(calls).toEqual([]);
  connection.setAccount(ada);
  await pass(0);
  expect(state()).toEqual(['connected', null]);

  appState.becomes('background');
  // 14 seconds in the background are short enough to keep the connection. The minute in front
  // afterwards shows that no late disconnect was left waiting.
  await pass(14_000);
  appState.becomes('active');
  await pass(60_000);
  expect(calls).toEqual(['connect']);
  appState.becomes('background');
  await pass(15_100);
  expect(state()).toEqual(['disconnected', null]);
  appState.becomes('active');
  network.goes('offline');
  await pass(1000);
  expect(calls).toEqual(['connect', 'disconnect']);
  network.goes('online');
  await pass(0);
  expect(state()).toEqual(['connected', null]);

  // This is the token already in use, so the calls stay at three: connect, disconnect, connect.
  // Only the second token below brings a new connection.
  events.emit('tokenRefreshed', { token: 'first', user: {} });
  await pass(1000);
  expect(calls).toHaveLength(3);
  events.emit('tokenRefreshed', { token: 'second', user: {} });
  await pass(1000);
  expect(calls.slice(3)).toEqual(['disconnect', 'connect']);
  connection.setAccount(null);
  await pass(1000);
  expect(state()).toEqual(['disconnected', null]);
});

it('tries three times, then waits longer after each failed round, but not when the network comes back', async () => {
  failures = 7;
  connection.setAccount(ada);
  await pass(2900);
  expect(calls).toHaveLength(2);
  await pass(100);
  expect(state()).toEqual(['error', 'PowerSync connection failed: no room on the disk']);
  await pass(3900);
  expect(calls).toHaveLength(3);
  // The pause after the first round ends at 4000 ms; three more seconds then bring calls four to
  // six.
  await pass(100 + 3000);
  expect(calls).toHaveLength(6);
  await pass(7900);
  expect(calls).toHaveLength(6);
  // The second pause is longer than 7900 ms, but this event cuts it short: call seven uses up the
  // last failure and call eight connects.
  network.goes('online');
  await pass(1000);
  expect([calls.length, ...state()]).toEqual([8, 'connected', null]);
});

it('says so when the database never opens, until it does', async () => {
  stop();
  let open = () => {};
  const { powerSync } = getPowerSyncInstance();
  // The promise's function runs at once and puts its own way to finish into open, so the test
  // decides when the database opens.
  const opening = vi.spyOn(powerSync, 'init').mockReturnValue(new Promise((done) => (open = () => done(undefined))));
  begin();
  await pass(14_000);
  expect(state()).toEqual(['disconnected', null]);
  await pass(1000);
  expect(state()).toEqual(['disconnected', expect.stringContaining('start Mivra again')]);
  open();
  await pass(0);
  expect(state()).toEqual(['disconnected', null]);
  opening.mockRestore();
});

it('clears what the server fills, tells the screens and connects again', async () => {
  const heard = vi.fn();
  const off = events.on('databaseReinitialized', heard);
  await connection.clearDatabase();
  // With nobody signed in, the connector isn't called and no screen is told.
  expect([calls, heard.mock.calls.length]).toEqual([[], 0]);
  connection.setAccount(ada);
  await pass(0);
  await connection.clearDatabase();
  await pass(0);
  expect([calls, heard.mock.calls.length]).toEqual([['connect', 'clear', 'connect'], 1]);
  off();
});

describe('when the file', { timeout: 30_000 }, () => {
  const { db } = manager.getDbFilePaths();
  // Looks again and again in real time for up to 10 seconds, which is why the group has a longer
  // timeout.
  const until = (...expected: unknown[]) => vi.waitFor(() => expect(state()).toEqual(expected), 10_000);

  beforeEach(async () => {
    // The outer beforeEach has already started a connection on this database. It is stopped and
    // the database closed before the file is deleted.
    stop();
    vi.useRealTimers();
    await getPowerSyncInstance().powerSync.close();
    manager.reset();
    await manager.deleteCorruptedDatabase();
  });

  it("can't be opened just now, opens it as soon as it can", async () => {
    // A directory in the file's place can't be opened as a database, and taking it away later lets
    // the opening succeed.
    await mkdir(db);
    begin();
    await until('disconnected', 'Failed to initialize database');
    connection.setAccount(ada);
    await until('connecting', null);
    await rm(db, { recursive: true });
    await until('connected', null);
    expect(await connection.getState().db.select().from(messages)).toEqual([]);
  });

  it('is damaged, starts afresh once in a process', async () => {
    await writeFile(db, 'this was a database once');
    begin();
    connection.setAccount(ada);
    await until('connected', null);
    // The connection must hold the instance that the manager gives out now, not the one that
    // failed on the damaged file.
    expect(connection.getState().powerSync).toBe(getPowerSyncInstance().powerSync);
    expect(await connection.getState().db.select().from(messages)).toEqual([]);

    // The same damage a second time. begin makes a new SyncConnection and still ends in an error,
    // so the spent recovery is remembered outside the connection.
    stop();
    await getPowerSyncInstance().powerSync.close();
    await manager.closePowerSyncInstance();
    await manager.deleteCorruptedDatabase();
    await writeFile(db, 'this was a database once');
    begin();
    await until('error', 'Database recovery failed. Please restart the app or reinstall.');
  });
});
