/*
 * Checks what a group's settings allow and cause, by asking a running server over HTTP and
 * realtime channels as three signed-in people. Mara makes the groups and so owns them, Jonas is a
 * member from the start, and Amina is the one who is added, kept waiting or away. Each test gets
 * its own server and fresh sign-ins, so the tests share helpers but no people or groups.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { goOnline, signIn, soon, type TestPerson } from '../test-person';

let server: RunningServer;
let mara: TestPerson;
let jonas: TestPerson;
let amina: TestPerson;

beforeEach(async () => {
  server = await startServer();
  mara = await signIn(server, 'mara@mivra.example', 'mara');
  jonas = await signIn(server, 'jonas@mivra.example', 'jonas');
  amina = await signIn(server, 'amina@mivra.example', 'amina');
});
afterEach(() => server.close());

type Place = { id: string; user_id: string; status: string; joined_at: string | null };
/**
 * What is in more comes last and replaces the defaults, as when a test brings its own
 * participants. Only the body is given back, so a refusal would show up as missing fields.
 */
const create = async (settings: object, more = {}) =>
  (await mara.ask('POST', '/api/conversations', { type: 'group', name: 'Choir', participants: [jonas.id], settings, ...more })).body;
/**
 * The id doubles as the ciphertext, so nothing here is really encrypted.
 */
const message = (id: string) => ({ message: { id, encryption_version: 2, group_ciphertext: { ciphertext: id } } });

it('makes one group of a request that is repeated, for the one who made it', async () => {
  const first = await create({}, { id: 'choir' });
  expect(await create({}, { id: 'choir' })).toEqual(first);
  // Jonas is a member of that group, yet the id isn't his to repeat: he gets a conflict, not the
  // group.
  expect((await jonas.ask('POST', '/api/conversations', { type: 'group', participants: [], id: 'choir' })).status).toBe(409);
});

it('lets only admins write and add where members may not', async () => {
  const { id } = await create({ can_send_messages: false, can_add_members: false });
  const [one, two] = [(await goOnline(server, mara)).open(id), (await goOnline(server, jonas)).open(id)];
  await Promise.all([one.joined, two.joined]);
  await expect(two.push('new:local_message', message('a'))).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // The same push that Jonas was refused goes through for the owner.
  expect(await one.push('new:local_message', message('b'))).toMatchObject({ local_id: 'b' });
  expect((await jonas.ask('POST', `/api/conversations/${id}/participants`, { participant_ids: [amina.id] })).status).toBe(403);

  await mara.ask('PUT', `/api/conversations/${id}/powersync`, { can_send_messages: true, can_send_media: false });
  const photo = (name: string) => ({ message: { ...message(name).message, type: 'media' } });
  // With text allowed and media not, the type alone decides for Jonas: 'c' is refused and 'd'
  // passes. The owner's 'e' is media and passes as well.
  await expect(two.push('new:local_message', photo('c'))).rejects.toMatchObject({ code: 'FORBIDDEN' });
  expect(await two.push('new:local_message', message('d'))).toMatchObject({ local_id: 'd' });
  expect(await one.push('new:local_message', photo('e'))).toMatchObject({ local_id: 'e' });
});

it('lets members pin while the group says that they may, from its beginning on', async () => {
  // The request doesn't mention can_pin_messages. It comes back as true all the same, which the
  // last line of the test checks.
  const { id, can_pin_messages } = await create({ can_edit_group_settings: true });
  const [one, two] = [(await goOnline(server, mara)).open(id), (await goOnline(server, jonas)).open(id)];
  await Promise.all([one.joined, two.joined]);
  await one.push('new:local_message', message('p'));
  const pin = (action: string) => two.push('message:update', { action, message_id: 'p', pinned_at: 'then' });
  await pin('pin');
  await mara.ask('PUT', `/api/conversations/${id}`, { can_pin_messages: false });
  // The channel was opened before the setting changed, so the permission has to be looked at on
  // each push, not just on joining.
  await expect(pin('unpin')).rejects.toMatchObject({ code: 'UNAUTHORIZED' });
  expect(can_pin_messages).toBe(true);
});

