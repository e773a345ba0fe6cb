/*
 * Checks `takeShares` against a module held in memory: each share reaches the listener once, in
 * order, and an empty one is left out.
 */
import { expect, test, vi } from 'vitest';
import type { ShareDataModule } from './share-intake.types';
import { takeShares } from './take-shares';

/** Keeps shares as the phone's module does. */
function shareDataModule(pending: string[]): ShareDataModule {
  return {
    // A copy, because clearing empties `pending` itself while the payloads are still to be handed
    // over.
    getPendingShareData: async () => [...pending],
    clearPendingShareData: async () => void pending.splice(0),
  };
}

test('a share comes once, however often the app is told of it', async () => {
  const pending = ['Buy bread', '', '[{"tempPath":"/a"}]'];
  const listener = vi.fn();
  const take = takeShares(shareDataModule(pending), listener);
  await Promise.all([take(), take()]);
  await take();
  pending.push('And milk');
  await take();
  expect(listener.mock.calls).toEqual([['Buy bread'], ['[{"tempPath":"/a"}]'], ['And milk']]);
});
