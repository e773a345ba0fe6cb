import { expect, it, vi } from 'vitest';
import { fileSystem } from '../disk/file-system';

const ios = vi.hoisted(() => ({ opens: Promise.resolve(), exclude: vi.fn() }));
vi.mock('expo', () => ({ requireOptionalNativeModule: () => ios }));
vi.mock('expo-file-system', () => ({}));
vi.mock('react-native-mmkv', () => ({}));
// The phone's own, which Node would pass over as well.
vi.mock('./open-store', () => vi.importActual('./open-store.ts'));
vi.mock('react-native', () => ({ Platform: { OS: 'ios' } }));
vi.mock('@op-engineering/op-sqlite', () => ({ IOS_LIBRARY_PATH: '/app 1/Library', ANDROID_DATABASE_PATH: '' }));
vi.mock('@powersync/react-native', () => ({
  PowerSyncDatabase: class {
    waitForReady = () => ios.opens;
  },
}));

it('messages and keys stay out of the iPhone’s own backups from the moment their files exist', async () => {
  // The file of the phone itself, which Node would pass over.
  const file = './database.ts';
  const { databasePlatform }: typeof import('./database') = await import(/* @vite-ignore */ file);
  let created = () => {};
  ios.opens = new Promise((done) => {
    created = done;
  });
  databasePlatform.open('mivra.db', {} as never);
  expect(ios.exclude).not.toHaveBeenCalled();
  created();
  await vi.waitFor(() => expect(ios.exclude).toHaveBeenCalledTimes(4));
  expect(ios.exclude.mock.calls).toEqual([
    ['/app 1/Library/mivra.db', false],
    ['/app 1/Library/mivra.db-wal', false],
    ['/app 1/Library/mivra.db-shm', false],
    [`${fileSystem.folders.library}/mmkv`, true],
  ]);
});
