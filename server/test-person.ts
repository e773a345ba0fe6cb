import { SyncStreamConnectionMethod } from '@powersync/node';
import { AppSchema } from '@/data/schema/schema';
import { databasePlatform } from '@/platform/database.node';
import type { RunningServer } from './start';

type Json = Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: tests look into answers as they like
export type Answer = { status: number; body: any };

/** Somebody's signed-in device, as tests of the server use it: over the network only. */
export async function signIn(server: RunningServer, email: string | undefined, deviceId: string) {
  const password = server.people.find((person) => person.email === email)?.password;
  const session = await request(server, 'POST', `/api/public/auth/${email ? 'login' : 'guest'}`, { email, password, deviceId });
  const { token, refreshToken, user } = session.body;
  const ask = (method: string, path: string, body?: Json) => request(server, method, path, body, token);
  return { id: user._id as string, deviceId, token: token as string, refreshToken: refreshToken as string, user, ask };
}

export type TestPerson = Awaited<ReturnType<typeof signIn>>;

export async function request(server: RunningServer, method: string, path: string, body?: Json, token?: string): Promise<Answer> {
  const response = await fetch(server.url + path, {
    method,
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: body && JSON.stringify(body),
  });
  const text = await response.text();
  return { status: response.status, body: response.headers.get('content-type')?.includes('json') ? JSON.parse(text) : text };
}

/** The client's own database, filled by the server. What is written locally goes nowhere. */
export async function openSynced(person: TestPerson) {
  const db = databasePlatform.open(`${person.deviceId}.db`, AppSchema);
  await db.connect(
    {
      fetchCredentials: async () => (await person.ask('GET', '/api/powersync/token')).body,
      uploadData: async (database) => (await database.getCrudBatch())?.complete(),
    },
    { connectionMethod: SyncStreamConnectionMethod.HTTP, retryDelayMs: 50, crudUploadThrottleMs: 10 },
  );
  await db.waitForFirstSync();
  return db;
}
