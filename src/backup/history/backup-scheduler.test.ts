/*
 * Runs the scheduler on fake time with a mocked backup and counts the calls. Before each test
 * ada's settings are loaded and backups switched on; afterwards cleanup resets the delay and the
 * count of failures, since the tests share one scheduler. The settings sit in a common store,
 * through which the tests also set the time of the last backup.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { initialUserData } from '@/chat/user-data';
import { appState } from '@/platform/app/app-state.node';
import { features } from '@/platform/basics/features';
import { keyValue } from '@/platform/storage/key-value';
import { getBackupSettings, updateLastBackupInfo, useBackupSettingsStore } from '../backup-settings';
import { BackupScheduler } from './backup-scheduler';
import { oweHistory, settleHistory } from './owed-history';

const DAY = 86_400_000;
const backup = vi.fn(async () => ({ timestamp: Date.now(), size: 7 }));
const scheduler = new BackupScheduler({ backup, isOperationInProgress: () => false });

beforeEach(async () => {
  Object.assign(features, { cloudBackup: true });
  vi.useFakeTimers();
  backup.mockClear();
  await scheduler.initialize('ada');
  useBackupSettingsStore.getState().setEnabled(true);
});
afterEach(() => {
  scheduler.cleanup();
  vi.useRealTimers();
});

it('backs up once the last backup is older than the period, three minutes after it finds out', async () => {
  scheduler.scheduleBackupIfDue();
  // The delay is 180 seconds, so at 179 nothing has begun. Two more make 181, which includes the
  // second that executeBackup waits once it has its turn.
  await vi.advanceTimersByTimeAsync(179_000);
  expect([scheduler.getStatus(), backup.mock.calls.length]).toEqual(['scheduled', 0]);
  await vi.advanceTimersByTimeAsync(2000);
  expect([scheduler.getStatus(), backup.mock.calls]).toEqual(['idle', [['ada']]]);
  expect(getBackupSettings()).toMatchObject({ lastBackupAt: Date.now(), lastBackupSize: 7 });

  // Six days are within the period, and seven reach it exactly, which counts as due. At -365 the
  // last backup lies a year ahead; the distance counts in both directions.
  for (const [days, status] of [
    [6, 'idle'],
    [7, 'scheduled'],
    [-365, 'scheduled'],
  ] as const) {
    updateLastBackupInfo(Date.now() - days * DAY, 7);
    scheduler.scheduleBackupIfDue();
    expect(scheduler.getStatus()).toBe(status);
    scheduler.cancelScheduledBackup();
  }
});

it('runs nothing after the app went to the background, the setting was switched off or the person signed out', async () => {
  updateLastBackupInfo(0, 0);
  const waits = async () => {
    appState.becomes('active');
    // After a return to the foreground the scheduler looks for a due backup only when five seconds
    // have passed.
    await vi.advanceTimersByTimeAsync(5000);
    return scheduler.getStatus();
  };
  expect(await waits()).toBe('scheduled');
  appState.becomes('background');
  expect(await waits()).toBe('scheduled');
  useBackupSettingsStore.getState().setEnabled(false);
  // The timer still runs out here, but executeBackup reads the settings again and stops before the
  // backup.
  await vi.advanceTimersByTimeAsync(181_000);
  expect(await waits()).toBe('idle');
  useBackupSettingsStore.getState().setEnabled(true);
  appState.becomes('active');
  // cleanup doesn't stop the five-second timer that 'active' has just set; when it fires, it must
  // not lead to a backup.
  scheduler.cleanup();
  await vi.advanceTimersByTimeAsync(300_000);
  expect(backup).not.toHaveBeenCalled();
});

it('backs up for somebody who only ever looks in for a minute', async () => {
  // A visit that begins with the five-second pause uses up 55 seconds of the delay. Of 180 seconds
  // 125, 70 and then 15 are left, so the fourth visit gets as far as the backup. The hour in the
  // background doesn't count.
  for (let visit = 1; visit <= 4; visit++) {
    expect(backup).not.toHaveBeenCalled();
    appState.becomes('active');
    await vi.advanceTimersByTimeAsync(60_000);
    appState.becomes('background');
    await vi.advanceTimersByTimeAsync(3_600_000);
  }
  expect(backup).toHaveBeenCalledOnce();
});

it('waits longer after each failure, so that a full drive doesn’t cost a whole upload every three minutes', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  backup.mockRejectedValueOnce(new Error('quota')).mockRejectedValueOnce(new Error('quota'));
  const triesWithin = async (minutes: number) => {
    scheduler.scheduleBackupIfDue({ force: true });
    // The two extra seconds leave room for the scheduler's wait of one second before the backup.
    await vi.advanceTimersByTimeAsync(minutes * 60_000 + 2000);
    return backup.mock.calls.length;
  };
  // The first try fails after 3 minutes, and the next delay is 6. The second call therefore sees
  // no new try, while the third completes the 6 minutes. After that failure the delay is 12, which
  // 11 minutes don't reach.
  expect([await triesWithin(3), await triesWithin(3), await triesWithin(3), await triesWithin(11)]).toEqual([1, 1, 2, 2]);
  // One more minute completes the 12. This try succeeds, so the next one needs just 3 minutes
  // again.
  expect(await triesWithin(1)).toBe(3);
  expect(await triesWithin(3)).toBe(4);
});

it('makes no backup before the history that the device lacks is back', async () => {
  await oweHistory({ ...initialUserData, _id: 'ada' });
  const pass = async () => {
    // Forced, so that the age of the last backup plays no part and only the owed history can hold
    // the backup back.
    scheduler.scheduleBackupIfDue({ force: true });
    await vi.advanceTimersByTimeAsync(182_000);
    return backup.mock.calls.length;
  };
  expect(await pass()).toBe(0);
  await settleHistory('ada');
  expect(await pass()).toBe(1);
});

it('backs up in one window at a time, and not again what another has backed up or switched off', async () => {
  updateLastBackupInfo(0, 0);
  const other = new BackupScheduler({ backup, isOperationInProgress: () => false });
  // Both timers run out together, but the second scheduler gets its turn after the first, reads
  // the settings again and finds a fresh backup.
  for (const one of [scheduler, other]) one.scheduleBackupIfDue();
  await vi.advanceTimersByTimeAsync(182_000);
  expect(backup).toHaveBeenCalledOnce();

  updateLastBackupInfo(0, 0);
  scheduler.scheduleBackupIfDue();
  await vi.advanceTimersByTimeAsync(0);
  // Written past the store, as another window would do it: the settings in memory still say
  // enabled until executeBackup loads them again.
  await keyValue.write('@mivra_backup_settings_ada', '{"enabled":false}');
  await vi.advanceTimersByTimeAsync(182_000);
  expect(backup).toHaveBeenCalledOnce();
  expect(getBackupSettings().enabled).toBe(false);
});
