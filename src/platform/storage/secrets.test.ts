/*
 * Runs the phone's `secrets` against a simulated key store and breaks off its moves half-way. An
 * entry goes from its plain name to the "first-unlock" one by a write and then a delete; the test
 * makes the delete fail and checks that the newest secret survives. The mock and the test share
 * `phone`, through which the test locks the screen or ends the app.
 */
import { afterAll, expect, it, vi } from 'vitest';

/** An iPhone's key store: what is there keeps its kind, and some of it can't be reached while the screen is locked. */
const phone = vi.hoisted(() => ({ entries: new Map<string, { value: string; kind: number }>(), isLocked: false, endsAt: '' }));
vi.mock('expo-secure-store', () => {
  const reach = (name: string) => {
    const entry = phone.entries.get(name);
    if (entry?.kind === 1 && phone.isLocked) throw new Error('User interaction is not allowed.');
    return entry;
  };
  return {
    WHEN_UNLOCKED_THIS_DEVICE_ONLY: 1,
    AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY: 2,
    getItemAsync: async (_: string, { keychainService: name }: { keychainService: string }) => reach(name)?.value ?? null,
    setItemAsync: async (
      _: string,
      value: string,
      { keychainService: name, keychainAccessible: kind }: { keychainService: string; keychainAccessible: number },
    ) => void phone.entries.set(name, { value, kind: reach(name)?.kind ?? kind }),
    async deleteItemAsync(_: string, { keychainService: name }: { keychainService: string }) {
      if (phone.endsAt === 'delete') throw new Error('The app has ended.');
      phone.entries.delete(name);
    },
  };
});
// Must come before the import below: `secrets.ts` reads EXPO_OS once, while it loads.
vi.stubEnv('EXPO_OS', 'ios');
afterAll(() => vi.unstubAllEnvs());

it('keys of an earlier version can be read on a locked iPhone, wherever the app ended while they were moved', async () => {
  // The file of the phone itself, which Node would pass over.
  const path = './secrets.ts';
  const { secrets }: typeof import('./secrets') = await import(/* @vite-ignore */ path);
  await secrets.write('identity', 'identity', 'former');
  phone.endsAt = 'delete';
  // The copy is written before the delete fails, so "former" now lies under both names.
  await expect(secrets.readEarlier('identity')).rejects.toThrow('ended');
  // This replaces only the copy: "present" under the new name, "former" still under the old one.
  await expect(secrets.write('identity', 'identity', 'present', 'first-unlock')).rejects.toThrow('ended');
  phone.endsAt = '';
  // With both there, this only deletes the old entry. Copying it again would put "former" over
  // "present".
  await secrets.readEarlier('identity');
  phone.isLocked = true;
  expect(await secrets.read('identity')).toBe('present');
  phone.isLocked = false;
  await secrets.remove('identity');
  expect(phone.entries.size).toBe(0);
});
