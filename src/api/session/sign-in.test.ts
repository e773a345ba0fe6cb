/*
 * Runs sign-in, token refresh, the stored record and the clearing of the device against a real
 * server started in this process, and replaces the clock, the network or a store just where a case
 * needs it. Helpers sign a person in by the order that the code needs: the device is prepared
 * first, then the session is stored. Before each test the server address is set back and the vault
 * emptied. The database, the caches, the registered clearing steps and the state inside the
 * modules carry over from one test to the next, so a test that leaves clearing unfinished has to
 * settle it itself.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { eq } from 'drizzle-orm';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ChatConversation } from '@/chat/chat-message';
import type { UserSession } from '@/chat/user-data';
import { getPowerSyncInstance, PowerSyncManager } from '@/data/power-sync-manager';
import { messages } from '@/data/schema/messages';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { apiUrl, settings } from '@/platform/basics/settings';
import { keyValue } from '@/platform/storage/key-value';
import { secrets } from '@/platform/storage/secrets';
import { vault } from '@/platform/storage/vault';
import { alerts } from '@/platform/system/alerts';
import { type RunningServer, startServer } from '../../../server/start';
import { useNotificationsStore } from '../notifications/notifications-store';
import { getConversationSnapshot, setConversationSnapshot } from '../queries/snapshot-cache';
import { queryClient } from '../query-client';
import { apiClient } from '../requests/api-client';
import { isUnanswered } from '../requests/unanswered';
import { signInAsGuest, signInWithPassword, UNREACHABLE } from './auth-requests';
import { getAuthToken, saveAuthToken } from './auth-token';
import { performLocalLogout, resumeLogout } from './end-session';
import { lastPerson } from './last-person';
import { oweClearing, prepareDeviceFor, settleOwedClearing } from './personal-data';
import { readSession, retrieveUserSessionWithStatus, storeUserSession } from './session';
import { ensureToken, isTokenRefreshing, renewRefusedToken, triggerTokenRefresh } from './token-refresh';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

let server: RunningServer;
/**
 * Taken before a test puts its own function in place, so that held or blocked requests can still
 * reach the server and the original can be put back.
 */
const realFetch = globalThis.fetch;

beforeAll(async () => {
  // Port 0 lets the system choose a free one; the tests learn it from `server.url`.
  server = await startServer({ port: 0 });
});
afterAll(() => server.close());

beforeEach(async () => {
  // Some tests end with the address of a closed server, so each one starts by setting it again.
  settings.serverUrl = server.url;
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  await vault.clear();
});
afterEach(() => {
  // Tests also assign `globalThis.fetch` directly, and `restoreAllMocks` undoes spies, not
  // assignments.
  globalThis.fetch = realFetch;
  vi.restoreAllMocks();
});

/**
 * The local logout returns before the device is empty. A test that counts what is left has to wait
 * for the clearing as well.
 */
async function signOut() {
  await performLocalLogout();
  return settleOwedClearing();
}

const personOf = (index: number) => server.people[index] ?? expect.fail('the server has three people');

/**
 * When the preparation rejects, nothing is stored, and so somebody else stays out while the last
 * person's data is still there.
 */
async function enter(session: UserSession) {
  await prepareDeviceFor(session.user._id);
  await storeUserSession(session);
  return session;
}
/**
 * Doesn't sign out whoever was there before: the same index twice is a return after an expired
 * session, another index is a change of person.
 */
const signIn = async (index = 0) => enter(await signInWithPassword(personOf(index).email, personOf(index).password));

