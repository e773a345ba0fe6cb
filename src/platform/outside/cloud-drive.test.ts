import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { afterAll, expect, it, vi } from 'vitest';
import { fileSystem } from '../disk/file-system';
import { temporaryFiles } from '../disk/files';

/** iCloud Drive as a phone finds it that has fetched nothing yet: hidden files stand in for the real ones. */
const drive = vi.hoisted(() => ({
  files: new Map([['backups/.old.zip.icloud', 'stand-in']]),
  isThere: async (_folder: string) => false,
  /** what the system says of a file that was put there, one time after the other */
  states: [] as string[],
}));
vi.mock('expo', () => ({ requireOptionalNativeModule: () => ({ stateOf: async () => drive.states.shift() }) }));
vi.mock('react-native-cloud-storage', () => ({
  CloudStorageProvider: { ICloud: 'icloud' },
  CloudStorageScope: { AppData: 'app_data' },
  CloudStorage: class {
    exists = async (path: string) => path === 'backups' || drive.files.has(path);
    async readdir(folder: string) {
      if (folder !== 'backups') throw new Error(`Read error for path ${folder}`);
      return [...drive.files.keys()].map((path) => path.slice('backups/'.length));
    }
    stat = async (path: string) => ({ size: String(drive.files.get(path)?.length), birthtimeMs: 1, mtimeMs: 2 });
    async triggerSync(path: string) {
      setTimeout(() => drive.files.set(path, 'all of it'), 50);
    }
    async downloadFile(path: string, localPath: string) {
      if (!drive.files.has(path)) throw new Error('File not found');
      if (!(await drive.isThere(localPath))) throw new Error('Directory not found');
      await writeFile(localPath, drive.files.get(path) ?? '');
    }
    async uploadFile(path: string, localPath: string) {
      if (path === 'silent.enc') await new Promise(() => {});
      drive.files.set(path, await readFile(localPath, 'utf8'));
    }
    unlink = async (path: string) => void drive.files.delete(path);
  },
}));
vi.mock('@react-native-google-signin/google-signin', () => ({ GoogleSignin: {} }));
vi.stubEnv('EXPO_OS', 'ios');
afterAll(() => vi.unstubAllEnvs());

/** The file of the phone itself, which Node would pass over. */
async function openDrive() {
  const path = './cloud-drive.ts';
  const { cloud }: typeof import('./cloud-drive') = await import(/* @vite-ignore */ path);
  return cloud.openDrive();
}
const isFree = async (localPath: string) => existsSync(localPath.slice(0, localPath.lastIndexOf('/'))) && !existsSync(localPath);

it('a new iPhone finds what lies only with Apple, and waits until it is here', async () => {
  const cloudDrive = await openDrive();
  expect(await cloudDrive.list('backups')).toEqual(['old.zip']);
  await expect(cloudDrive.list('none')).rejects.toThrow('not found');
  expect(await cloudDrive.exists('backups/old.zip')).toBe(true);
  expect(await cloudDrive.exists('backups/none.zip')).toBe(false);
  expect(await cloudDrive.stat('backups/old.zip')).toEqual({ size: undefined, createdMs: 1, modifiedMs: 2 });

  drive.isThere = isFree;
  await cloudDrive.download('backups/old.zip', 'restore/new/old.zip');
  expect(await cloudDrive.stat('backups/old.zip')).toMatchObject({ size: 9 });
  await fileSystem.remove(`${fileSystem.folders.temporary}/restore`);
});

it('what an iPhone uploads counts as done once iCloud has it; otherwise what was there before stays', async () => {
  const cloudDrive = await openDrive();
  drive.isThere = isFree;
  const upload = async (text: string, states: string[], proceed?: () => void) => {
    drive.states = states;
    await temporaryFiles.writeBytes('keys.enc', new TextEncoder().encode(text));
    await cloudDrive.upload('keys.enc', 'keys.enc', 'application/octet-stream', proceed);
    expect(drive.states).toEqual([]);
  };
  const keys = () => drive.files.get('keys.enc');
  await expect(upload('first', ['waiting', 'full'])).rejects.toThrow('no space left in your iCloud');
  expect(keys()).toBeUndefined();
  await upload('first', ['waiting', 'uploaded']);
  await expect(upload('second', ['full'])).rejects.toThrow('no space');
  const callOff = () => {
    throw new Error('called off');
  };
  await expect(upload('second', ['waiting'], callOff)).rejects.toThrow('called off');
  expect(keys()).toBe('first');
  await upload('second', ['uploaded']);
  expect(keys()).toBe('second');
  await temporaryFiles.remove('keys.enc');
});

it('small files that Google Drive never takes hold up nobody for more than two minutes', async () => {
  vi.stubEnv('EXPO_OS', 'android');
  vi.resetModules();
  const cloudDrive = await openDrive();
  await temporaryFiles.writeBytes('silent.enc', new Uint8Array(3));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const upload = cloudDrive.upload('silent.enc', 'silent.enc', 'application/octet-stream');
  const end = expect(upload).rejects.toThrow('takes too long');
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  await vi.advanceTimersByTimeAsync(120_000);
  await end;
  vi.useRealTimers();
  await temporaryFiles.remove('silent.enc');
});
