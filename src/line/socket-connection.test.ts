/*
 * Runs `SocketConnection` against a real server that all the tests share, with a newly signed-in
 * device for each test. `inputs` stands in for the provider's values: `set` merges a change into
 * them and hands them over, and a renewed token comes back the same way. Nothing connects before a
 * test's first `set`, since `start` runs while the connection's own token is still empty. Losing a
 * condition shows in the state at once, whereas connecting takes a round trip to the server and is
 * waited for with `becomes`.
 */
import type { Socket } from 'phoenix';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { readSession } from '@/api/session/session';
import { DeviceRepository } from '@/data/people/device-repository';
import { appState } from '@/platform/app/app-state.node';
import { stayInUse } from '@/platform/app/in-use';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { settings } from '@/platform/basics/settings';
import { network } from '@/platform/network/network.node';
import { type RunningServer, startServer } from '../../server/start';
import { type SignedInDevice, signedInDevice } from '../../test/signed-in-device';
import { ask, REPLY_MS } from './ask';
import { SocketConnection, type SocketInputs } from './socket-connection';
import { topicsOf } from './topic-registry';

let server: RunningServer;
let device: SignedInDevice;
let connection: SocketConnection;
let inputs: SocketInputs;
let stop: () => void;

beforeAll(async () => {
  server = await startServer();
  settings.serverUrl = server.url;
});
afterAll(() => server.close());

