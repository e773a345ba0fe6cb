import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { startServer } from './start';

const port = Number(process.env.MIVRA_SERVER_PORT || 4600);
const host = process.env.MIVRA_SERVER_HOST || '127.0.0.1';
const file = process.env.MIVRA_SERVER_DATA || '.data/server.db';

/** A LiveKit server for the calls, by its address, key and secret. */
function callPlace() {
  const { MIVRA_LIVEKIT_URL: url, MIVRA_LIVEKIT_KEY: key, MIVRA_LIVEKIT_SECRET: secret } = process.env;
  return url && key && secret ? { url, key, secret } : undefined;
}

async function main() {
  mkdirSync(dirname(file), { recursive: true });
  const server = await startServer({
    port,
    host,
    file,
    demoPassword: process.env.MIVRA_DEMO_PASSWORD || undefined,
    callPlace: callPlace(),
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
