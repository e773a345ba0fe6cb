/*
 * Measures sealing and opening a 200 MB file beside the same work done with Node's own cipher and
 * hashes, and the memory held while the file is also uploaded and downloaded. `write` makes the
 * plain file, `serverApart` starts a server for the transfer, and `heldBy` watches the memory
 * meanwhile. The transfer comes first and leaves `digest` for the timed rounds, which no longer
 * need the server.
 */
import { spawn } from 'node:child_process';
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { mkdtemp, open, rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { uploadMedia } from '@/api/requests/media-upload';
import { signInAsGuest } from '@/api/session/auth-requests';
import { storeUserSession } from '@/api/session/session';
import { wait } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { fileSystem } from '@/platform/disk/file-system.node';
import { fileCipher } from '@/platform/sealed/file-cipher.node';
import { downloadFile } from '@/platform/transfer/download';

const MB = 1 << 20;
/**
 * Has to stay a multiple of `MB`, because the loops below go by whole slices, here 200 of them.
 */
const SIZE = 200 * MB;
const ROUNDS = 5;

const path = (name: string) => `${fileSystem.folders.temporary}/${name}`;

async function write(name: string) {
  const file = await fileSystem.create(path(name));
  for (let at = 0; at < SIZE; at += MB) await file.write(new Uint8Array(randomBytes(MB)));
  await file.close();
}

/** The same bytes read, digested, encrypted or decrypted, and written, with nothing around it. */
async function bare(cipher: { update(slice: Uint8Array): Uint8Array }, digestsBoth: boolean) {
  // Decrypting reads the plain file as well: `final` isn't called, so no tag is asked for, and
  // just the time counts.
  const [from, to] = [await open(path('plain')), await open(path('bare, unfinished'), 'w')];
  const [first, second] = [createHash('sha256'), createHash('sha256')];
  const slice = new Uint8Array(MB);
  for (let at = 0; at < SIZE; at += MB) {
    await from.read(slice, 0, MB);
    first.update(slice);
    const made = cipher.update(slice);
    if (digestsBoth) second.update(made);
    await to.write(made);
  }
  await Promise.all([from.close(), to.close()]);
  // As everywhere, a file is there once it is whole.
  await rename(path('bare, unfinished'), path('bare'));
}

/** The most that the process held beside what it held before. */
async function heldBy(work: () => Promise<unknown>) {
  // `gc` exists only if Node was started with `--expose-gc`; otherwise the first value may still
  // include garbage.
  globalThis.gc?.();
  const before = process.memoryUsage.rss();
  let most = before;
  // Takes a sample about every 5 ms, whenever `work` lets the event loop turn. A peak of 300 MB
  // after a start at 250 MB gives 50.
  const timer = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 5);
  await work();
  clearInterval(timer);
  return (most - before) / MB;
}

/** In a process of its own, so that what it holds isn't counted. */
async function serverApart() {
  const folder = await mkdtemp(join(tmpdir(), 'mivra-bench-'));
  // Lies between 40,000 and 59,999: process 70,123 gets 40,000 + 10,123 = 50,123, so two runs at
  // once seldom want the same port.
  const port = 40_000 + (process.pid % 20_000);
  const env = { ...process.env, MIVRA_SERVER_PORT: String(port), MIVRA_SERVER_DATA: join(folder, 'server.db') };
  const server = spawn(join('node_modules', '.bin', 'tsx'), ['server/main.ts'], { env, stdio: 'ignore' });
  const url = `http://127.0.0.1:${port}`;
  while (
    !(await fetch(`${url}/api/public/health`).then(
      ({ ok }) => ok,
      () => false,
    ))
  )
    await wait(200);
  // By now the server has answered its health check. This changes the shared settings, so signing
  // in, uploading and downloading have to come afterwards.
  Object.assign(settings, { serverUrl: url, graphqlUrl: `${url}/graphql`, mediaUrl: `${url}/media` });
  return {
    end() {
      server.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

export async function measure() {
  await write('plain');
  const [key, iv] = [new Uint8Array(32).fill(7), new Uint8Array(12)];
  // One best time for each task, in the order of `tasks`; the destructuring after the rounds
  // relies on that order.
  const best = Array(4).fill(Number.POSITIVE_INFINITY);
  const server = await serverApart();
  await storeUserSession(await signInAsGuest());
  let digest = new Uint8Array();
  // First of all: later on the process has memory to spare from the rounds before.
  const held = await heldBy(async () => {
    digest = (await fileCipher.seal(path('plain'), path('sealed'), key, iv)).digest;
    const { name } = await uploadMedia({ media: path('sealed'), type: 'application/octet-stream' });
    await downloadFile(`${settings.mediaUrl}/${name}`, path('arrived'));
    await fileCipher.open(path('arrived'), path('opened'), key, iv, digest);
  });
  server.end();
  // The bare tasks make a new cipher for each call, since a Node cipher carries its state from
  // slice to slice. Key, iv and plain file stay the same, so sealing again gives the bytes that
  // `digest` belongs to.
  const tasks = [
    () => fileCipher.seal(path('plain'), path('sealed'), key, iv),
    () => bare(createCipheriv('aes-256-gcm', key, iv), true),
    () => fileCipher.open(path('sealed'), path('opened'), key, iv, digest),
    () => bare(createDecipheriv('aes-256-gcm', key, iv), false),
  ];
  for (let round = 0; round < ROUNDS; round++) {
    for (const [at, task] of tasks.entries()) {
      // The processor's time: the disk is the same for all of them, and slower than any.
      const start = process.cpuUsage();
      await task();
      // Counts the whole process, its other threads included, in microseconds; divided by 1,000
      // these are milliseconds.
      const { user, system } = process.cpuUsage(start);
      best[at] = Math.min(best[at] as number, (user + system) / 1000);
    }
  }
  const [seal, platformSeal, opening, platformOpen] = best;
  // 200 MB in 400 ms make 200 / 0.4 = 500 MB/s.
  const speed = (ms: number) => SIZE / MB / (ms / 1000);
  return [
    {
      name: 'encrypt a file of 200 MB, beside the platform’s own cipher and digests',
      value: speed(seal),
      unit: 'MB/s',
      ratio: seal / platformSeal,
      budget: '1.25 ×',
      ok: seal <= 1.25 * platformSeal,
    },
    {
      name: 'decrypt it, beside the same',
      value: speed(opening),
      unit: 'MB/s',
      ratio: opening / platformOpen,
      budget: '1.25 ×',
      ok: opening <= 1.25 * platformOpen,
    },
    {
      name: 'encrypt, upload, download and decrypt it: memory held',
      value: held,
      unit: 'MB',
      budget: '64 MB',
      ok: held <= 64,
    },
  ];
}