describe('signing in', () => {
  it('gives a session that later requests carry', async () => {
    const { email, password, id } = personOf(0);
    // Spaces around the address must not keep the person out.
    const session = await enter(await signInWithPassword(`  ${email} `, password));
    expect(session.user._id).toBe(id);
    expect(await readSession()).toEqual(session);
    expect(await getAuthToken()).toBe(session.token);
    // The caller's own header is worthless, so a 200 shows that the client sent the session's
    // token in its place.
    const { status } = await apiClient.get(`${apiUrl()}/powersync/token`, { headers: { Authorization: 'Bearer nonsense' } });
    expect(status).toBe(200);
    expect((await signInAsGuest()).user.accessRole).toBe('guest');
  });

  // Each row gives the answer's status, type and body, then the expected message and reported
  // status. A 200 that carries a web page is no answer at all, hence status 0, whereas a 500 keeps
  // its number.
  it.each([
    ['its own words', 401, 'application/json', '{"error":"This account is closed."}', 'This account is closed.', 401],
    ['a page in place of an answer', 500, 'text/html', '<h1>Oh no</h1>', 'Request failed (500)', 500],
    ["a network's own sign-in page", 200, 'text/html', '<h1>Free WiFi</h1>', UNREACHABLE, 0],
  ])('explains a refusal: %s', async (_, status, type, body, message, reported) => {
    const other = createServer((_request, response) => response.writeHead(status, { 'content-type': type }).end(body));
    // The port is known once the server listens, so the address can't be put together earlier.
    await new Promise<void>((done) => other.listen(0, '127.0.0.1', done));
    settings.serverUrl = `http://127.0.0.1:${(other.address() as AddressInfo).port}`;
    await expect(signInWithPassword('a@b.example', 'secret')).rejects.toMatchObject({ message, status: reported });
    // With the server gone, the same address refuses the connection, which must read like the
    // network's own page: unreachable, status 0.
    await new Promise((done) => other.close(done));
    await expect(signInWithPassword('a@b.example', 'secret')).rejects.toMatchObject({ message: UNREACHABLE, status: 0 });
  });

  it('refuses a wrong password', async () => {
    await expect(signInWithPassword(personOf(0).email, 'guessed')).rejects.toMatchObject({ status: 401 });
  });
});

