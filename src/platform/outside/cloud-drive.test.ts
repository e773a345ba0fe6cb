import { afterAll, expect, it, vi } from 'vitest';
import { fileSystem } from '../disk/file-system';

/** iCloud Drive as a phone finds it that has fetched nothing yet: hidden files stand in for the real ones. */
const drive = vi.hoisted(() => ({ files: new Map([['backups/.old.zip.icloud', 'stand-in']]), isThere: async (_folder: string) => false }));
vi.mock('react-native-cloud-storage', () => ({
  CloudStorageProvider: { ICloud: 'icloud' },
  CloudStorageScope: { AppData: 'app_data' },
  CloudStorage: class {
    exists = async (path: string) => drive.files.has(path);
    readdir = async () => [...drive.files.keys()].map((path) => path.slice('backups/'.length));
    stat = async (path: string) => ({ size: drive.files.get(path)?.length, birthtimeMs: 1, mtimeMs: 2 });
    async triggerSync(path: string) {
      setTimeout(() => drive.files.set(path, 'all of it'), 50);
    }
    async downloadFile(path: string, localPath: string) {
      if (!drive.files.has(path)) throw new Error('File not found');
      if (!(await drive.isThere(localPath))) throw new Error('Directory not found');
    }
  },
}));
vi.mock('@react-native-google-signin/google-signin', () => ({ GoogleSignin: {} }));
vi.stubEnv('EXPO_OS', 'ios');
afterAll(() => vi.unstubAllEnvs());

it('a new iPhone finds what lies only with Apple, and waits until it is here', async () => {
  // The file of the phone itself, which Node would pass over.
  const path = './cloud-drive.ts';
  const { cloud }: typeof import('./cloud-drive') = await import(/* @vite-ignore */ path);
  const cloudDrive = cloud.openDrive();
  expect(await cloudDrive.list('backups')).toEqual(['old.zip']);
  expect(await cloudDrive.exists('backups/old.zip')).toBe(true);
  expect(await cloudDrive.exists('backups/none.zip')).toBe(false);
  expect(await cloudDrive.stat('backups/old.zip')).toEqual({ size: undefined, createdMs: 1, modifiedMs: 2 });

  drive.isThere = async (localPath) => {
    const { existsSync } = await import('node:fs');
    return existsSync(localPath.slice(0, localPath.lastIndexOf('/'))) && !existsSync(localPath);
  };
  await cloudDrive.download('backups/old.zip', 'restore/new/old.zip');
  expect(await cloudDrive.stat('backups/old.zip')).toMatchObject({ size: 9 });
  await fileSystem.remove(`${fileSystem.folders.temporary}/restore`);
});
