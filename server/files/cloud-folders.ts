import { createReadStream, createWriteStream, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { readdir, rename, rm, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout } from 'node:timers/promises';
import { answerJson, type Caller, decoded } from '../rest/http';
import { badRequest, Refusal } from '../rest/refusal';

const PREFIX = '/cloud/';
const ARRIVING = '.arriving-';
/** Longer ones no file system takes. */
const LONGEST_NAME = 200;

/** What a real drive does now and then. */
export type DriveTroubles = {
  /** one drive for all, as for somebody with several accounts here */
  isShared: boolean;
  answersAfterMs: number;
  /** what becomes of the next uploads: there is no room, whoever stands in between loses the answer, or nobody ever gives one */
  uploads: ('full' | 'lost' | 'unanswered')[];
};

/**
 * Stands in for the cloud drive of the phone's owner: each person has a folder for what the app puts there. It knows names, sizes and
 * times; what is in the files means nothing to it.
 */
export class CloudFolders {
  private arrivals = 0;

  constructor(private readonly root: string) {
    if (!existsSync(root)) return;
    for (const person of readdirSync(root))
      for (const name of readdirSync(join(root, person))) if (name.startsWith(ARRIVING)) rmSync(join(root, person, name));
  }

  isAddress = (path: string) => path.startsWith(PREFIX);

  async answer(request: IncomingMessage, response: ServerResponse, { userId }: Caller, path: string, troubles: DriveTroubles) {
    if (troubles.answersAfterMs) await setTimeout(troubles.answersAfterMs);
    const folder = join(this.root, troubles.isShared ? 'of-all' : `of-${encodeURIComponent(userId)}`);
    mkdirSync(folder, { recursive: true });
    // One file holds each path whole, so that none leads out of the folder.
    const name = `=${path.slice(PREFIX.length)}`;
    // A malformed one is refused here: no list could name it.
    decoded(name);
    if (name.includes('/') || name.length > LONGEST_NAME) throw badRequest('This is no name for a file.');
    if (request.method === 'GET' && name === '=') return answerJson(response, 200, { files: await listFiles(folder) });
    const file = join(folder, name);
    if (request.method === 'PUT') {
      const trouble = troubles.uploads.shift();
      if (trouble === 'full') {
        request.resume();
        throw new Refusal(507, 'There is no room left.');
      }
      const arrival = join(folder, `${ARRIVING}${++this.arrivals}`);
      try {
        // An upload that breaks off leaves the former file.
        await pipeline(request, createWriteStream(arrival));
        await rename(arrival, file);
      } finally {
        await rm(arrival, { force: true });
      }
      if (trouble === 'lost') throw new Refusal(504, 'The drive took too long.');
      if (trouble === 'unanswered') return;
      return answerJson(response, 200, {});
    }
    const found = await stat(file).catch(() => undefined);
    if (!found) throw new Refusal(404, 'There is no such file.');
    if (request.method === 'DELETE') {
      await rm(file);
      return answerJson(response, 200, {});
    }
    response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': found.size, 'cache-control': 'no-store' });
    await pipeline(createReadStream(file), response).catch(() => {});
  }
}

async function listFiles(folder: string) {
  const names = (await readdir(folder)).filter((name) => name.startsWith('='));
  return Promise.all(
    names.map(async (name) => {
      const { size, birthtimeMs, mtimeMs } = await stat(join(folder, name));
      return { path: decodeURIComponent(name.slice(1)), size, createdMs: birthtimeMs, modifiedMs: mtimeMs };
    }),
  );
}
