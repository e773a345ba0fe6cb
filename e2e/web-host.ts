import { readFile } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';

/** The exported builds; MIVRA_DIST names another folder. */
export const DIST = process.env.MIVRA_DIST || fileURLToPath(new URL('../dist', import.meta.url));
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.ttf': 'font/ttf',
  '.woff2': 'font/woff2',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
};

/** What a build is told of its installation: where the server and the services are that it stands in for. */
export const settingsFor = (
  serverUrl: string,
  { cloudBackup = false, notificationService = Boolean(process.env.MIVRA_NOTIFICATIONS) } = {},
): Record<string, string> => ({
  'mivra-server': serverUrl,
  'mivra-graphql': `${serverUrl}/graphql`,
  'mivra-media': `${serverUrl}/media`,
  'mivra-site-reader': `${serverUrl}/api/sites/read`,
  'mivra-geocoder': `${serverUrl}/places`,
  'mivra-map-picture': `${serverUrl}/maps/picture?lat={latitude}&lon={longitude}&zoom={zoom}&width={width}&height={height}`,
  'mivra-map-page': `${serverUrl}/maps`,
  'mivra-gifs': `${serverUrl}/gifs`,
  'mivra-gif-files': 'https://gifs.example https://files.example',
  ...(cloudBackup && { 'mivra-cloud-backup': '1' }),
  ...(notificationService && { 'mivra-notifications': '1' }),
});

/** What hosts make smaller on its way; pictures and the like are small already. */
const isLoose = (type: string) => /text|json|wasm|ttf|svg/.test(type);

/**
 * Serves the exported web build as any host of static files would; every unknown address gives the page. Over the line of this machine
 * nothing is gained by making files smaller, so that has to be asked for.
 */
export async function hostWebBuild(
  serverUrl: string,
  options: { cloudBackup?: boolean; notificationService?: boolean; compresses?: boolean } = {},
) {
  const small = new Map<string, Buffer>();
  const send = (response: ServerResponse, type: string, path: string, content: Buffer | string) => {
    if (!options.compresses || !isLoose(type)) return response.writeHead(200, { 'content-type': type }).end(content);
    const packed = small.get(path) ?? gzipSync(content);
    small.set(path, packed);
    return response.writeHead(200, { 'content-type': type, 'content-encoding': 'gzip', 'content-length': packed.length }).end(packed);
  };
  const page = (await readFile(join(DIST, 'index.html'), 'utf8')).replace(
    '<head>',
    () =>
      `<head>${Object.entries(settingsFor(serverUrl, options))
        .map(([name, value]) => `<meta name="${name}" content="${value.replaceAll('&', '&amp;')}">`)
        .join('')}`,
  );
  const host = createServer(async (request, response) => {
    const path = normalize(decodeURIComponent(new URL(request.url ?? '/', 'http://host').pathname));
    const type = TYPES[extname(path)];
    const file = type && path !== '/index.html' ? await readFile(join(DIST, path)).catch(() => undefined) : undefined;
    // The build names its files by what is in them, so that a browser keeps them, and what it has made of the scripts.
    if (file && /^\/(_expo|assets)\//.test(path)) response.setHeader('cache-control', 'public, max-age=31536000, immutable');
    if (file && type) send(response, type, path, file);
    else if (type && path !== '/index.html') response.writeHead(404).end();
    else send(response, 'text/html; charset=utf-8', '/', page);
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
