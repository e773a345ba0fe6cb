/*
 * Drives the settings store through its actions and compares what it holds with the record in
 * keyValue. The store is one for all tests and is cleared before each; records already written are
 * not removed by that.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { keyValue } from '@/platform/storage/key-value';
import { DEFAULT_BACKUP_SETTINGS, getBackupSettings, updateLastBackupInfo, useBackupSettingsStore } from './backup-settings';

const actions = useBackupSettingsStore.getState();
const stored = async (userId: string) => JSON.parse((await keyValue.read(`@mivra_backup_settings_${userId}`)) ?? 'null');

beforeEach(actions.clearForUser);

test('settings belong to a person: stored at every change, there again at the next sign-in', async () => {
  await actions.initializeForUser('mara');
  expect(getBackupSettings()).toEqual({ ...DEFAULT_BACKUP_SETTINGS, userId: 'mara' });
  actions.setFrequency('daily');
  updateLastBackupInfo(1000, 20);
  // The setters don't wait for their writes, so the record is polled. It has no userId: that is
  // part of its key.
  await expect
    .poll(() => stored('mara'))
    .toEqual({ ...DEFAULT_BACKUP_SETTINGS, frequency: 'daily', lastBackupAt: 1000, lastBackupSize: 20 });

  actions.clearForUser();
  await actions.initializeForUser('jonas');
  expect(getBackupSettings().frequency).toBe('weekly');
  await actions.initializeForUser('mara');
  expect(getBackupSettings()).toMatchObject({ frequency: 'daily', lastBackupAt: 1000, userId: 'mara' });
});

test('an incomplete record is completed, a damaged one replaced by the defaults', async () => {
  await keyValue.write('@mivra_backup_settings_old', '{"enabled":true}');
  await keyValue.write('@mivra_backup_settings_damaged', '{"ena');
  await actions.initializeForUser('old');
  expect(getBackupSettings()).toEqual({ ...DEFAULT_BACKUP_SETTINGS, enabled: true, userId: 'old' });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await actions.initializeForUser('damaged');
  expect(getBackupSettings()).toEqual({ ...DEFAULT_BACKUP_SETTINGS, userId: 'damaged' });
});

test('settings that arrive after the sign-out stay away', async () => {
  const loading = actions.initializeForUser('mara');
  // Runs while the read is under way and sets `wanted` to null, so the result no longer matches
  // the user and is dropped.
  actions.clearForUser();
  await loading;
  expect(getBackupSettings().userId).toBeNull();
});
