/*
 * Keeps a person's cloud files on the app's own server, with one HTTP address for each cloud path.
 * Listing, stat and existence checks all fetch the same full list from the root address and work
 * out folders from the paths in it. The requests carry the token that setOptions stored last, so
 * that call must come first; the token belongs to the module, and all drives opened here share it.
 * Any status but 200 becomes an error in demand.
 */
import { untilSilence } from '../basics/clock';
import { settings } from '../basics/settings';
import { fileSystem } from '../disk/file-system';
import { fileAt } from '../disk/file-system.web';
import { sendRequest } from '../network/send-request';
import { downloadFile } from '../transfer/download';
import type { Cloud, CloudFileStat } from './cloud-drive.types';

/**
 * Browsers have no drive of their own for an app. A folder on the server takes its place; as any such service it sees the files' names
 * and sizes and nothing of what is in them.
 */
type Listed = Required<CloudFileStat> & { path: string };

const IDLE_MS = 60_000;

let accessToken = '';

/**
 * The whole path becomes one segment: "a/b.txt" is asked for as "a%2Fb.txt", and "" gives the
 * address that answers with the list.
 */
const addressOf = (path: string) => `${settings.serverUrl}/cloud/${encodeURIComponent(path)}`;
const headers = () => ({ authorization: `Bearer ${accessToken}` });
const local = (path: string) => `${fileSystem.folders.temporary}/${path}`;

function demand(status: number, path: string) {
  if (status === 200) return;
  if (status === 404) throw new Error(`not found: ${path}`);
  if (status === 507) throw new Error('There is no space left in the cloud drive.');
  throw new Error(status === 401 ? 'The cloud drive answers "unauthorized".' : `The cloud drive answers with status ${status}.`);
}

async function ask(path: string, request: RequestInit = {}) {
  const response = await fetch(addressOf(path), { ...request, headers: headers(), cache: 'no-store' }).catch((failure) => {
    throw new Error('No connection to the cloud drive.', { cause: failure });
  });
  demand(response.status, path);
  return response;
}

/** Ends when nothing has moved for a minute. */
async function send(path: string, localPath: string) {
  const silence = untilSilence(IDLE_MS);
  const body = await fileAt(local(localPath));
  const request = {
    method: 'PUT',
    url: addressOf(path),
    headers: headers(),
    body,
    timeout: 0,
    signal: silence.signal,
    onSent: silence.hear,
  };
  const answer = await sendRequest(request)
    .catch((failure) => {
      throw new Error('The connection to the cloud drive broke off.', { cause: failure });
    })
    .finally(silence.end);
  // Stands after the catch on purpose: inside it, a full drive (507) would be reported as a broken
  // connection.
  demand(answer.status, path);
}

const files = async () => ((await (await ask('')).json()) as { files: Listed[] }).files;
/**
 * The slash keeps "photos" from taking in "photos-old/a.jpg".
 */
const isIn = (folder: string, path: string) => folder === '' || path.startsWith(`${folder}/`);

const refuse = async (): Promise<never> => {
  throw new Error('A browser has no Google services.');
};

export const cloud: Cloud = {
  provider: 'server',
  signIn: 'session',
  google: { hasPlayServices: refuse, signInSilently: refuse, signIn: refuse, isSignInRequired: () => false, accessToken: refuse },
  openDrive: () => ({
    // An empty list is truthy, so a drive without files counts as available; a failed request
    // rejects instead of giving false.
    isAvailable: async () => Boolean(await files()),
    exists: async (path) => (await files()).some((file) => file.path === path || isIn(path, file.path)),
    async stat(path) {
      const found = (await files()).find((file) => file.path === path);
      if (!found) throw new Error(`not found: ${path}`);
      return found;
    },
    async list(folder) {
      const inside = (await files()).filter(({ path }) => isIn(folder, path));
      // For the folder "a", the paths "a/b.txt", "a/c/d.txt" and "a/c/e.txt" are cut to "b.txt",
      // "c/d.txt" and "c/e.txt", which gives "b.txt" and "c", each once.
      return [...new Set(inside.map(({ path }) => path.slice(folder ? folder.length + 1 : 0).split('/')[0] ?? ''))];
    },
    // A folder is there with its first file.
    createFolder: async () => {},
    upload: send,
    async download(path, localPath) {
      const status = await downloadFile(addressOf(path), local(localPath), undefined, headers()).catch((failure) => {
        throw new Error('The connection to the cloud drive broke off.', { cause: failure });
      });
      demand(status, path);
    },
    remove: async (path) => void (await ask(path, { method: 'DELETE' })),
    setOptions(options) {
      // Options without a token clear the former one.
      accessToken = options.accessToken ?? '';
    },
  }),
};
