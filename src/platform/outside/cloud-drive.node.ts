import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileSystem } from '../disk/file-system';
import type { Cloud } from './cloud-drive.types';

let root: string | undefined;

/** A folder that is gone when the process ends. */
function at(path: string) {
  if (!root) {
    const folder = mkdtempSync(join(tmpdir(), 'mivra-cloud-'));
    process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
    root = folder;
  }
  return join(root, path);
}

export const cloud: Cloud = {
  provider: 'google-drive',
  signIn: 'none',
  google: {
    hasPlayServices: async () => {},
    signInSilently: async () => 'success',
    signIn: async () => 'success',
    isSignInRequired: () => false,
    accessToken: async () => 'access token',
  },
  openDrive: () => ({
    isAvailable: async () => true,
    exists: async (path) => existsSync(at(path)),
    async stat(path) {
      if (!existsSync(at(path))) throw new Error(`not found: ${path}`);
      const { size, birthtimeMs, mtimeMs } = await stat(at(path));
      return { size, createdMs: birthtimeMs, modifiedMs: mtimeMs };
    },
    async list(folder) {
      if (!existsSync(at(folder))) throw new Error(`not found: ${folder}`);
      return readdir(at(folder));
    },
    createFolder: async (folder) => void (await mkdir(at(folder), { recursive: true })),
    upload: (path, localPath) => copyFile(`${fileSystem.folders.temporary}/${localPath}`, at(path)),
    async download(path, localPath) {
      if (!existsSync(at(path))) throw new Error(`not found: ${path}`);
      await fileSystem.copy(at(path), `${fileSystem.folders.temporary}/${localPath}`);
    },
    async remove(path) {
      if (!existsSync(at(path))) throw new Error(`not found: ${path}`);
      await rm(at(path));
    },
    setOptions() {},
  }),
};
