import { createCipheriv, createHash, randomBytes } from 'node:crypto';
import { open } from 'node:fs/promises';
import { signInAsGuest } from '@/api/auth-requests';
import { uploadMedia } from '@/api/media-upload';
import { storeUserSession } from '@/api/session';
import { downloadFile } from '@/platform/download';
import { fileCipher } from '@/platform/file-cipher.node';
import { fileSystem } from '@/platform/file-system.node';
import { settings } from '@/platform/settings';
import { startServer } from '../server/start';

const MB = 1 << 20;
const SIZE = 500 * MB;
const ROUNDS = 3;

const path = (name: string) => `${fileSystem.folders.temporary}/${name}`;

async function write(name: string) {
  const file = await fileSystem.create(path(name));
  for (let at = 0; at < SIZE; at += MB) await file.write(new Uint8Array(randomBytes(MB)));
  await file.close();
}

/** The same bytes read, encrypted, digested before and after, and written, with nothing around it. */
async function bare(key: Uint8Array, iv: Uint8Array) {
  const [from, to] = [await open(path('plain')), await open(path('bare'), 'w')];
  const [plain, sealed, cipher] = [createHash('sha256'), createHash('sha256'), createCipheriv('aes-256-gcm', key, iv)];
  const slice = new Uint8Array(MB);
  for (let at = 0; at < SIZE; at += MB) {
    await from.read(slice, 0, MB);
    plain.update(slice);
    const encrypted = cipher.update(slice);
    sealed.update(encrypted);
    await to.write(encrypted);
  }
  cipher.final();
  await Promise.all([from.close(), to.close()]);
}

/** The most that the process held beside what it held before. */
async function heldBy(work: () => Promise<unknown>) {
  globalThis.gc?.();
  const before = process.memoryUsage.rss();
  let most = before;
  const timer = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 5);
  await work();
  clearInterval(timer);
  return (most - before) / MB;
}

export async function measure() {
  await write('plain');
  const [key, iv] = [new Uint8Array(32).fill(7), new Uint8Array(12)];
  const best = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  const server = await startServer();
  Object.assign(settings, { serverUrl: server.url, graphqlUrl: `${server.url}/graphql`, mediaUrl: `${server.url}/media` });
  await storeUserSession(await signInAsGuest());
  let digest = new Uint8Array();
  // First of all: later on the process has memory to spare from the rounds before.
  const held = await heldBy(async () => {
    digest = (await fileCipher.seal(path('plain'), path('sealed'), key, iv)).digest;
    const { name } = await uploadMedia({ media: path('sealed'), type: 'application/octet-stream' });
    await downloadFile(`${settings.mediaUrl}/${name}`, path('arrived'));
    await fileCipher.open(path('arrived'), path('opened'), key, iv, digest);
  });
  await server.close();
  const tasks = [
    () => fileCipher.seal(path('plain'), path('sealed'), key, iv),
    () => bare(key, iv),
    () => fileCipher.open(path('sealed'), path('opened'), key, iv, digest),
  ];
  for (let round = 0; round < ROUNDS; round++) {
    for (const [at, task] of tasks.entries()) {
      const start = performance.now();
      await task();
      best[at] = Math.min(best[at] as number, performance.now() - start);
    }
  }
  const [seal = 0, platform = 0, opening = 0] = best;
  const speed = (ms: number) => SIZE / MB / (ms / 1000);
  return [
    {
      name: 'encrypt a file of 500 MB, beside the platform’s own cipher and digests',
      value: speed(seal),
      unit: 'MB/s',
      ratio: seal / platform,
      budget: '1.25 ×',
      ok: seal <= 1.25 * platform,
    },
    {
      name: 'decrypt it',
      value: speed(opening),
      unit: 'MB/s',
      ratio: opening / platform,
      budget: '1.25 ×',
      ok: opening <= 1.25 * platform,
    },
    {
      name: 'encrypt, upload, download and decrypt it: memory held, the server’s included',
      value: held,
      unit: 'MB',
      budget: '64 MB',
      ok: held <= 64,
    },
  ];
}
