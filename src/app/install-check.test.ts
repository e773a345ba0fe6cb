/*
 * Plays three starts of the app against a stored key: only the second, the first one with a key
 * store that outlives the app, finds it cleared.
 */
import { expect, it, vi } from 'vitest';
import { secrets } from '@/platform/storage/secrets';
import { DevInstallDetector } from './install-check';

const IDENTITY = 'mivra-signal-identity';

it("only a key store that outlives the app is cleared of an earlier installation's keys, once", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await secrets.write(IDENTITY, 'identity', 'private');
  const start = async () => {
    // A new detector each time, because the answer is remembered per instance.
    const detector = new DevInstallDetector();
    if (await detector.isNewInstall()) await detector.handleNewInstall();
    return Boolean(await secrets.read(IDENTITY));
  };
  secrets.outliveApp = false;
  expect(await start()).toBe(true);
  secrets.outliveApp = true;
  expect(await start()).toBe(false);
  await secrets.write(IDENTITY, 'identity', 'private');
  expect(await start()).toBe(true);
});
