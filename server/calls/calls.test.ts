/*
 * Plays calls through a running server, with people who are signed in, online and listening on
 * their own call topic. Requests go over HTTP, and what the others notice is read from the events
 * that reached each device. Every test starts with a new server, Mara on one device, Jonas on two,
 * and a direct conversation between them.
 */
import { once } from 'node:events';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type RunningServer, startServer } from '../start';
import { type Answer, goOnline, joinTopic, request, signIn, soon, type TestPerson } from '../test-person';

let server: RunningServer;
let mara: Caller;
let jonas: Caller;
/**
 * The second device of Jonas, with the same user id as the first.
 */
let phone: Caller;
let conversation: string;

type Caller = Awaited<ReturnType<typeof enter>>;

/**
 * Signs in, connects and waits until the topic is joined; an event sent before that would be
 * missed and the test would fail by chance.
 */
async function enter(email: string, deviceId: string) {
  const person = await signIn(server, email, deviceId);
  const { socket, leave } = await goOnline(server, person);
  const topic = joinTopic(socket, `call:${person.id}`);
  await topic.joined;
  // The names of all events so far in order, without their prefix, so that a test can also show
  // that nothing else came.
  const events = () => topic.received.map(({ event }) => event.replace('call:', ''));
  return { ...person, events, leave, got: (event: string) => topic.got(`call:${event}`) };
}

const call = (who: TestPerson, path: string, body = {}) => who.ask('POST', `/api/calls/${path}`, body);
const ring = async (who = mara): Promise<Answer['body']> => (await call(who, 'initiate', { conversation_id: conversation })).body;

/**
 * Tests that need other settings close the first server and call this again, which replaces the
 * server, the people and the conversation together.
 */
async function begin(options = {}) {
  server = await startServer(options);
  mara = await enter('mara@mivra.example', 'mara');
  jonas = await enter('jonas@mivra.example', 'jonas');
  phone = await enter('jonas@mivra.example', 'phone');
  conversation = (await mara.ask('POST', '/api/conversations', { type: 'direct', participants: [jonas.id] })).body.id;
}
beforeEach(() => begin());
afterEach(() => server.close());

it('rings on every device of the other, and is answered on one', async () => {
  const started = await ring();
  expect(started).toMatchObject({
    url: expect.stringMatching(/^ws:/),
    e2ee_key: expect.any(String),
    call_action_token: expect.any(String),
  });
  // One event for each device, and none for Mara, who is calling.
  await soon(() => expect([jonas.events(), phone.events()]).toEqual([['incoming'], ['incoming']]));
  expect(phone.got('incoming')[0]).toMatchObject({
    callId: started.call_id,
    callerName: 'Mara',
    callType: 'voice',
    roomName: started.room_name,
  });

  const answered = await call(phone, `${started.call_id}/answer`);
  expect(answered.body).toMatchObject({ e2ee_key: started.e2ee_key, room_name: started.room_name });
  // Jonas himself is refused on his other device once the phone has answered.
  expect((await call(jonas, `${started.call_id}/answer`)).status).toBe(409);
  // The device that didn't answer is told to stop ringing.
  await soon(() => expect([mara.events(), jonas.events()]).toEqual([['answered'], ['incoming', 'cancelled']]));

  await call(mara, `${started.call_id}/end`);
  await soon(() => expect(phone.got('ended')).toEqual([{ callId: started.call_id, disconnectReason: 'ended', endedBy: mara.id }]));
  expect((await mara.ask('GET', '/api/calls/active')).status).toBe(404);
  const history = await mara.ask('GET', `/api/conversations/${conversation}/calls`);
  expect(history.body).toMatchObject({ total: 1, calls: [{ id: started.call_id, end_reason: 'ended' }] });
});

// Each row holds a title, what is done to the ringing call, and the event that both sides must
// get.
it.each<[string, (id: string) => unknown, string]>([
  ['the caller gives up', (id) => call(mara, `${id}/end`), 'cancelled'],
  ['the other declines', (id) => call(jonas, `${id}/decline`, { reason: 'busy' }), 'declined'],
])('says why a ringing call ends: %s', async (_, act, event) => {
  const { call_id } = await ring();
  await act(call_id);
  await soon(() => expect([mara, phone].map((one) => one.got(event)[0]?.callId)).toEqual([call_id, call_id]));
});

it('rings for a while only', async () => {
  await server.close();
  await begin({ ringMs: 100 });
  const { call_id } = await ring();
  // The caller hears of it too, not only the device that rang.
  await soon(() => expect([mara, phone].map((one) => one.got('timeout')[0]?.callId)).toEqual([call_id, call_id]));
});

