import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { signInWithPassword } from '@/api/session/auth-requests';
import { wait } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import type { TestPhone } from '@/platform/calls/native-calls.node';
import { type RunningServer, startServer } from '../../server/start';
import { request, signIn, soon, type TestPerson } from '../../server/test-person';
import type { IncomingCallInfo } from './call-records';

vi.mock('@/platform/calls/call-window', () => ({ callWindow: { take() {}, leave() {}, isTaken: async () => false } }));
const microphone = vi.hoisted(() => ({ status: 'granted' }));
// What is stored outlives the app.
const stored = vi.hoisted(() => new Map<string, string>());
vi.mock('@/platform/storage/key-value', () => ({
  keyValue: {
    read: async (key: string) => stored.get(key) ?? null,
    write: async (key: string, value: string) => void stored.set(key, value),
    remove: async (key: string) => void stored.delete(key),
  },
}));
vi.mock('@/platform/system/permissions', () => ({ permissions: { check: async () => microphone.status } }));

let server: RunningServer;
let caller: TestPerson;
let conversationId: string;
let session: Awaited<ReturnType<typeof signInWithPassword>>;

beforeAll(async () => {
  server = await startServer();
  settings.serverUrl = server.url;
  for (const kind of ['warn', 'error'] as const) vi.spyOn(console, kind).mockImplementation(() => {});
  const mara = server.people.find(({ email }) => email === 'mara@mivra.example');
  session = await signInWithPassword(mara?.email ?? '', mara?.password ?? '');
  caller = await signIn(server, 'jonas@mivra.example', 'jonas');
  const created = await caller.ask('POST', '/api/conversations', { type: 'direct', participants: [session.user._id] });
  conversationId = created.body.id;
});
afterAll(() => server.close());

const orders = (steps: string[]): string[][] =>
  steps.length < 2 ? [steps] : steps.flatMap((step) => orders(steps.filter((other) => other !== step)).map((rest) => [step, ...rest]));

/** The caller's own word comes from the server, over whatever road is open. */
async function play(kind: 'ios' | 'android', order: string[]) {
  // A fresh start of the app, with nothing in its memory.
  vi.resetModules();
  stored.clear();
  const { TestPhone: Phone } = await import('@/platform/calls/native-calls.node');
  const phone: TestPhone = new Phone(kind);
  (await import('@/platform/basics/settings')).settings.serverUrl = server.url;
  await (await import('@/api/session/session')).storeUserSession(session);
  const { followPhone } = await import('./follow-phone');
  const { receiveCallEvent, receiveRinging } = await import('./call-events');
  const { useCallStore } = await import('./call-store');
  const { hangUp } = await import('./call-control');

  const { body } = await caller.ask('POST', '/api/calls/initiate', { conversation_id: conversationId });
  const call: IncomingCallInfo = {
    callId: body.call_id,
    callerId: caller.id,
    callerName: 'Jonas',
    conversationId,
    roomName: body.room_name,
    hasVideo: false,
  };
  const steps: Record<string, () => unknown> = {
    start: followPhone,
    push: () => phone.push(call),
    channel: () => receiveRinging(call),
    answer: () => phone.answer(call),
    decline: () => phone.decline(call),
    cancel: async () => {
      await caller.ask('POST', `/api/calls/${call.callId}/end`);
      receiveCallEvent('cancelled', call);
    },
  };
  // Each begins while the one before is still under way.
  await Promise.all(order.map((step) => steps[step]?.()));
  await phone.settle();

  const { activeCallId, incomingCall, errorMessage } = useCallStore.getState();
  const atServer = await request(server, 'GET', `/api/calls/${call.callId}/token`, undefined, session.token);
  const found = {
    inApp: activeCallId === call.callId,
    isRinging: Boolean(incomingCall),
    atServer: atServer.status === 200,
    onPhone: kind === 'ios' ? phone.shown.has(call.callId) : activeCallId === call.callId,
    ...(errorMessage && { errorMessage }),
  };
  await hangUp();
  await caller.ask('POST', `/api/calls/${call.callId}/end`);
  expect(phone.isOverLockScreen, `the chats lie open after ${order.join(', ')}`).toBe(false);
  return found;
}