describe('refreshing the token', () => {
  let refreshed: string[];
  let stop: () => void;
  beforeEach(() => {
    refreshed = [];
    // The event is sent after the new token was stored, so this list counts refreshes that took
    // effect, not requests.
    stop = events.on('tokenRefreshed', ({ token }) => refreshed.push(token));
  });
  // A listener left behind would push into the same variable during the next test, and one refresh
  // would count twice.
  afterEach(() => stop());

  /** Lets the server answer a refresh, and holds the answer back until `release` is called. */
  function holdAnswers() {
    let release = () => {};
    const gate = new Promise<void>((open) => {
      release = open;
    });
    const fetched = vi.fn(async (...request: Parameters<typeof fetch>) => {
      // The server has done its part before the wait begins. A new token therefore exists there
      // while the device doesn't know it yet, which is the gap the tests below act in.
      const answer = await realFetch(...request);
      await gate;
      return answer;
    });
    globalThis.fetch = fetched;
    // The promise runs its function at once, so `release` is already the real one here and no
    // longer the empty function.
    return { release, fetched };
  }

  it.each([
    ['right', 0],
    ['an hour fast', HOUR_MS],
    ['an hour slow', -HOUR_MS],
    ['two days slow', -48 * HOUR_MS],
    ['a year fast', 8760 * HOUR_MS],
  ])('a clock that is %s measures how long a token has lived', async (_, offset) => {
    let passed = 0;
    const start = Date.now();
    // The clock stands still except for `passed`, which the loops below assign directly to move it
    // on.
    vi.spyOn(clock, 'now').mockImplementation(() => start + offset + passed);
    const fetched = vi.spyOn(globalThis, 'fetch');
    await signIn();
    // Forgets the request of the sign-in itself, so that the count starts at zero.
    fetched.mockClear();
    // With a token made for an hour, 50 minutes leave 10, more than the margin of 5, so no request
    // is due. The first two checks fall within the minute in which a new token counts as valid
    // anyway.
    for (passed of [0, 1000, 50 * MINUTE_MS]) expect(await ensureToken()).toBe('valid');
    expect(fetched).not.toHaveBeenCalled();
    // What several devices keep to is over at the same time on all of them.
    expect(Math.abs(clock.shared() - start - passed)).toBeLessThan(MINUTE_MS);
    // The next one is as good as new.
    for (passed of [56 * MINUTE_MS, 57 * MINUTE_MS, 110 * MINUTE_MS]) expect(await ensureToken()).toBe('valid');
    // At 56 minutes an hour's token has 4 left and is replaced. At 110 its successor is 54 minutes
    // old and has 6 left, so one request serves all three checks.
    expect(fetched).toHaveBeenCalledTimes(1);
  });

  it('a refused request is sent again under a new token, once', async () => {
    await signIn();
    const ask = () => apiClient.get(`${apiUrl()}/powersync/token`);
    // By its age the token is still good on the device, so the renewal has to come from the
    // server's refusal.
    server.controls.expireTokens();
    expect((await Promise.all([ask(), ask(), ask()])).map(({ status }) => status)).toEqual([200, 200, 200]);
    expect(refreshed).toHaveLength(1);
    // Where no token is taken, new ones don't help.
    const refusal = { status: 401, statusText: '', headers: {}, text: '{}' };
    const send = vi.spyOn(apiClient, 'send').mockResolvedValue(refusal);
    // The token in use came of a renewal and is kept for a minute, so five refusals in a row may
    // add one refresh at most.
    for (let i = 0; i < 5; i++) await expect(ask()).rejects.toThrow('401');
    send.mockRestore();
    expect(refreshed.length).toBeLessThanOrEqual(2);
  });

  it('an ended session is told once, and not to somebody who has signed out', async () => {
    const shown = vi.spyOn(alerts, 'show').mockImplementation(() => {});
    const ended: unknown[] = [];
    const stop = events.on('token', (token) => ended.push(token));
    const session = await signIn();
    // Ends the session on the server alone; the device still holds its record and finds out by
    // being refused.
    await apiClient.post(`${apiUrl()}/auth/logout`, {});
    const ask = () => apiClient.get(`${apiUrl()}/powersync/token`).catch(({ response }) => response?.status);
    expect(await Promise.all([ask(), ask()])).toEqual([401, 401]);
    expect(shown.mock.calls.map(([title]) => title)).toEqual(['Your session has ended. Please log back in to continue.']);
    // Presses the alert's first button. The optional calls would pass over a missing one in
    // silence, but then the wait below fails.
    shown.mock.calls[0]?.[2]?.[0]?.onPress?.();
    await vi.waitFor(() => expect(ended).toEqual([null]));
    // The next start asks once more: a guest has no other way back.
    expect(await readSession()).toEqual(session);
    await ask();
    expect(shown).toHaveBeenCalledTimes(1);
    stop();
  });

  it('sends one request for all who ask, and stores its token for the next request', async () => {
    const before = await signIn();
    const { release, fetched } = holdAnswers();
    // The last of the three finds the token less than a minute old and needs no request of its
    // own.
    const asked = Promise.all([triggerTokenRefresh(true), triggerTokenRefresh(), ensureToken()]);
    await vi.waitFor(() => expect(fetched).toHaveBeenCalled());
    expect(isTokenRefreshing()).toBe(true);
    release();
    expect(await asked).toEqual([true, true, 'valid']);
    expect(fetched).toHaveBeenCalledTimes(1);
    expect(isTokenRefreshing()).toBe(false);
    const after = await readSession();
    expect(refreshed).toEqual([after?.token]);
    // A refresh changes the token and nothing else: the user and the refresh token stay as they
    // were.
    expect(after).toEqual({ ...before, token: expect.not.stringContaining(before.token) });
    expect(await getAuthToken()).toBe(after?.token);
  });

  it('tells a final refusal from a server that is down, and signs nobody out by itself', async () => {
    const session = await signIn();
    await apiClient.post(`${apiUrl()}/auth/logout`, {});
    // Makes the token look an hour old, so that `ensureToken` has to ask the server.
    vi.spyOn(clock, 'now').mockReturnValue(Date.now() + HOUR_MS);
    settings.serverUrl = 'http://127.0.0.1:1';
    expect(await ensureToken()).toBe('unreachable');
    settings.serverUrl = server.url;
    expect(await ensureToken()).toBe('refused');
    expect(refreshed).toEqual([]);
    // Even a final refusal leaves the record in place, since signing out is up to the caller.
    expect(await readSession()).toEqual(session);
  });

  it("a network's own page in place of the answer says nothing about the session", async () => {
    await signIn();
    vi.spyOn(clock, 'now').mockReturnValue(Date.now() + HOUR_MS);
    // A body can be read once, so each request needs a response of its own. Taken for the
    // server's, a 403 would be final, as are the statuses from 400 to 499 except 408, 425 and 429.
    const page = () => new Response('<h1>Blocked by your school</h1>', { status: 403, headers: { 'content-type': 'text/html' } });
    globalThis.fetch = vi.fn(async () => page());
    expect(await ensureToken()).toBe('unreachable');
    globalThis.fetch = realFetch;
    expect(await ensureToken()).toBe('valid');
    const send = vi.spyOn(apiClient, 'send').mockResolvedValue({ status: 403, statusText: '', headers: {}, text: await page().text() });
    const failure = await apiClient.put(`${apiUrl()}/participants/x`, {}).catch((reason) => reason);
    expect([failure.message, isUnanswered(failure)]).toEqual([UNREACHABLE, true]);
    send.mockRestore();
  });

  it('a refused token is renewed also while its age is being looked at', async () => {
    const { token } = await signIn();
    // Not awaited on purpose: this check looks at the age alone and would call the token valid,
    // and the renewal may join it. It must then notice that the token is unchanged and run again
    // by force.
    const check = triggerTokenRefresh();
    expect(await renewRefusedToken(token)).toBe('valid');
    expect(await check).toBe(true);
    expect(refreshed).toHaveLength(1);
    expect((await readSession())?.token).not.toBe(token);
  });

  it('a sign-out meanwhile stands, and so does a new sign-in', async () => {
    await signIn();
    const { release, fetched } = holdAnswers();
    const refresh = triggerTokenRefresh(true);
    await vi.waitFor(() => expect(fetched).toHaveBeenCalled());
    await signOut();
    release();
    // `replaceToken` finds no record with the refresh token it was asked for, so the late answer
    // is dropped.
    expect(await refresh).toBe(false);
    expect(await retrieveUserSessionWithStatus()).toEqual({ session: null });

    await signIn();
    const second = holdAnswers();
    const overtaken = triggerTokenRefresh(true);
    await vi.waitFor(() => expect(second.fetched).toHaveBeenCalled());
    // Lets the next sign-in through, while the refresh already sent still waits at its gate.
    globalThis.fetch = realFetch;
    const next = await signIn(1);
    second.release();
    // Its result isn't checked: it says valid because a session exists, though not the one it was
    // started for.
    await overtaken;
    expect(await readSession()).toEqual(next);
    expect(refreshed).toEqual([]);
  });
});