it('lets nobody wait for somebody who answered and never comes', async () => {
  // Only the timeouts are faked, and they also move along with real time, so requests still get
  // through. The date stays real, which is why active_seconds is 0 below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  try {
    const { call_id } = await ring();
    // Mara reports that she is in the room. The phone answers but never reports, and that is what
    // the server waits for.
    await call(mara, `${call_id}/joined`);
    await call(phone, `${call_id}/answer`);
    expect((await mara.ask('GET', '/api/calls/active')).body).toMatchObject({ call_id, active_seconds: 0 });
    vi.advanceTimersByTime(30_000);
    // The end is put down to Jonas, who didn't come, and not to Mara, who waited.
    await soon(() => expect(mara.got('ended')).toEqual([{ callId: call_id, disconnectReason: 'connection_lost', endedBy: jonas.id }]));
  } finally {
    vi.useRealTimers();
  }
});

it('makes one call of two that begin at the same moment', async () => {
  // Both requests are under way before either is answered, so each of the two calls the other.
  const [first, second] = await Promise.all([ring(mara), ring(jonas)]);
  expect(second.call_id).toBe(first.call_id);
  // Neither has to answer by hand: one event each says that they are connected.
  await soon(() => expect([mara.got('answered').length, jonas.got('answered').length]).toEqual([1, 1]));
});

it('lets only those into a call whose call it is', async () => {
  const { call_id, call_action_token } = await ring();
  const amina = await signIn(server, 'amina@mivra.example', 'amina');
  // Amina isn't in the conversation, hence 403. Jonas is, but hasn't answered, hence 409 when he
  // asks for a token.
  expect((await call(amina, `${call_id}/answer`)).status).toBe(403);
  expect((await amina.ask('GET', `/api/calls/${call_id}/token`)).status).toBe(403);
  expect((await jonas.ask('GET', `/api/calls/${call_id}/token`)).status).toBe(409);

  const end = (headers: Record<string, string>) =>
    fetch(`${server.url}/api/public/calls/${call_id}/end`, { method: 'POST', headers, body: '{}' }).then(({ status }) => status);
  // This route needs no sign-in, so the token in the header is all that counts: none and a wrong
  // one fail, and Mara's own ends the call.
  expect(await end({})).toBe(401);
  expect(await end({ 'x-call-action-token': 'guessed' })).toBe(401);
  expect(await end({ 'x-call-action-token': call_action_token })).toBe(200);
  expect((await request(server, 'GET', '/rtc/v1/validate?access_token=forged')).status).toBe(401);
});

it('has no place for somebody who was removed from the group', async () => {
  const amina = await enter('amina@mivra.example', 'amina');
  const people = { type: 'group', name: 'Hike', participants: [jonas.id, amina.id] };
  const { body: group } = await mara.ask('POST', '/api/conversations', people);
  const { call_id } = (await call(mara, 'initiate', { conversation_id: group.id })).body;
  expect((await mara.ask('GET', '/api/calls/active')).body.peer_name).toBe('Hike');
  // Asks the media route whether a seat would be let in, without opening a connection.
  const mayEnter = async (token: string) => (await request(server, 'GET', `/rtc/v1/validate?access_token=${token}`)).status;
  const seats = [await call(jonas, `${call_id}/answer`), await call(amina, `${call_id}/answer`)].map(({ body }) => body.token);
  expect([await mayEnter(seats[0]), await mayEnter(seats[1])]).toEqual([200, 200]);

  // The route takes the id of the place in the group, not that of the person.
  const place = group.participants.find((one: { user_id: string }) => one.user_id === jonas.id);
  await mara.ask('DELETE', `/api/participants/${place.id}`);
  // The very token that was good a moment ago is refused now, so a seat depends on who is in the
  // call and not on its signature alone.
  expect([await mayEnter(seats[0]), await mayEnter(seats[1])]).toEqual([401, 200]);
  expect((await call(jonas, `${call_id}/join`)).status).toBe(403);
  await soon(() => expect(jonas.got('ended')).toMatchObject([{ callId: call_id, disconnectReason: 'removed' }]));
  // For those who remain, the call goes on.
  expect(amina.events()).not.toContain('ended');
});

it('leads everybody in a group into the call that goes on there, and rings for who doesn’t answer once', async () => {
  await server.close();
  // The ringing must last long enough for Jonas to answer first, and still end while the test
  // waits.
  await begin({ ringMs: 1000 });
  const amina = await enter('amina@mivra.example', 'amina');
  const guest = await enter('', 'guest');
  const people = { type: 'group', name: 'Hike', participants: [jonas.id, amina.id] };
  const { body: group } = await mara.ask('POST', '/api/conversations', people);
  const join = (who: Caller) => call(who, 'initiate', { conversation_id: group.id });
  const { call_id } = (await join(mara)).body;
  await call(jonas, `${call_id}/answer`);
  // Amina gets cancelled instead of timeout, since the call itself goes on without her.
  await soon(() => expect(amina.events()).toEqual(['incoming', 'cancelled']));
  const again = await enter('amina@mivra.example', 'amina-again');
  // A device that connects after the ringing has ended isn't rung any more.
  expect(again.events()).toEqual([]);
  await mara.ask('POST', '/api/participants', { conversation_id: group.id, user_id: guest.id });
  // Amina let it ring and the guest joined the group only later; initiating leads both into the
  // same call instead of a new one.
  for (const late of [amina, guest]) expect((await join(late)).body).toMatchObject({ call_id, e2ee_key: expect.any(String) });
  expect(mara.events()).not.toContain('ended');
});

