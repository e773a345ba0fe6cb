/*
 * Walks one database and keychain through failed and successful key resets, in a single test whose
 * steps build on each other. First the keychain refuses one store, then registration fails, and
 * finally everything works. Each reset starts from what the former one left behind, so the steps
 * can't be reordered.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { SIGNAL_KEYCHAIN } from '@/crypto/constants';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { signalPrekeys } from '@/data/schema/keys';
import { secrets } from '@/platform/storage/secrets';
import { clearAllE2EKeys, hasLegacyKeys, resetAndRegenerateE2EKeys } from './key-reset';

const { db } = getPowerSyncInstance();
afterEach(() => vi.restoreAllMocks());

test('a store that refuses is named, and the others are emptied all the same; nothing new is made beside old keys', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await hasLegacyKeys(db)).toBe(false);
  await new KeyGenerationService(db).generateInitialKeys();
  expect(await hasLegacyKeys(db)).toBe(true);
  // Taken before the spy replaces it; otherwise the mock would call itself for the other stores.
  const { remove } = secrets;
  const refusing = vi.spyOn(secrets, 'remove').mockImplementation(async (service) => {
    if (service === SIGNAL_KEYCHAIN.PREKEYS) throw new Error('locked');
    await remove(service);
  });
  const register = vi.fn(async () => {});
  const result = await resetAndRegenerateE2EKeys(db, 'phone', register);
  expect(result).toMatchObject({ success: false, registered: false, error: 'Failed to clear existing keys' });
  expect(result.clearResult.errors).toEqual(['Failed to clear prekeys: locked']);
  expect(Object.entries(result.clearResult.cleared).filter(([, isCleared]) => !isCleared)).toEqual([['prekeys', false]]);
  // The keychain refused before the table's turn came, so the 100 prekey rows remain, while the
  // identity is gone from both places.
  expect([await db.$count(signalPrekeys), await hasLegacyKeys(db)]).toEqual([100, false]);
  expect(register).not.toHaveBeenCalled();

  refusing.mockRestore();
  const uploaded = () => db.query.signalPrekeys.findMany().then((rows) => rows.filter(({ uploadedAt }) => uploadedAt).length);
  // Only the next call rejects; the one after it resolves again.
  register.mockRejectedValueOnce(new Error('no line'));
  expect((await resetAndRegenerateE2EKeys(db, 'phone', register)).error).toBe('Failed to regenerate/register keys: no line');
  // The new prekeys exist by now, but marking them comes after registration, which failed.
  expect(await uploaded()).toBe(0);
  expect(await resetAndRegenerateE2EKeys(db, 'phone', register)).toMatchObject({ success: true, registered: true });
  expect(await uploaded()).toBe(100);
  expect((await clearAllE2EKeys(db)).success).toBe(true);
});