describe('the stored session', () => {
  const stored = (user: object | undefined) => JSON.stringify({ token: 't', refreshToken: 'r', user });
  // The name User marks a placeholder only when no id comes with it. A row that isn't kept must
  // lose both the record and the copy of the token.
  it.each([
    ['a user with only an alias', stored({ alias: 'mara' }), true],
    ['somebody really called User', stored({ firstName: 'User', _id: '1' }), true],
    ['a placeholder', stored({ firstName: 'User' }), false],
    ['a user without any name', stored({ _id: '1', firstName: '', lastName: '', alias: '' }), false],
    ['no user', stored(undefined), false],
    ['half a record', '{"token":"t"', false],
  ])('%s', async (_, text, isKept) => {
    // Has to be the same key as in `session.ts`, or the record wouldn't be found.
    await vault.write('user_session_prod', text);
    await saveAuthToken('t');
    expect(await retrieveUserSessionWithStatus()).toEqual({ session: isKept ? text : null });
    expect(await vault.read('user_session_prod')).toBe(isKept ? text : null);
    expect(await getAuthToken()).toBe(isKept ? 't' : null);
  });

  it('a locked store is not an empty one', async () => {
    await saveAuthToken('t');
    // Matched in lower case against the list of words for a locked store. The disk failure below
    // contains none of them, and so the token copy goes.
    const read = vi.spyOn(vault, 'read').mockRejectedValue(new Error('User not authenticated'));
    expect(await retrieveUserSessionWithStatus()).toMatchObject({ session: null, isLocked: true });
    expect(await ensureToken()).toBe('unreachable');
    expect(await getAuthToken()).toBe('t');
    read.mockRejectedValue(new Error('disk failure'));
    expect(await retrieveUserSessionWithStatus()).toMatchObject({ session: null, isLocked: false });
    expect(await getAuthToken()).toBeNull();
  });
});