const ONE = { inApp: true, isRinging: false, atServer: true, onPhone: true };
const NONE = { inApp: false, isRinging: false, atServer: false, onPhone: false };

it.each(['ios', 'android'] as const)(
  'whatever order things are told in, %s ends with one call or none',
  async (kind) => {
    for (const order of orders(['start', 'push', 'channel', 'answer'])) expect(await play(kind, order), order.join(', ')).toEqual(ONE);
    for (const steps of [
      ['start', 'push', 'decline', 'answer'],
      ['start', 'push', 'cancel', 'answer'],
      ['start', 'push', 'decline', 'cancel'],
    ])
      for (const order of orders(steps)) {
        const found = await play(kind, order);
        expect(found, order.join(', ')).toEqual(found.inApp ? ONE : NONE);
      }
  },
  120_000,
);

it('says why a call that was answered on the phone itself can’t take place, and keeps nobody waiting for it', async () => {
  microphone.status = 'unavailable';
  const found = await play('ios', ['start', 'push', 'answer']);
  microphone.status = 'granted';
  expect(found).toEqual({ ...NONE, inApp: true, errorMessage: 'Microphone permission is required for calls' });
});

/** The app with nothing in its memory, for the same person. */
async function start() {
  vi.resetModules();
  (await import('@/platform/basics/settings')).settings.serverUrl = server.url;
  await (await import('@/api/session/session')).storeUserSession(session);
  return (await import('./call-store')).useCallStore;
}

it.each(['ios', 'android'] as const)('%s rings for a push only while its person is called', async (kind) => {
  const another = server.people.find(({ email }) => email === 'amina@mivra.example');
  const anothers = await signInWithPassword(another?.email ?? '', another?.password ?? '');
  for (const [what, signedIn, isOver, rings] of [
    ['a call', session, false, true],
    ['one that is over when the push comes', session, true, false],
    ['one for somebody who has signed out', null, false, false],
    ['one for somebody who was signed in before', anothers, false, false],
  ] as const) {
    const { body } = await caller.ask('POST', '/api/calls/initiate', { conversation_id: conversationId });
    const call = {
      callId: body.call_id,
      callerId: caller.id,
      callerName: 'Jonas',
      conversationId,
      roomName: body.room_name,
      hasVideo: false,
    };
    if (isOver) await caller.ask('POST', `/api/calls/${call.callId}/end`);
    const store = await start();
    const { removeUserSession, storeUserSession } = await import('@/api/session/session');
    await (signedIn ? storeUserSession(signedIn) : removeUserSession());
    const phone = new (await import('@/platform/calls/native-calls.node')).TestPhone(kind);
    await (await import('./follow-phone')).followPhone();
    if (kind === 'ios') phone.push(call);
    else await (await import('./call-events')).receiveCallPush({ type: 'voip_call', ...call });
    await phone.settle();
    expect([Boolean(store.getState().incomingCall), phone.shown.has(call.callId)], what).toEqual([rings, kind === 'ios' && rings]);
    await caller.ask('POST', `/api/calls/${call.callId}/end`);
  }
});