it('keeps whom members add waiting until an admin agrees', async () => {
  const { id } = await create({ require_admin_approval: true });
  const add = (by: TestPerson) => by.ask('POST', `/api/conversations/${id}/participants`, { participant_ids: [amina.id] });
  // Read through Mara, because Amina herself gets 404 while she waits.
  const aminas = async (): Promise<Place> =>
    (await mara.ask('GET', `/api/conversations/${id}`)).body.participants.find((place: Place) => place.user_id === amina.id);
  const epoch = async () => (await mara.ask('GET', `/api/conversations/${id}/group-epoch`)).body.group_epoch;
  const before = await epoch();

  await add(jonas);
  const { id: place, status, joined_at } = await aminas();
  // While waiting she has a place but no time of joining, and the epoch hasn't moved.
  expect([status, joined_at, await epoch()]).toEqual(['pending', null, before]);
  expect((await amina.ask('GET', `/api/conversations/${id}`)).status).toBe(404);
  expect((await amina.ask('PUT', `/api/participants/${place}`, { status: 'active' })).status).toBe(403);
  // Neither the one who waits nor the member who added her can end the waiting.
  expect((await jonas.ask('PUT', `/api/participants/${place}`, { status: 'active' })).status).toBe(403);

  await mara.ask('PUT', `/api/participants/${place}`, { status: 'active' });
  expect([(await aminas()).status, await epoch()]).toEqual(['active', before + 1]);
  expect((await amina.ask('GET', `/api/conversations/${id}`)).status).toBe(200);

  await mara.ask('PUT', `/api/participants/${place}`, { status: 'left' });
  await add(jonas);
  await mara.ask('PUT', `/api/participants/${place}`, { status: 'left' });
  // The second 'left' ends a place that was only waiting and moves nothing. One step for the
  // approval and one for the first leaving make before + 2.
  expect([(await aminas()).status, await epoch()]).toEqual(['left', before + 2]);
});

it('takes a message back from every device when its time is over, also from those who left and who were away', async () => {
  const { id, participants } = await create({ auto_delete_duration: '1s' }, { participants: [jonas.id, amina.id] });
  const [one, two] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const [tablet, away] = [await signIn(server, 'jonas@mivra.example', 'tablet'), await goOnline(server, amina)];
  const open = one.open(id);
  await open.joined;
  await open.push('new:local_message', message('m'));
  // Amina must have the message before she goes, or there would be nothing to take back from her.
  await soon(() => expect(away.sync.got('device_sync_realtime')).toHaveLength(1));
  await away.leave();
  await amina.ask('PUT', `/api/participants/${participants.find((place: Place) => place.user_id === amina.id).id}`, { status: 'left' });

  // Each person gets the deletion under their own id and not as one for all, as if they had
  // deleted the message just for themselves.
  const deletion = (person: TestPerson) => ({ action: 'delete', messageIds: ['m'], isDeletedForAll: false, senderId: person.id });
  await soon(() => expect(one.sync.got('message:update')).toEqual([expect.objectContaining(deletion(mara))]));
  await soon(() => expect(two.sync.got('message:update')).toEqual([expect.objectContaining(deletion(jonas))]));
  expect((await goOnline(server, amina)).sync.got('message:update')).toEqual([expect.objectContaining(deletion(amina))]);
  // The tablet was signed in but not online while the message lived, and gets nothing of it
  // afterwards.
  expect((await goOnline(server, tablet)).sync.got('device_sync_realtime')).toEqual([]);
  const { body } = await mara.ask('GET', `/api/conversations/${id}`);
  expect([body.last_message_id, (await mara.ask('GET', `/api/conversations/${id}/messages`)).body.messages]).toEqual([null, []]);
});
