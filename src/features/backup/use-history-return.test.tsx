/*
 * Checks the second chance of `useHistoryReturn`: the first look at the drive fails, the app
 * becomes visible again, and the next look leads to the passphrase. A small component turns the
 * state of the hook into one line of text that the test can wait for.
 */
import { useEffect } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { oweHistory } from '@/backup/history/owed-history';
import { initialUserData } from '@/chat/user-data';
import { features } from '@/platform/basics/features';
import { screenKit } from '../../../test/screen-kit';
import { useHistoryReturn } from './use-history-return';

/**
 * `vi.mock` is lifted above the imports, so the function its factory uses has to be hoisted too.
 */
const newest = vi.hoisted(() => vi.fn());
vi.mock('@/backup/history/whole-history', () => ({
  WholeHistory: class {
    newest = newest;
  },
}));
vi.mock('@/backup/cloud-storage', async (original) => ({ ...(await original<object>()), ensureCloudAuth: async () => {} }));
// The flags are one shared object; left switched on, this one would leak into later tests.
afterEach(() => void Object.assign(features, { cloudBackup: false }));

function Returning() {
  const { begin, isOver, passphraseSheet } = useHistoryReturn();
  useEffect(() => void begin(), []);
  return <p>{passphraseSheet.visible ? 'asks for the passphrase' : isOver ? 'goes on without' : 'looks'}</p>;
}

test('a drive that doesn’t answer at first is asked again when the person comes back to the app', async () => {
  Object.assign(features, { cloudBackup: true });
  await oweHistory({ ...initialUserData, _id: 'ada' });
  // Only the first call rejects; later ones find a backup.
  newest.mockRejectedValueOnce(new Error('no answer')).mockResolvedValue({ createdAt: new Date() });
  const screen = await render(<Returning />, { wrapper: screenKit('ada').wrapper });
  await expect.element(screen.getByText('goes on without')).toBeVisible();
  // The wait above matters: the hook notes that the drive is unanswered before it shows this text,
  // and without that note the event starts nothing.
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(screen.getByText('asks for the passphrase')).toBeVisible();
});