it('leaves a second call to the person’s other devices while somebody talks here', async () => {
  const store = await start();
  const { enterCall } = await import('./call-control');
  const { receiveRinging } = await import('./call-events');
  const talk = (await request(server, 'POST', '/api/calls/initiate', { conversation_id: conversationId }, session.token)).body;
  enterCall({ callId: talk.call_id, roomName: 'r', conversationId }, talk);
  const amina = await signIn(server, 'amina@mivra.example', 'amina');
  const chat = await amina.ask('POST', '/api/conversations', { type: 'direct', participants: [session.user._id] });
  const { body } = await amina.ask('POST', '/api/calls/initiate', { conversation_id: chat.body.id });
  await receiveRinging({ callId: body.call_id, roomName: 'r', conversationId: chat.body.id });
  expect(store.getState()).toMatchObject({ activeCallId: talk.call_id, incomingCall: null });
  expect((await request(server, 'POST', `/api/calls/${body.call_id}/answer`, {}, session.token)).status).toBe(200);
  await amina.ask('POST', `/api/calls/${body.call_id}/end`);
});

it('rings for a second caller after the first, but not for one who has given up, nor while its person talks in another window', async () => {
  const amina = await signIn(server, 'amina@mivra.example', 'amina');
  const chat = (await amina.ask('POST', '/api/conversations', { type: 'direct', participants: [session.user._id] })).body.id;
  const ring = async (who: TestPerson, conversationId: string) => {
    const { body } = await who.ask('POST', '/api/calls/initiate', { conversation_id: conversationId });
    return { callId: body.call_id as string, roomName: 'r', conversationId };
  };
  for (const [what, end, rings] of [
    ['the first gives up', 'cancelled', true],
    ['both do, the second unheard', 'cancelled', false],
    ['the first is answered in another window', 'answered', false],
  ] as const) {
    const store = await start();
    const { receiveCallEvent, receiveRinging } = await import('./call-events');
    const [first, second] = [await ring(caller, conversationId), await ring(amina, chat)];
    for (const call of [first, second]) await receiveRinging(call);
    expect(store.getState().incomingCall?.callId).toBe(first.callId);
    if (what.startsWith('both')) await amina.ask('POST', `/api/calls/${second.callId}/end`);
    receiveCallEvent(end, { callId: first.callId, userId: session.user._id }, session.user._id);
    // It rings before the server has said whether it still should.
    await wait(10);
    await soon(() => expect(store.getState().incomingCall?.callId, what).toBe(rings ? second.callId : undefined));
    await caller.ask('POST', `/api/calls/${first.callId}/end`);
    await amina.ask('POST', `/api/calls/${second.callId}/end`);
  }
});

it('goes back unasked into the call that it has just left, and into no other that the server names', async () => {
  const ring = async () => (await caller.ask('POST', '/api/calls/initiate', { conversation_id: conversationId })).body.call_id as string;
  const none = { activeCallId: null, incomingCall: null };
  for (const [name, minutes, expected] of [
    ['one that has failed', 0, none],
    ['one that could not be connected', 0, none],
    ['the same', 0, { activeCallId: 'its', isMuted: true, incomingCall: null }],
    ['the same, long after', 1, { activeCallId: null, incomingCall: { callId: 'its' } }],
    ['another', 0, { activeCallId: null, incomingCall: { callId: 'its', initiatedBy: 'Jonas' } }],
  ] as const) {
    const callId = await ring();
    const { body } = await request(server, 'POST', `/api/calls/${callId}/answer`, {}, session.token);
    await start();
    const { enterCall, failCall } = await import('./call-control');
    const call = { callId: name === 'another' ? name : callId, roomName: 'r', conversationId, isMuted: true };
    enterCall(call, name === 'one that could not be connected' ? { ...body, token: '' } : body);
    // A server that isn't told of it, or doesn't care, still names the call as this device's.
    if (name === 'one that has failed') void failCall(callId, 'No room', () => {});

    const store = await start();
    const { clock } = await import('@/platform/basics/clock');
    clock.now = () => Date.now() + minutes * 60_000;
    await (await import('./resume-call')).resumeCall(session.user._id);
    const told = JSON.parse(JSON.stringify(store.getState()).replaceAll(callId, 'its'));
    expect(told, name).toMatchObject(expected);
    await caller.ask('POST', `/api/calls/${callId}/end`);
  }
});