beforeEach(async () => {
  for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {});
  device = await signedInDevice(server, server.people[0]?.email ?? '', `socket-${Date.now()}`);
  const token = (await device.on(readSession))?.token ?? '';
  inputs = { token, userId: device.userId, isSyncing: true, devices: new DeviceRepository(device.db) };
  // The token takes the same way round as in the app: `renew` puts it into `inputs`, and since it
  // differs from the one the socket was opened with, `reconcile` replaces that socket.
  connection = new SocketConnection((token) => set({ token }));
  stop = device.on(connection.start);
});
afterEach(async () => {
  stop();
  await device.close();
  // A test that fails between switching to fake timers and back would otherwise leave them to the
  // next one.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * `set({})` changes nothing in `inputs` but still hands them over, which is how each test opens
 * its first socket.
 */
function set(change: Partial<SocketInputs>) {
  inputs = { ...inputs, ...change };
  device.on(() => connection.setInputs(inputs));
}
const becomes = (connectionStatus: string) =>
  vi.waitFor(() => expect(connection.getState()).toMatchObject({ connectionStatus, isConnected: connectionStatus === 'connected' }), 5000);

test('a socket is held only while every condition holds, and the device is registered before anybody joins a topic', async () => {
  set({});
  await becomes('connected');
  // No waiting is needed here: `opened` reports 'connected' only after `ensureDeviceRow` has
  // finished.
  expect(await device.powerSync.getAll('SELECT device_id, user_id FROM devices')).toEqual([
    { device_id: device.deviceId, user_id: device.userId },
  ]);
  const { token } = inputs;
  const conditions: [goes: () => void, returns: () => void][] = [
    [() => set({ isSyncing: false }), () => set({ isSyncing: true })],
    [() => set({ token: '' }), () => set({ token })],
    [() => network.goes('offline'), () => device.on(() => network.goes('online'))],
  ];
  for (const [goes, returns] of conditions) {
    // Taken before the condition goes, because the state holds null afterwards. The old socket
    // must still be closed once the new one is connected, or one person would hold two.
    const { socket } = connection.getState();
    goes();
    expect(connection.getState()).toMatchObject({ socket: null, connectionStatus: 'disconnected' });
    returns();
    await becomes('connected');
    expect(socket?.isConnected()).toBe(false);
  }
});

test('whoever sends over a socket that another one has replaced hears of it at once', async () => {
  set({});
  await becomes('connected');
  const topics = topicsOf(connection.getState().socket as Socket);
  const name = `inbox:${device.userId}`;
  const held = topics.lend(name);
  expect(await held.joined()).toMatchObject({ status: 'ok' });
  // Both steps are needed: with the same token and person, `reconcile` keeps the opening it has,
  // so only the step through `false` brings a new socket.
  set({ isSyncing: false });
  set({ isSyncing: true });
  await becomes('connected');
  const began = Date.now();
  const late = [ask(held.channel, 'ping', {}), held.push('ping'), topics.lend(`call:${device.userId}`).joined()];
  expect(await Promise.all(late)).toEqual(late.map(() => ({ status: 'timeout' })));
  // A 'timeout' would also come from waiting out the full 5000 ms. Staying below 2500 ms shows
  // that nobody waited.
  expect(Date.now() - began).toBeLessThan(REPLY_MS / 2);
});

test('a connection that has outlived its token is renewed as soon as something is refused over it', async () => {
  set({});
  await becomes('connected');
  const { token } = inputs;
  // Looks the socket up on each call, since the renewed token brings another one and the topics of
  // the first have ended by then.
  const inbox = () => topicsOf(connection.getState().socket as Socket).lend(`inbox:${device.userId}`);
  const held = inbox();
  await held.joined();
  // What a contact has written doesn't count as a refusal.
  const renewed = vi.fn();
  const stopHearing = events.on('tokenRefreshed', renewed);
  const written = [null, null, 'conversation:chat', 'new:local_message', { response: { code: 'AUTH_REQUIRED' } }];
  const socket = connection.getState().socket as unknown as { onConnMessage(message: { data: string }): void };
  // The payload carries the code of a refusal, but the event isn't `phx_reply`, so
  // `isTokenRefusal` has to pass over it.
  device.on(() => socket.onConnMessage({ data: JSON.stringify(written) }));
  await new Promise((done) => setTimeout(done, 300));
  stopHearing();
  expect(renewed).not.toHaveBeenCalled();

  server.controls.expireTokens();
  // The same answer is read twice: the push gets it as its reply, and the socket's `onMessage`
  // takes it as the sign to renew the token.
  expect(await held.push('ping')).toMatchObject({ status: 'error', response: { code: 'AUTH_REQUIRED' } });
  await vi.waitFor(() => expect(inputs.token).not.toBe(token), 5000);
  await becomes('connected');
  expect(await inbox().joined()).toMatchObject({ status: 'ok' });
});

test('a short look at another app keeps the socket, a long one ends it until work is under way', async () => {
  set({});
  await becomes('connected');
  const { socket } = connection.getState();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  appState.becomes('background');
  vi.advanceTimersByTime(14_999);
  appState.becomes('active');
  // Adds up to 15,999 ms since the app was left, so a countdown that the return had failed to
  // cancel would have ended the socket by now.
  vi.advanceTimersByTime(1000);
  const release = stayInUse();
  appState.becomes('background');
  vi.advanceTimersByTime(60_000);
  expect(connection.getState().socket).toBe(socket);
  // The app has been away for a minute already, so the socket ends with the work that held it,
  // without another delay.
  release();
  expect(connection.getState()).toMatchObject({ socket: null, connectionStatus: 'disconnected' });
  vi.useRealTimers();
  const end = device.on(stayInUse);
  await becomes('connected');
  end();
  expect(connection.getState()).toMatchObject({ socket: null, connectionStatus: 'disconnected' });
  device.on(() => appState.becomes('active'));
  await becomes('connected');
});

test('whose phone has slept through the end of a socket gets a new one at once', async () => {
  set({});
  await becomes('connected');
  const { socket } = connection.getState();
  device.on(() => appState.becomes('background'));
  // Only the clock moves on and no timer fires, as on a phone that was asleep. The return itself
  // has to notice how long it was.
  const now = vi.spyOn(clock, 'now').mockReturnValue(Date.now() + 15_000);
  device.on(() => appState.becomes('active'));
  now.mockRestore();
  expect(connection.getState().socket).not.toBe(socket);
  await becomes('connected');
});

test('after a drop it comes back by itself, also when the server takes the token no more', async () => {
  set({});
  await becomes('connected');
  const { socket } = connection.getState();
  server.controls.dropSockets();
  await becomes('disconnected');
  await becomes('connected');
  // After a mere drop the channel client reconnects by itself, so the opening and its socket stay
  // the same.
  expect(connection.getState().socket).toBe(socket);

  const { token } = inputs;
  server.controls.expireTokens();
  // The drop counts as the first refusal. The client's next try, a second later and with the same
  // token, is turned away and counts as the second, at which `checkToken` renews the token even if
  // the device's clock still finds it good.
  server.controls.dropSockets();
  await becomes('disconnected');
  await vi.waitFor(() => expect(inputs.token).not.toBe(token), 5000);
  await becomes('connected');
});
