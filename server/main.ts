import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Entrances } from './links/add-page';
import { startServer } from './start';

const port = Number(process.env.MIVRA_SERVER_PORT || 4600);
const host = process.env.MIVRA_SERVER_HOST || '127.0.0.1';
const file = process.env.MIVRA_SERVER_DATA || '.data/server.db';

/** A LiveKit server for the calls, by its address, key and secret. */
function callServer() {
  const { MIVRA_LIVEKIT_URL: url, MIVRA_LIVEKIT_KEY: key, MIVRA_LIVEKIT_SECRET: secret } = process.env;
  return url && key && secret ? { url, key, secret } : undefined;
}

/** Where a link to somebody leads beside the app, and what lets phones open it there. */
function entrances(): Entrances {
  const { MIVRA_CLIENT_URL: webClient, MIVRA_ANDROID_CERTIFICATES, MIVRA_APPLE_TEAM: appleTeam } = process.env;
  if (webClient && !/^https?:\/\//i.test(webClient)) throw new Error('MIVRA_CLIENT_URL has to begin with http:// or https://');
  return { webClient, androidCertificates: MIVRA_ANDROID_CERTIFICATES?.split(/[\s,]+/).filter(Boolean), appleTeam };
}

async function main() {
  mkdirSync(dirname(file), { recursive: true });
  const server = await startServer({
    port,
    host,
    file,
    demoPassword: process.env.MIVRA_DEMO_PASSWORD || undefined,
    callServer: callServer(),
    entrances: entrances(),
  });
  console.log(`Mivra's server listens on ${server.url}`);
  for (const person of server.people)
    console.log(`account ${person.email}, password ${person.password} (${person.firstName} ${person.lastName})`);
  const stop = () => void server.close().then(() => process.exit(0));
  process.on('SIGINT', stop);
  process.on('SIGTERM', stop);
}

main().catch((failure: NodeJS.ErrnoException) => {
  if (failure.code === 'EADDRINUSE')
    console.error(`Port ${port} is taken. Stop the program that uses it, or set MIVRA_SERVER_PORT to another one.`);
  else console.error('The server could not start:', failure.message);
  process.exit(1);
});
