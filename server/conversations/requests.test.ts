/*
 * Starts a server for each test and drives it over HTTP and sockets as several people, to check
 * what one learns of another or can do to them before a request is answered, after a chat is left
 * and while a block stands. The setup signs in two guests and lets the stranger open a direct
 * chat, which is pending for the other; some tests put a conversation of their own in its place.
 * What should arrive is awaited with soon. What should not arrive is looked for after a later push
 * has been answered, so that it has had its chance.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { type Answer, goOnline, type Joined, joinTopic, openSynced, signIn, soon, type TestPerson } from '../test-person';

type Online = Awaited<ReturnType<typeof goOnline>>;

let server: RunningServer;
let stranger: TestPerson;
let asked: TestPerson;
/**
 * The helpers read this when they are called, so a test that assigns another conversation has them
 * work on that one.
 */
let chat: string;

beforeEach(async () => {
  server = await startServer();
  // Two guests have never heard of each other.
  stranger = await signIn(server, undefined, 'stranger');
  asked = await signIn(server, undefined, 'asked');
  // The chat exists before each test, but the person asked hasn't answered: their own place in it
  // is pending.
  chat = (await stranger.ask('POST', '/api/conversations', { type: 'direct', participants: [asked.id] })).body.id;
});
afterEach(() => server.close());

/**
 * The text equals the id, so a list of ids in an expectation says which messages came through.
 */
const message = (id: string) => ({ message: { id, conversation_id: chat, content: id } });
/**
 * Marked as encrypted but with an empty ciphertext: these tests look at who is told, not at what
 * is written.
 */
const sealed = (id: string) => ({ message: { id, conversation_id: chat, encryption_version: 2, group_ciphertext: {} } });

/**
 * Fetches one person's place in the chat as somebody else sees it. The viewer matters, because
 * last_read_at can be null for one and set for another. The result is undefined when the viewer
 * gets no participants.
 */
async function place(of: TestPerson, seenBy = of) {
  const { participants } = (await seenBy.ask('GET', `/api/conversations/${chat}`)).body;
  return participants?.find((one: { user_id: string }) => one.user_id === of.id);
}

