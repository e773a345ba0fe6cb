import { randomBytes } from 'node:crypto';
import { createReadStream, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { access, rename, rm, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { Refusal } from '../rest/refusal';
import type { Store } from '../store/store';

/** Browsers may show these. Anything else that somebody uploaded is a download, whatever it calls itself. */
const SHOWN = /^(image\/(avif|bmp|gif|jpeg|png|webp)|video\/(mp4|ogg|quicktime|webm)|audio\/[\w.+-]+)$/;
const PREFIX = '/media/';
const ARRIVING = '.arriving-';

type StoredFile = { name: string; type: string; size: number };

/** What people have uploaded. Whoever knows a file's name may fetch it, so nobody can guess one. */
export class StoredFiles {
  constructor(
    private readonly store: Store,
    private readonly folder: string,
  ) {
    mkdirSync(folder, { recursive: true });
    for (const name of readdirSync(folder)) if (name.startsWith(ARRIVING)) rmSync(join(folder, name));
  }

  /** Where an upload is written until it is whole. */
  newArrival = () => join(this.folder, ARRIVING + randomBytes(16).toString('hex'));

  /** Takes over what has arrived. Gives the name under which it is served. */
  async keep(arrival: string, type: string, userId: string): Promise<string> {
    const name = randomBytes(24).toString('base64url');
    const { size } = await stat(arrival);
    await rename(arrival, join(this.folder, name));
    this.store.insert('stored_files', { name, type, size, user_id: userId, created_at: new Date().toISOString() });
    return name;
  }

  drop = (arrival: string) => rm(arrival, { force: true });

  isAddress = (path: string) => path.startsWith(PREFIX);

  async serve(request: IncomingMessage, response: ServerResponse, path: string) {
    const name = path.slice(PREFIX.length);
    const file = this.store.get<StoredFile>('SELECT name, type, size FROM stored_files WHERE name = ?', name);
    const isThere =
      file &&
      (await access(join(this.folder, file.name)).then(
        () => true,
        () => false,
      ));
    if (!isThere || !['GET', 'HEAD'].includes(request.method ?? '')) throw new Refusal(404, 'There is no such file.');
    const isShown = SHOWN.test(file.type);
    response.setHeader('content-type', isShown ? file.type : 'application/octet-stream');
    response.setHeader('content-disposition', isShown ? 'inline' : 'attachment');
    response.setHeader('content-security-policy', "default-src 'none'; sandbox");
    response.setHeader('x-content-type-options', 'nosniff');
    response.setHeader('cache-control', 'private, max-age=31536000, immutable');
    response.setHeader('accept-ranges', 'bytes');

    const range = wantedRange(request.headers.range, file.size);
    if (range === 'outside') return response.writeHead(416, { 'content-range': `bytes */${file.size}` }).end();
    const { start, end } = range ?? { start: 0, end: file.size - 1 };
    response.setHeader('content-length', end - start + 1);
    if (range) response.writeHead(206, { 'content-range': `bytes ${start}-${end}/${file.size}` });
    else response.writeHead(200);
    if (request.method === 'HEAD' || file.size === 0) return response.end();
    // A player that closes the connection in the middle of a video is no failure.
    await pipeline(createReadStream(join(this.folder, file.name), { start, end }), response).catch(() => {});
  }
}

/** One range, as players ask for it; several at once are answered with the whole file. */
function wantedRange(header: string | undefined, size: number): { start: number; end: number } | 'outside' | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!from && !to) return undefined;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start > end ? 'outside' : { start, end };
}
