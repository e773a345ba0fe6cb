import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The exported web build; MIVRA_DIST names another folder. */
const DIST = process.env.MIVRA_DIST || fileURLToPath(new URL('../dist', import.meta.url));
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.ttf': 'font/ttf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
};

/** What the page is told of the server's addresses, by the name of the setting. */
const SERVICES = {
  server: '',
  graphql: '/graphql',
  media: '/media',
  'site-reader': '/api/sites/read',
  geocoder: '/places',
  'map-picture': '/maps/picture?lat={latitude}&amp;lon={longitude}&amp;zoom={zoom}&amp;width={width}&amp;height={height}',
  'map-page': '/maps',
  gifs: '/gifs',
};

/** Serves the exported web build as any host of static files would; every unknown address gives the page. */
export async function hostWebBuild(serverUrl: string, { cloudBackup = false } = {}) {
  const page = (await readFile(join(DIST, 'index.html'), 'utf8')).replace(
    '<head>',
    `<head>${Object.entries(SERVICES)
      .map(([name, path]) => `<meta name="mivra-${name}" content="${serverUrl}${path}">`)
      .join('')}${cloudBackup ? '<meta name="mivra-cloud-backup" content="1">' : ''}`,
  );
  const host = createServer(async (request, response) => {
    const path = normalize(decodeURIComponent(new URL(request.url ?? '/', 'http://host').pathname));
    const type = TYPES[extname(path)];
    const file = type && path !== '/index.html' ? await readFile(join(DIST, path)).catch(() => undefined) : undefined;
    if (file) response.writeHead(200, { 'content-type': type }).end(file);
    else if (type && path !== '/index.html') response.writeHead(404).end();
    else response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(page);
  });
  await new Promise<void>((done) => host.listen(0, '127.0.0.1', done));
  return {
    url: `http://127.0.0.1:${(host.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>((done) => {
        host.close(() => done());
        host.closeAllConnections();
      }),
  };
}