it('tells a stranger nothing of the person until they accept', async () => {
  // Throughout the tests, one is the connection of the first person named and two that of the
  // second; open and opposite are their channels in the chat.
  const [one, two] = [await goOnline(server, stranger), await goOnline(server, asked)];
  const [open, opposite] = [one.open(chat), two.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  await opposite.push('viewing', { viewing: true });
  await open.push('new:local_message', message('hello'));
  await soon(() => expect(opposite.got('new:local_message')).toHaveLength(1));
  const own = await place(asked);
  expect(own.status).toBe('pending');
  const [thread, theirThread] = [joinTopic(one.socket, 'thread:hello'), joinTopic(two.socket, 'thread:hello')];
  await Promise.all([thread.joined, theirThread.joined]);

  // Does whatever could give the person away: typing in the chat and in the thread, reading over
  // the socket, and setting the read time and a receipt over HTTP. It runs once before accepting
  // and once after, so the second run proves that the silence of the first wasn't due to a broken
  // step.
  const look = async () => {
    await opposite.push('typing', { typing: true });
    await opposite.push('typing', { typing: false });
    await theirThread.push('typing_start', {});
    // Doesn't reject while the request is open: the server returns early and records nothing.
    await opposite.push('read', { message_id: 'hello' });
    await asked.ask('PUT', `/api/participants/${own.id}`, { last_read_at: new Date().toISOString() });
    const receipt = { id: 'seen', message_id: 'hello', user_id: asked.id, conversation_id: chat };
    await asked.ask('POST', '/api/message-read-receipts', receipt);
  };
  await look();
  const refused = { code: 'FORBIDDEN' };
  const reaction = { id: 'r', message_id: 'hello', user_id: asked.id, conversation_id: chat, emoji: '👍' };
  // The same reaction is tried over HTTP and over the socket, as each way in has to refuse it by
  // itself.
  expect((await asked.ask('POST', '/api/message-reactions', reaction)).status).toBe(403);
  await expect(opposite.push('reaction:add', { reaction: { id: 'r', messageId: 'hello', emoji: '👍' } })).rejects.toMatchObject(refused);
  await expect(opposite.push('message:update', { action: 'pin', message_id: 'hello' })).rejects.toMatchObject(refused);
  // The stranger's own message comes back once everything before it has been told.
  await open.push('new:local_message', message('hello-again'));
  // Merges what reached the stranger's presence, chat and thread channels into distinct, sorted
  // names, so neither repeats nor the order of arrival can upset the comparison.
  const heard = () => [...new Set([...one.presence.received, ...open.received, ...thread.received].map(({ event }) => event))].sort();
  // A presence state does arrive, so the next line has to look inside it for the person.
  expect(heard()).toEqual(['presence_state']);
  expect(one.presence.got('presence_state').some((people) => asked.id in people)).toBe(false);
  expect((await place(asked, stranger)).last_read_at).toBeNull();

  await asked.ask('PUT', `/api/participants/${own.id}`, { status: 'active' });
  await look();
  // Typing in the chat accounts for user_typing and typing_indicator, typing in the thread for
  // typing_update, and reading for read_receipt.
  await soon(() => expect(heard()).toEqual(['presence_state', 'read_receipt', 'typing_indicator', 'typing_update', 'user_typing']));
  expect(one.presence.got('presence_state').at(-1)).toHaveProperty(asked.id);
  expect((await place(asked, stranger)).last_read_at).not.toBeNull();

  // Blocked without ever having been a contact, the stranger sees nothing again until they no longer are.
  const row = { id: 'row', contact_user_id: stranger.id, is_blocked: true };
  // A row made just to block somebody doesn't turn them into a contact: added_at stays null.
  expect((await asked.ask('POST', '/api/contacts', row)).body).toMatchObject({ is_blocked: true, added_at: null });
  await soon(() => expect(one.presence.got('presence_diff').at(-1)?.leaves).toHaveProperty(asked.id));
  await expect(open.push('new:local_message', message('hello-blocked'))).rejects.toMatchObject(refused);
  // Earlier states already hold the person, so only those after this count can show that
  // unblocking brought them back.
  const before = one.presence.got('presence_state').length;
  await asked.ask('DELETE', '/api/contacts/row');
  await soon(() => expect(one.presence.got('presence_state').slice(before).at(-1)).toHaveProperty(asked.id));
});

it.each(['direct', 'group'])('lets a stranger ask nothing of the person’s devices until they have answered: %s', async (type) => {
  const people = { type, name: 'Prizes', participants: [asked.id] };
  chat = (await stranger.ask('POST', '/api/conversations', people)).body.id;
  const [one, two] = [await goOnline(server, stranger), await goOnline(server, asked)];
  const [open, opposite] = [one.open(chat), two.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  const events = ['request_message_redelivery', 'request_sender_key', 'request_direct_session_reset'];
  // The pushes resolve even while the request is open, so the stranger gets no error that would
  // tell them how things stand.
  const ask = async () => {
    for (const event of events) await open.push(event, { target_user_id: asked.id, target_device_id: asked.deviceId, message_id: 'hello' });
  };
  // Looks at three channels of the person's device, since a request on any of them would be one
  // too many.
  const heard = () =>
    [two.presence, two.sync, two.inbox]
      .flatMap(({ received }) => received.map(({ event }) => event))
      .filter((event) => events.includes(event));
  await ask();
  // Writing answers the request. Its reply also comes after the first round of asking, so the
  // empty list below isn't merely early.
  await opposite.push('new:local_message', sealed('hello'));
  expect(heard()).toEqual([]);
  await ask();
  // Exactly three events: had the first round been kept and delivered late, there would be six.
  await soon(() => expect(heard()).toEqual(events));
});

it('shows whoever answers a request by writing', async () => {
  const [one, two] = [await goOnline(server, stranger), await goOnline(server, asked)];
  const [open, opposite] = [one.open(chat), two.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  await open.push('new:local_message', message('hello'));
  // No status is set here; the message alone has to make the person visible to the stranger.
  await opposite.push('new:local_message', message('hello-yourself'));
  await soon(() => expect(one.presence.got('presence_state').at(-1)).toHaveProperty(asked.id));
});

it('lets nobody in because a link has led the person to them', async () => {
  // Opening a chat with the stranger finds the existing one and leaves it pending. Following a
  // link is no answer.
  const opened = await asked.ask('POST', '/api/conversations', { type: 'direct', participants: [stranger.id] });
  expect([opened.body.id, (await place(asked)).status]).toEqual([chat, 'pending']);
});

it('lets nobody pass for somebody else by the name or the picture of a conversation for two', async () => {
  const changed = await stranger.ask('PUT', `/api/conversations/${chat}/powersync`, { name: 'Mara', avatar: 'mara.jpg' });
  // The change is answered with 200 but has no effect, so both fields are still null.
  expect([changed.status, changed.body.name, changed.body.avatar]).toEqual([200, null, null]);
});

it.each(['a stranger whom somebody has turned down', 'a contact whose chat somebody has left'])(
  'brings nothing more from %s, until they write themselves',
  async (whom) => {
    const open = (await goOnline(server, stranger)).open(chat);
    await open.joined;
    const { id } = await place(asked);
    // The contact accepts before leaving, while the stranger is left straight from pending. Both
    // have to end the same way.
    if (whom.startsWith('a contact')) {
      await asked.ask('POST', '/api/contacts', { contact_user_id: stranger.id });
      await asked.ask('PUT', `/api/participants/${id}`, { status: 'active' });
    }
    await asked.ask('PUT', `/api/participants/${id}`, { status: 'left' });
    // The push succeeds, so the sender isn't told that the other has gone.
    await open.push('new:local_message', message('please'));
    expect((await asked.ask('GET', `/api/conversations/${chat}`)).status).toBe(404);
    // Comes online after the message was sent, so anything kept for the person would show up in
    // this first sync.
    const device = await goOnline(server, asked);
    expect(device.sync.got('device_sync_realtime')).toEqual([]);

    // After leaving, opening the chat oneself does bring it back, as active and under the same id.
    await asked.ask('POST', '/api/conversations', { type: 'direct', participants: [stranger.id] });
    expect((await place(asked)).status).toBe('active');
    await open.push('new:local_message', message('thanks'));
    // Only the new message arrives; the one sent in between isn't delivered afterwards.
    await soon(() => expect(device.sync.got('device_sync_realtime').map((event) => event.message.id)).toEqual(['thanks']));
  },
);

it('keeps away whoever somebody has blocked, until they no longer do', async () => {
  const enter = (name: string) => signIn(server, `${name}@mivra.example`, 'phone');
  const [mara, jonas, amina] = [await enter('mara'), await enter('jonas'), await enter('amina')];
  chat = (await mara.ask('POST', '/api/conversations', { type: 'direct', participants: [jonas.id] })).body.id;
  const [one, two] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const open = two.open(chat);
  await Promise.all([open.joined, one.open(chat).joined]);
  // The blocked side has to see her online first, or the leave awaited later would prove nothing.
  await soon(() => expect(two.presence.got('presence_state').at(-1)).toHaveProperty(mara.id));
  const { data } = (await mara.ask('GET', '/api/contacts')).body;
  const { id } = data.find((contact: { contact_user_id: string }) => contact.contact_user_id === jonas.id);

  // Sent while it was still allowed, to give the edit, pin, redelivery and reaction below a real
  // message to aim at.
  await open.push('new:local_message', message('before'));
  await mara.ask('PUT', `/api/contacts/${id}`, { is_blocked: true });
  await soon(() => expect(two.presence.got('presence_diff').at(-1)?.leaves).toHaveProperty(mara.id));
  await expect(open.push('new:local_message', message('hello'))).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // He is the author and well within the time limit, so the block is what refuses this edit.
  const edit = { action: 'edit', message_id: 'before', content: 'hello' };
  await expect(open.push('message:update', edit)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  const pin = { action: 'pin', message_id: 'before' };
  await expect(open.push('message:update', pin)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // A redelivery under a known id could carry new words past the block, so it is refused like a
  // message.
  const recipients = [{ user_id: mara.id, device_id: mara.deviceId, ciphertext: 'other words', message_type: 'prekey' }];
  const other = { target_user_id: mara.id, target_device_id: mara.deviceId, message: { ...message('before').message, recipients } };
  await expect(open.push('direct_message_redelivery', other)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // An answer would tell him that her phone is on.
  await open.push('request_message_redelivery', { target_user_id: mara.id, target_device_id: mara.deviceId, message_id: 'before' });
  const reaction = { id: 'r', message_id: 'before', user_id: jonas.id, conversation_id: chat, emoji: '👍' };
  expect((await jonas.ask('POST', '/api/message-reactions', reaction)).status).toBe(403);
  // Typing isn't refused, just not passed on; the last line of the test checks that nothing came
  // of it.
  await open.push('typing', { typing: true });
  // It rings for him, and for nobody else.
  const { call_id } = (await jonas.ask('POST', '/api/calls/initiate', { conversation_id: chat, call_type: 'voice' })).body;
  expect((await mara.ask('POST', `/api/calls/${call_id}/answer`)).status).toBe(403);

  // Nor does a group lead around it.
  const participants = [mara.id, amina.id];
  const group = (await jonas.ask('POST', '/api/conversations', { type: 'group', name: 'Read this', participants })).body.id;
  const again = { conversation_id: group, user_id: mara.id };
  // Adding her again is answered with 200, though she still can't find the group.
  expect((await jonas.ask('POST', '/api/participants', again)).status).toBe(200);
  expect((await mara.ask('GET', `/api/conversations/${group}`)).status).toBe(404);
  // An admin could approve her, but whom she has blocked only sees that she doesn't answer.
  const joined = async (viewer: TestPerson) =>
    (await viewer.ask('GET', `/api/conversations/${group}`)).body.participants.find(
      (place: { user_id: string }) => place.user_id === mara.id,
    ).joined_at;
  // The third person sees that she never joined. The one she blocked gets a date, which keeps the
  // block from showing.
  expect([await joined(amina), await joined(jonas)]).toEqual([null, expect.any(String)]);

  await mara.ask('PUT', `/api/contacts/${id}`, { is_blocked: false });
  await soon(() => expect(two.presence.got('presence_state').at(-1)).toHaveProperty(mara.id));
  await open.push('new:local_message', message('thanks'));
  // The message refused during the block is missing: unblocking brings back nothing that was
  // turned away.
  await soon(() => expect(one.inbox.got('notification:msg').map((notice) => notice.id)).toEqual(['before', 'thanks']));
  // The event's name is passed along so that a failure says which of the two got through.
  for (const event of ['typing_indicator', 'request_message_redelivery']) expect(one.presence.got(event), event).toEqual([]);
});

it('keeps a stranger’s group a request: nobody there rings or sees somebody who hasn’t written in it', async () => {
  const friend = await signIn(server, undefined, 'friend');
  // The friend is a contact and the group's creator is not, so the same group has to treat its two
  // other members differently.
  await asked.ask('POST', '/api/contacts', { contact_user_id: friend.id });
  const people = [stranger, asked, friend];
  const [one, two, three] = (await Promise.all(people.map((person) => goOnline(server, person)))) as [Online, Online, Online];
  const calls = joinTopic(two.socket, `call:${asked.id}`);
  chat = (await stranger.ask('POST', '/api/conversations', { type: 'group', name: 'Prizes', participants: [asked.id, friend.id] })).body.id;
  const [open, opposite] = [one.open(chat), two.open(chat)];
  await Promise.all([calls.joined, open.joined, opposite.joined]);
  await open.push('new:local_message', sealed('you-have-won'));
  const look = async (id: string) => {
    for (const typing of [true, false]) await opposite.push('typing', { typing });
    await opposite.push('read', { message_id: id });
  };
  const ring = (caller: TestPerson) => caller.ask('POST', '/api/calls/initiate', { conversation_id: chat, call_type: 'voice' });
  const hangUp = async ({ body }: Answer) => stranger.ask('POST', `/api/calls/${body.call_id}/end`);
  // The friend is in the group as well, so events have to be told apart by whose they are.
  const own = (receipt: { userId: string }) => receipt.userId === asked.id;
  await look('you-have-won');
  // The caller gets an ordinary answer although nothing rings at the person's device.
  expect((await ring(stranger)).status).toBe(200);
  await open.push('new:local_message', sealed('hello'));
  // Three answers in a fixed order: whether this connection has seen the person online, typing and
  // reading.
  const heard = ({ presence }: Online) => [
    presence.got('presence_state').some((state) => asked.id in state),
    presence.got('typing_indicator').some(own),
    presence.got('read_receipt').some(own),
  ];
  expect(heard(one)).toEqual([false, false, false]);
  expect((await place(asked, stranger)).last_read_at).toBeNull();
  expect(calls.got('call:incoming')).toEqual([]);
  // The friend sees as much as ever.
  await soon(() => expect(heard(three).slice(0, 2)).toEqual([true, true]));
  expect((await place(asked, friend)).last_read_at).not.toBeNull();

  // Receipts also travel with the synced rows, so the stranger's own copy of the database is
  // checked besides the socket.
  const rows = await openSynced(stranger);
  const readers = () => rows.getAll('SELECT message_id FROM message_read_receipts WHERE user_id = ?', [asked.id]);
  expect(await readers()).toEqual([]);
  await opposite.push('new:local_message', sealed('who-is-that'));
  // The receipt held back so far comes through once the person has written. The message 'hello'
  // has none yet, as it is marked as read only below.
  await soon(async () => expect(await readers()).toEqual([{ message_id: 'you-have-won' }]));
  await rows.close();
  await look('hello');
  await soon(() => expect(heard(one)).toEqual([true, true, true]));
  await hangUp(await ring(stranger));
  // One call and not two: the ring from before the person wrote isn't made up for.
  await soon(() => expect(calls.got('call:incoming')).toHaveLength(1));
});

it('shows nothing to whoever is blocked where both are in a group', async () => {
  // The block comes before the group, and a third person creates it, so neither of the two has
  // invited the other.
  await asked.ask('POST', '/api/contacts', { contact_user_id: stranger.id, is_blocked: true });
  const [one, two] = [await goOnline(server, stranger), await goOnline(server, asked)];
  const third = await signIn(server, undefined, 'third');
  chat = (await third.ask('POST', '/api/conversations', { type: 'group', name: 'Choir', participants: [asked.id, stranger.id] })).body.id;
  const [open, opposite] = [one.open(chat), two.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  // The person writes first, so an unanswered request can't be the reason for the silence; the
  // block alone has to cause it.
  await opposite.push('new:local_message', sealed('good-evening'));
  await open.push('new:local_message', sealed('look-at-me'));
  const [thread, theirThread] = [one, two].map(({ socket }) => joinTopic(socket, 'thread:look-at-me')) as [Joined, Joined];
  await Promise.all([thread.joined, theirThread.joined]);
  await theirThread.push('typing_start', {});
  await opposite.push('typing', { typing: true });
  await opposite.push('read', { message_id: 'look-at-me' });
  // Marks the end of what is tested: once this push is answered, the typing and reading before it
  // have been handled.
  await open.push('new:local_message', sealed('and-me'));
  // Presence states without the person in them are harmless and dropped; whatever else arrived
  // counts as a leak.
  const heard = one.presence.received.filter(({ event, payload }) => event !== 'presence_state' || asked.id in payload);
  expect([...heard, ...thread.received].map(({ event }) => event)).toEqual([]);
  expect((await place(asked, stranger)).last_read_at).toBeNull();
});
