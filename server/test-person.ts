import { randomUUID } from 'node:crypto';
import { SyncStreamConnectionMethod } from '@powersync/node';
import { type Push, Socket } from 'phoenix';
import { vi } from 'vitest';
import { WebSocket } from 'ws';
import { AppSchema } from '@/data/schema/schema';
import { databasePlatform } from '@/platform/storage/database.node';
import type { RunningServer } from './start';

type Json = Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: tests look into answers as they like
export type Answer = { status: number; body: any };

/** Machines can be slow: what is awaited may take its time. */
export const soon = <Result>(check: () => Result | Promise<Result>) => vi.waitFor(check, { timeout: 30_000, interval: 20 });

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
  // A file of its own: tests that run side by side name their people's devices alike.
  const db = databasePlatform.open(`${randomUUID()}.db`, AppSchema);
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

/** What a joined topic received so far, and a way to push on it. */
export function joinTopic(socket: Socket, topic: string) {
  const channel = socket.channel(topic);
  const received: { event: string; payload: Answer['body'] }[] = [];
  channel.onMessage = (event: string | null, payload: unknown) => {
    if (event && !event.startsWith('phx_') && !event.startsWith('chan_')) received.push({ event, payload });
    return payload;
  };
  const answered = (push: Push) =>
    new Promise<Answer['body']>((done, failed) =>
      push
        .receive('ok', done)
        .receive('error', failed)
        .receive('timeout', () => failed(new Error('timeout'))),
    );
  return {
    channel,
    joined: answered(channel.join()),
    push: (event: string, payload: object = {}, timeout = 5000) => answered(channel.push(event, payload, timeout)),
    got: (event: string) => received.filter((entry) => entry.event === event).map((entry) => entry.payload),
    received,
  };
}

export type Joined = ReturnType<typeof joinTopic>;

/** The channel client as the app uses it, with the topics that every signed-in device joins. */
export async function goOnline(server: RunningServer, person: TestPerson) {
  const socket = new Socket(`${server.url.replace('http', 'ws')}/socket`, {
    transport: WebSocket,
    params: { token: person.token, device_id: person.deviceId },
    reconnectAfterMs: () => 50,
    rejoinAfterMs: () => 50,
  });
  socket.connect();
  const join = (topic: string) => joinTopic(socket, topic);
  const [inbox, presence, sync] = [join(`inbox:${person.id}`), join(`user_presence:${person.id}`), join(`device_sync:${person.deviceId}`)];
  await Promise.all([inbox.joined, presence.joined, sync.joined]);
  return {
    socket,
    inbox,
    presence,
    sync,
    open: (id: string) => join(`conversation:${id}`),
    leave: () => new Promise<void>((done) => socket.disconnect(done)),
  };
}