describe('what stays on the device', () => {
  const { db } = getPowerSyncInstance();
  const IDENTITY = 'mivra-signal-identity';
  const conversation = { id: 'c1', name: 'Plans' } as ChatConversation;
  afterAll(() => PowerSyncManager.getInstance().getPowerSyncInstance().powerSync.close());

  async function leaveTraces() {
    await secrets.write(IDENTITY, 'identity', 'private');
    const time = '2026-01-01T00:00:00.000Z';
    await db
      .insert(messages)
      .values({ id: 'm1', content: 'secret', conversationId: 'c1', senderId: 'x', createdAt: time, updatedAt: time });
    setConversationSnapshot('c1', conversation);
    useNotificationsStore.getState().addNotification({ _id: 'n1', conversationId: 'c1' });
    queryClient.setQueryData(['conversation', 'c1'], conversation);
  }
  // Counts what is left in each of the five places that `leaveTraces` fills.
  const traces = async () => ({
    messages: (await db.select().from(messages).where(eq(messages.id, 'm1'))).length,
    snapshots: getConversationSnapshot('c1') ? 1 : 0,
    notifications: useNotificationsStore.getState().notifications.length,
    queries: queryClient.getQueryCache().getAll().length,
    keys: (await secrets.read(IDENTITY)) ? 1 : 0,
  });
  const NOTHING = { messages: 0, snapshots: 0, notifications: 0, queries: 0, keys: 0 };
  const EVERYTHING = { messages: 1, snapshots: 1, notifications: 1, queries: 1, keys: 1 };

  it('the same person finds everything after an expired session, and their keys after a sign-out; somebody else finds nothing', async () => {
    await signIn(0);
    await leaveTraces();
    await signIn(0);
    expect(await traces()).toEqual(EVERYTHING);
    await signOut();
    // The keys outlast a sign-out, for the same person may return; they go when somebody else
    // signs in.
    expect(await traces()).toEqual({ ...NOTHING, keys: 1 });
    await signIn(0);
    await leaveTraces();
    await signIn(1);
    expect(await traces()).toEqual(NOTHING);
  });

  it('leaves nothing on a full device either', async () => {
    await signIn(0);
    await leaveTraces();
    // The note of an owed clearing can't be written either, yet the clearing itself must still
    // take place.
    vi.spyOn(keyValue, 'write').mockRejectedValue(new Error('The disk is full'));
    await signOut();
    expect(await traces()).toEqual({ ...NOTHING, keys: 1 });
  });

  it('signs out also where a store removes nothing', async () => {
    await signIn(0);
    const told = vi.fn();
    const stop = events.on('token', told);
    // The record stays in the vault, so the sign-out has to be announced without its removal.
    for (const store of [keyValue, vault, secrets]) vi.spyOn(store, 'remove').mockRejectedValue(new Error('The disk is full'));
    await performLocalLogout();
    stop();
    expect(told.mock.calls).toEqual([[null]]);
    vi.restoreAllMocks();
    // What it has left isn't believed at the next start.
    await resumeLogout();
    expect(await readSession()).toBeNull();
    await settleOwedClearing();
  });

  it('signs out before the device is empty, and lets nobody in until it is, also when the app ended meanwhile', async () => {
    let release = () => {};
    const gate = new Promise<void>((open) => {
      release = open;
    });
    const told: unknown[] = [];
    const stop = events.on('token', (token) => told.push(token));
    await signIn(0);
    onClearPersonalData('test', () => gate);
    await leaveTraces();
    await performLocalLogout();
    expect([told, await readSession(), await lastPerson()]).toEqual([[null], null, null]);

    const entering = signIn(1);
    // That something doesn't happen can't be awaited, so a sign-in that fails to wait gets 100 ms
    // to give itself away.
    await new Promise((done) => setTimeout(done, 100));
    expect(await readSession()).toBeNull();
    release();
    expect(await entering).toEqual(await readSession());
    expect(await traces()).toEqual(NOTHING);

    await leaveTraces();
    // Leaves the clearing noted but not done, as when the app ended in between; `resumeLogout`
    // then plays the next start.
    await oweClearing();
    await resumeLogout();
    expect(await readSession()).toBeNull();
    await settleOwedClearing();
    expect(await traces()).toEqual({ ...NOTHING, keys: 1 });
    onClearPersonalData('test', () => {});
    stop();
  });

  it('a step that fails is done at the next start, and keeps somebody else out until then', async () => {
    let isBroken = false;
    const step = vi.fn(() => {
      if (isBroken) throw new Error('no access');
    });
    onClearPersonalData('test', step);
    await signIn(0);
    isBroken = true;
    await signOut();
    // The sign-out went through despite the failing step; the debt shows when somebody else wants
    // in.
    await expect(signIn(1)).rejects.toThrow("Couldn't remove the last person's data");
    isBroken = false;
    step.mockClear();
    await settleOwedClearing();
    await settleOwedClearing();
    // The first call does the owed step, and the second finds nothing owed.
    expect(step).toHaveBeenCalledTimes(1);
    const next = await signIn(1);
    expect(await readSession()).toEqual(next);
    expect(await keyValue.read('mivra-owed-clearing')).toBeNull();
    onClearPersonalData('test', () => {});
  });
});
