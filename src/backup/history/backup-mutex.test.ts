/*
 * Takes one lock through its whole life on fake timers: one waiting request runs out of time, one
 * is served when the holder lets go, and one is cancelled by a forced release.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BackupMutex } from './backup-mutex';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('whoever waits is served in turn, gives up in time, and frees nothing that is another’s', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const mutex = new BackupMutex();
  const first = await mutex.acquire('backup');
  const impatient = mutex.acquire('restore', 100);
  // The expectation is attached before the time moves on, so that the rejection already has a
  // handler when it comes.
  const refused = expect(impatient).rejects.toMatchObject({
    code: 'MUTEX_TIMEOUT',
    message: 'Mutex acquisition timed out after 100ms. Current lock holder: backup',
  });
  const second = mutex.acquire('restore');
  const third = mutex.acquire('backup');
  await vi.advanceTimersByTimeAsync(100);
  await refused;

  first();
  expect(mutex.getLockInfo().owner).toBe('restore');
  first();
  expect(warn).toHaveBeenCalledOnce();
  expect([mutex.getLockInfo().owner, mutex.tryAcquire('backup')]).toEqual(['restore', null]);
  const cancelled = expect(third).rejects.toMatchObject({ code: 'CANCELLED' });
  mutex.forceRelease();
  await cancelled;
  const release = mutex.tryAcquire('backup');
  // This release function was granted before the forced release, so it must leave the new holder's
  // lock alone.
  (await second)();
  expect(mutex.isLocked()).toBe(true);
  release?.();
  expect(mutex.getLockInfo()).toEqual({ owner: null, lockedSince: null });
});