it('has each person in one call on one device, and a group’s call goes on when somebody takes it along to another', async () => {
  const amina = await enter('amina@mivra.example', 'amina');
  const group = (await mara.ask('POST', '/api/conversations', { type: 'group', name: 'Hike', participants: [jonas.id, amina.id] })).body.id;
  const join = async (who: Caller) => (await call(who, 'initiate', { conversation_id: group })).body;
  // Enters with a seat and resolves once the server closes the connection. The promise has to be
  // started before the act that should close it, and awaited after.
  const isGone = async (seat: { token: string }) => {
    const socket = new WebSocket(`${server.url.replace('http', 'ws')}/rtc/v1?access_token=${seat.token}`);
    await once(socket, 'open');
    return once(socket, 'close');
  };
  const { call_id } = await join(mara);
  await join(jonas);
  // The same person on another device: the call keeps its id, and the former device is told that
  // it was answered elsewhere.
  const taken = await join(phone);
  expect(taken.call_id).toBe(call_id);
  expect(mara.events()).not.toContain('ended');
  await soon(() => expect(jonas.got('cancelled')).toMatchObject([{ disconnectReason: 'answered_elsewhere' }]));

  // With Amina there, two people are left when Mara leaves, and the group's call goes on.
  await join(amina);
  const gone = isGone(taken);
  const { body } = await call(mara, `${call_id}/end`);
  expect(body).toEqual({ success: true });
  const second = await ring();
  // Jonas answers another call on his first device, which takes him out of the group's call on the
  // phone. If the seat stayed open, the last line would wait until the test times out.
  await call(jonas, `${second.call_id}/answer`);
  await gone;
});

it('calls somebody busy as soon as they have answered another', async () => {
  const amina = await enter('amina@mivra.example', 'amina');
  const { id } = (await amina.ask('POST', '/api/conversations', { type: 'direct', participants: [jonas.id] })).body;
  // Leaves Jonas a single device, so that answering Mara there makes him busy for Amina, whose
  // call was ringing as well.
  await phone.leave();
  const { call_id } = await ring();
  await call(amina, 'initiate', { conversation_id: id });
  await call(jonas, `${call_id}/answer`);
  await soon(() => expect(amina.got('declined')[0]).toMatchObject({ disconnectReason: 'busy' }));
});

it('notices when a phone in a call is gone without a word', async () => {
  const { call_id, token } = await ring();
  const seats = [token, (await call(jonas, `${call_id}/answer`)).body.token];
  // Only intervals are faked, and before the sockets open. The timeouts in the loop stay real, to
  // give pings and pongs time to travel.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const [gone, here] = seats.map((seat, index) => {
      const address = `${server.url.replace('http', 'ws')}/rtc/v1?access_token=${seat}`;
      // The first socket doesn't answer pings, like a phone without a network; the second does.
      return new WebSocket(address, { autoPong: index === 1 });
    }) as [WebSocket, WebSocket];
    await Promise.all([once(gone, 'open'), once(here, 'open')]);
    // Four rounds of 3000 ms make 12 seconds on the faked clock.
    for (let round = 0; round < 4; round++) {
      vi.advanceTimersByTime(3000);
      await new Promise((done) => setTimeout(done, 100));
    }
    expect([gone.readyState, here.readyState]).toEqual([WebSocket.CLOSED, WebSocket.OPEN]);
  } finally {
    vi.useRealTimers();
  }
});

it('rings on the devices on which nobody talks, and calls somebody busy who has no other', async () => {
  const amina = await enter('amina@mivra.example', 'amina');
  const { id } = (await amina.ask('POST', '/api/conversations', { type: 'direct', participants: [mara.id] })).body;
  const tablet = await enter('mara@mivra.example', 'tablet');
  // From here on Mara's first device is taken by her call to Jonas.
  await ring();
  const second = (await call(amina, 'initiate', { conversation_id: id })).body.call_id;
  // Amina's call reaches the tablet, on which nobody talks.
  await soon(() => expect(tablet.got('incoming')).toHaveLength(1));
  await call(amina, `${second}/end`);
  // Without the tablet no free device is left, so the same request is now declined as busy instead
  // of ringing.
  await tablet.leave();
  await call(amina, 'initiate', { conversation_id: id });
  await soon(() => expect(amina.got('declined')[0]).toMatchObject({ disconnectReason: 'busy' }));
  expect(amina.got('cancelled')[0]).toMatchObject({ callId: second });
});
