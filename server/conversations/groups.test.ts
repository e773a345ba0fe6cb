/*
 * Follows a group from outside through joining, leaving, roles, muting and timers, and checks
 * which keys, messages and notices reach which device. Each test has its own server, where Mara
 * owns the group, Jonas is a member and Amina is signed in but not yet in it. Changes go in over
 * HTTP or an open conversation channel. The outcome is read from HTTP answers and from what a
 * device has received on its sync, presence and inbox topics, often waited for with soon because
 * it arrives after the request is answered.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { goOnline, signIn, soon, type TestPerson } from '../test-person';

let server: RunningServer;
let mara: TestPerson;
let jonas: TestPerson;
let amina: TestPerson;
/**
 * Only the fields that the tests read. The role is null for plain members, so tests see undefined
 * or put in 'Member' themselves.
 */
type Group = { id: string; participants: { id: string; user_id: string; conversation_role: { name: string } | null }[] };
let group: Group;

beforeEach(async () => {
  server = await startServer();
  mara = await signIn(server, 'mara@mivra.example', 'mara-phone');
  jonas = await signIn(server, 'jonas@mivra.example', 'jonas-phone');
  amina = await signIn(server, 'amina@mivra.example', 'amina-phone');
  group = (await mara.ask('POST', '/api/conversations', { type: 'group', name: 'Choir', participants: [jonas.id] })).body;
});
afterEach(() => server.close());

/**
 * Gives the id of somebody's place in the group, which is what /api/participants takes, not their
 * user id. It looks at the group as it was when made unless told otherwise, so for somebody added
 * later the group has to be read again. A place keeps its id when its person leaves and comes
 * back, which is why Jonas's can be used throughout.
 */
const place = (person: TestPerson, of = group) => of.participants.find((participant) => participant.user_id === person.id)?.id;
const epoch = async () => (await mara.ask('GET', `/api/conversations/${group.id}/group-epoch`)).body.group_epoch;
/**
 * The epoch in the message stays 1 even where a test has moved the group's on. The id serves as
 * ciphertext, too.
 */
const message = (id: string) => ({
  message: {
    id,
    conversation_id: group.id,
    encryption_version: 2,
    group_ciphertext: { sender_key_id: 1, iteration: 0, group_epoch: 1, ciphertext: id },
  },
});
/**
 * The ciphertext is a plain label such as 'k1', by which the tests tell the keys apart on arrival.
 */
const key = (person: TestPerson, ciphertext: string) => ({
  user_id: person.id,
  device_id: person.deviceId,
  ciphertext,
  message_type: 'whisper',
  group_epoch: 1,
});

it('moves the epoch with every change, and tells the members and the one who is out', async () => {
  const [one, two, three] = [await goOnline(server, mara), await goOnline(server, jonas), await goOnline(server, amina)];
  const first = await epoch();
  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [amina.id, jonas.id] });
  // Jonas was in already, so naming him again counts for nothing: one step and one piece of news,
  // for Amina alone.
  expect(await epoch()).toBe(first + 1);
  const news = (action: string, participantUserId: string, groupEpoch: number) => ({
    conversationId: group.id,
    action,
    participantUserId,
    conversationType: 'group',
    isEncrypted: true,
    groupEpoch,
  });
  const added = news('added', amina.id, first + 1);
  await soon(() =>
    expect([one, two, three].map((device) => device.presence.got('group_membership_changed'))).toEqual([[added], [added], [added]]),
  );

  const open = two.open(group.id);
  await open.joined;
  await mara.ask('PUT', `/api/participants/${place(jonas)}`, { status: 'left' });
  const removed = news('removed', jonas.id, first + 2);
  // The second piece of news is the removal. Jonas gets it too, although he is no longer a member
  // when it is sent.
  await soon(() =>
    expect([one, two, three].map((device) => device.presence.got('group_membership_changed')[1])).toEqual([removed, removed, removed]),
  );
  expect(open.channel.state).toBe('closed');
  // They go on reading what they have, and nothing else there is theirs to change.
  const change = async (changes: Record<string, unknown>) => (await jonas.ask('PUT', `/api/participants/${place(jonas)}`, changes)).status;
  // Marking as read is still accepted for a place that was left, pinning the conversation isn't.
  expect([await change({ last_read_at: new Date().toISOString() }), await change({ is_pinned: true })]).toEqual([200, 403]);
  // What they have had they can still delete, from their own devices alone.
  const kept = two.open(group.id);
  // Joining the channel still works for somebody who has left; what they may push is decided with
  // each push.
  await kept.joined;
  const refused = { code: 'NOT_PARTICIPANT' };
  await expect(kept.push('new:local_message', message('from outside'))).rejects.toMatchObject(refused);
  const deletion = { action: 'delete', message_ids: ['unasked'] };
  // The same deletion is refused when meant for all and goes through below without that flag.
  await expect(kept.push('message:update', { ...deletion, isDeletedForAll: true })).rejects.toMatchObject(refused);
  const tablet = await goOnline(server, await signIn(server, 'jonas@mivra.example', 'tablet'));
  await kept.push('message:update', deletion);
  await soon(() => expect(tablet.sync.got('message:update')).toHaveLength(1));
  // This is the channel that the removal closed, so the deletion doesn't show up there.
  expect(open.got('message:update')).toEqual([]);
  // Where he has never had a place, joining itself is refused, unlike in the group that he left.
  await expect(two.open('elsewhere').joined).rejects.toMatchObject(refused);
  expect((await jonas.ask('GET', `/api/conversations/${group.id}`)).status).toBe(404);
});

it('keeps keys and messages of their time for a device that was away, and nothing sent after', async () => {
  const one = await goOnline(server, mara);
  const open = one.open(group.id);
  await open.joined;
  // Amina isn't in the group yet, so the key addressed to her must be dropped. That she gets none
  // is checked once she is online.
  await open.push('sender_key_distribution', { distribution_messages: [key(jonas, 'k1'), key(amina, 'not a member')] });
  await open.push('new:local_message', message('m1'));
  await open.push('sender_key_distribution', { distribution_messages: [key(jonas, 'k2')] });
  await open.push('new:local_message', message('m2'));
  await mara.ask('PUT', `/api/participants/${place(jonas)}`, { status: 'left' });
  // 'k3' and 'm3' go out while Jonas is out and Amina isn't in, so neither of them may get these
  // later.
  await open.push('sender_key_distribution', { distribution_messages: [key(jonas, 'k3')] });
  await open.push('new:local_message', message('m3'));
  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [amina.id] });
  await open.push('new:local_message', message('m4'));

  const [two, three] = [await goOnline(server, jonas), await goOnline(server, amina)];
  // The removal is the last thing that Jonas is due here, so once it has come the keys before it
  // have, too.
  await soon(() => expect(two.presence.got('group_membership_changed')).toHaveLength(1));
  const letters = two.presence.received.filter(({ event }) => !event.startsWith('presence_'));
  // The removal has to stand behind both keys: they belong to messages from his time that the
  // device still has to open. Presence events are left out because they have no part in this
  // order.
  expect(letters.map(({ event, payload }) => payload.ciphertext ?? event)).toEqual(['k1', 'k2', 'group_membership_changed']);
  const ids = (device: typeof two) => device.sync.got('device_sync_realtime').map((event) => event.message.id);
  expect(ids(two)).toEqual(['m1', 'm2']);
  // Amina was added between 'm3' and 'm4', so her messages begin with 'm4'.
  await soon(() => expect(ids(three)).toEqual(['m4']));
  expect(three.presence.got('sender_key_received')).toEqual([]);

  // He comes back and goes again while that device is away: it must not forget the new keys before it has opened what they are for.
  await two.leave();
  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [jonas.id] });
  await open.push('sender_key_distribution', { distribution_messages: [key(jonas, 'k5')] });
  await open.push('new:local_message', message('m5'));
  await mara.ask('PUT', `/api/participants/${place(jonas)}`, { status: 'left' });
  // What somebody takes back goes from those who have left, too.
  await open.push('message:update', { action: 'delete', message_ids: ['m1'], is_deleted_for_all: true });
  const again = await goOnline(server, jonas);
  await soon(() => expect(again.presence.got('group_membership_changed')).toHaveLength(1));
  const events = again.presence.received.filter(({ event }) => !event.startsWith('presence_'));
  expect(events.map(({ event, payload }) => payload.ciphertext ?? event).slice(-2)).toEqual(['k5', 'group_membership_changed']);
  // 'm1' dates from his first time in the group. Its deletion reaches him although he was out when
  // it was made.
  expect(again.sync.got('message:update')).toEqual([expect.objectContaining({ action: 'delete', messageIds: ['m1'], senderId: mara.id })]);
});

it('whoever comes back hears on all devices what was pinned, unpinned and corrected meanwhile, of the messages that they have', async () => {
  const [one, two] = [await goOnline(server, mara), await goOnline(server, jonas)];
  // The tablet is signed in before anything happens but goes online only at the end, so it has to
  // get everything afterwards, in the same order.
  const tablet = await signIn(server, 'jonas@mivra.example', 'tablet');
  const open = one.open(group.id);
  await open.joined;
  const pin = (action: string, id: string) => open.push('message:update', { action, message_id: id });
  for (const id of ['m1', 'm2', 'm3']) await open.push('new:local_message', message(id));
  for (const id of ['m1', 'm3']) await pin('pin', id);
  await mara.ask('PUT', `/api/participants/${place(jonas)}`, { status: 'left' });
  await open.push('new:local_message', message('unknown'));
  // From here on Jonas is out. 'unknown' was sent after he left, so nothing about it may reach
  // him.
  for (const id of ['m2', 'unknown']) await pin('pin', id);
  for (const id of ['m1', 'm2']) await pin('unpin', id);
  await pin('pin', 'm2');
  const sealed = { encryption_version: 2, group_ciphertext: { ciphertext: 'not for him' } };
  for (const id of ['m3', 'unknown', 'm3']) await open.push('message:update', { action: 'edit', message_id: id, ...sealed });
  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [jonas.id, amina.id] });
  const heard = ({ sync }: typeof two) => sync.got('message:update').map(({ action, messageId }) => [action, messageId].join(' '));
  // The first two he heard while he was in. Of what came later he hears only how each message
  // ended up: 'm2' was pinned, unpinned and pinned again and comes as one pin, and the two edits
  // of 'm3' come as one.
  const all = ['pin m1', 'pin m3', 'unpin m1', 'pin m2', 'edit m3'];
  await soon(() => expect(heard(two)).toEqual(all));
  // He learns that 'm3' was corrected but doesn't get the sealed text, which was written while he
  // was out.
  expect(two.sync.got('message:update').at(-1)).toMatchObject({ encryptionVersion: 1, recipients: [] });
  expect(JSON.stringify(two.sync.received)).not.toContain('not for him');
  const other = await goOnline(server, tablet);
  await soon(() => expect(heard(other)).toEqual(all));
  // Amina was added together with him but has none of these messages, so there is nothing to tell
  // her.
  expect(heard(await goOnline(server, amina))).toEqual([]);
  // What is repeated for somebody adds no line to anybody's chat.
  const { notices } = (await mara.ask('GET', `/api/conversations/${group.id}/notices`)).body;
  // The pattern takes pins and unpins alike: m1, m3, m2 and 'unknown' pinned, m1 and m2 unpinned,
  // and m2 pinned again make seven.
  expect(notices.filter((notice: Record<string, string>) => /PINNED$/.test(notice.notificationType ?? ''))).toHaveLength(7);
});

it('says who came and who left, and by whom, to those who were there; an owner who leaves is followed by the admin', async () => {
  const two = await goOnline(server, jonas);
  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [amina.id] });
  await mara.ask('PUT', `/api/participants/${place(jonas)}`, { status: 'left' });
  // Read through Amina, since Mara is out of the group by the end.
  const now = async () => (await amina.ask('GET', `/api/conversations/${group.id}`)).body as Group;
  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [jonas.id] });
  await mara.ask('PUT', `/api/participants/${place(jonas)}`, { role: 'Admin' });
  // Jonas must be Admin before this, as the test is about the admin following the owner.
  await mara.ask('PUT', `/api/participants/${place(mara)}`, { status: 'left' });
  const role = async (person: TestPerson) => (await now()).participants.find((one) => one.user_id === person.id)?.conversation_role?.name;
  // Amina is a plain member without a role, hence undefined. Mara has none left after leaving.
  expect([await role(mara), await role(jonas), await role(amina)]).toEqual([undefined, 'Owner', undefined]);

  const line = (notice: Record<string, string>) => [notice.notificationType, notice.senderName, notice.byName];
  const told = async (person: TestPerson) => (await person.ask('GET', `/api/conversations/${group.id}/notices`)).body.notices.map(line);
  // The newest comes first. Making Jonas Admin adds no line, and whoever leaves by themselves
  // stands in both name fields.
  const all = [
    ['USER_LEFT', 'Mara', 'Mara'],
    ['USER_JOINED', 'Jonas', 'Mara'],
    ['USER_LEFT', 'Jonas', 'Mara'],
    ['USER_JOINED', 'Amina', 'Mara'],
  ];
  expect(await told(amina)).toEqual(all);
  // The inbox has them as they happened, the oldest first, so the list is turned round. Jonas's
  // own removal and return are among them.
  await soon(() => expect(two.inbox.got('notification:msg').map(line)).toEqual([...all].reverse()));

  // Who is out still reads that, and nothing of what came after.
  const guest = await signIn(server, undefined, 'guest-phone');
  // Somebody who has never been in the group gets 404, while Mara, who has left it, can still read
  // her notices.
  expect((await guest.ask('GET', `/api/conversations/${group.id}/notices`)).status).toBe(404);
  await amina.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [guest.id] });
  // The guest came after Mara had left, so her list stays as it was.
  expect(await told(mara)).toEqual(all);
});

it('is left to somebody who can look after it, and says so to its owner alone', async () => {
  // Amina has no device any more.
  await amina.ask('POST', '/api/auth/logout');
  const made = (await mara.ask('POST', '/api/conversations', { type: 'group', name: 'Club', participants: [amina.id, jonas.id] }))
    .body as Group;
  const next = async (person: TestPerson) => (await person.ask('GET', `/api/conversations/${made.id}`)).body.next_owner_id;
  // Amina is named before Jonas but passed over, as she has no device. Jonas gets null, because
  // only the owner is told who comes next.
  expect([await next(mara), await next(jonas)]).toEqual([jonas.id, null]);
  await mara.ask('PUT', `/api/participants/${place(amina, made)}`, { role: 'Admin' });
  // Even as Admin she is passed over: having a device counts for more than the role.
  expect(await next(mara)).toBe(jonas.id);
  await mara.ask('PUT', `/api/participants/${place(mara, made)}`, { status: 'left' });
  const { participants } = (await jonas.ask('GET', `/api/conversations/${made.id}`)).body as Group;
  expect(participants.find(({ user_id }) => user_id === jonas.id)?.conversation_role?.name).toBe('Owner');
});

it('tells everybody who lets messages delete themselves, and after how long', async () => {
  // Four requests make three lines, since the second 5 changes nothing.
  for (const seconds of [5, 5, 300, null]) await mara.ask('PUT', `/api/conversations/${group.id}`, { auto_delete_messages: seconds });
  const { notices } = (await jonas.ask('GET', `/api/conversations/${group.id}/notices`)).body;
  const lines = notices.filter((notice: Record<string, string>) => notice.notificationType === 'TIMER_SET');
  // The newest comes first. Switching the timer off is a line without seconds, and seconds arrive
  // as text.
  expect(lines.map((notice: Record<string, string>) => [notice.senderName, notice.seconds])).toEqual([
    ['Mara', undefined],
    ['Mara', '300'],
    ['Mara', '5'],
  ]);
});

// A device's times are judged against its sent_at. In the first request sent_at lies 60 minutes
// back, so its muted_until of 0 minutes is moved to 60 minutes from now. In the second, updated_at
// is 58 and sent_at 60, which means chosen two minutes before sending: that is older than the
// first choice, so it loses although its own times look newer.
it('keeps the later choice of two devices to mute a group, whatever their clocks say, and has no use for a name of blanks', async () => {
  const at = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
  const mute = async (changes: object) => {
    await jonas.ask('PUT', `/api/participants/${place(jonas)}`, { ...changes });
    const now = (await jonas.ask('GET', `/api/conversations/${group.id}`)).body.participants.find(
      (one: { user_id: string }) => one.user_id === jonas.id,
    );
    // The time left is rounded to whole minutes, because the requests themselves take a moment.
    // Without an end it stays null.
    return [now.is_muted, now.muted_until && Math.round((Date.parse(now.muted_until) - Date.now()) / 60_000)];
  };
  // The clock is an hour behind.
  expect(await mute({ is_muted: 1, muted_until: at(0), updated_at: at(-60), sent_at: at(-60) })).toEqual([true, 60]);
  // Chosen earlier, on a device that was in a tunnel and whose clock is ahead.
  expect(await mute({ is_muted: 0, muted_until: null, updated_at: at(58), sent_at: at(60) })).toEqual([true, 60]);
  // Chosen and sent at the same moment, so it counts as new and wins: muted, with no end.
  expect(await mute({ muted_until: null, updated_at: at(0), sent_at: at(0) })).toEqual([true, null]);
  // By its own clock this choice is an hour old, but it was sent the moment it was made, so it is
  // the latest.
  expect(await mute({ is_muted: 0, updated_at: at(-60), sent_at: at(-60) })).toEqual([false, null]);

  const called = async (name: string) => (await mara.ask('PUT', `/api/conversations/${group.id}`, { name })).body.data.name;
  // Blanks around a name are cut off. The second name is made of blanks alone, one of them an em
  // space, and ends as null.
  expect([await called('  Old choir '), await called(' \u2003 ')]).toEqual(['Old choir', null]);
});

it('lets admins manage members, and nobody the owner', async () => {
  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [amina.id] });
  const now = async () => (await mara.ask('GET', `/api/conversations/${group.id}`)).body as Group;
  // Amina was added after the group was first read, so her place has to come from a fresh reading.
  const aminas = place(amina, await now());
  const change = async (by: TestPerson, id: string | undefined, changes: object) =>
    (await by.ask('PUT', `/api/participants/${id}`, { ...changes })).status;
  // The calls run one after another and build on each other. Jonas can't remove Amina while he is
  // a member, but can change her role once Mara has made him Admin. Not even then can he touch the
  // owner. Amina may leave by herself, but can't make herself active again.
  expect([
    await change(jonas, aminas, { status: 'left' }),
    await change(jonas, place(jonas), { role: 'Admin', is_muted: true }),
    await change(mara, place(jonas), { role: 'Admin' }),
    await change(jonas, aminas, { role: 'Admin' }),
    await change(jonas, place(mara), { role: 'Member' }),
    await change(jonas, place(mara), { status: 'left' }),
    await change(jonas, aminas, { role: 'Member' }),
    await change(amina, aminas, { status: 'left' }),
    await change(amina, aminas, { status: 'active' }),
  ]).toEqual([403, 200, 200, 200, 403, 403, 200, 200, 403]);
  const roles = (await now()).participants.map((participant) => participant.conversation_role?.name ?? 'Member');
  // Amina has left by now and is still listed, and Mara is still the owner after Jonas's two
  // attempts.
  expect(roles).toEqual(['Owner', 'Admin', 'Member']);
});

it('asks whoever left by themselves before they are in the group again; whoever was removed is back at once', async () => {
  const add = (person: TestPerson) => mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [person.id] });
  const status = async (person: TestPerson) =>
    (await mara.ask('GET', `/api/conversations/${group.id}`)).body.participants.find(
      (one: { user_id: string }) => one.user_id === person.id,
    ).status;
  const own = `/api/participants/${place(jonas)}`;
  const seen = async () => (await jonas.ask('GET', `/api/conversations/${group.id}`)).status;
  const [one, two] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const open = one.open(group.id);
  await open.joined;

  await jonas.ask('PUT', own, { status: 'left' });
  // Taken after he has left, so that his leaving isn't counted in the comparisons below.
  const before = await epoch();
  expect((await jonas.ask('PUT', own, { status: 'active' })).status).toBe(403);
  await add(jonas);
  // Not even the owner can accept for him: the status checked below is still 'pending'.
  await mara.ask('PUT', own, { status: 'active' });
  // The key and the message go out while he is only asked. The test checks at its end that he has
  // got neither.
  await open.push('sender_key_distribution', { distribution_messages: [key(jonas, 'k1')] });
  await open.push('new:local_message', message('unasked'));
  // Being asked shows him nothing of the group and moves no epoch.
  expect([await status(jonas), await seen(), await epoch()]).toEqual(['pending', 404, before]);
  const outside = two.open(group.id);
  // He can join the channel because he was in the group before, but being asked doesn't let him
  // write.
  await outside.joined;
  await expect(outside.push('new:local_message', message('unasked too'))).rejects.toMatchObject({ code: 'NOT_PARTICIPANT' });

  // Having declined they stay out, until somebody asks again.
  await jonas.ask('PUT', own, { status: 'left' });
  expect([(await jonas.ask('PUT', own, { status: 'active' })).status, await status(jonas)]).toEqual([403, 'left']);
  await add(jonas);
  // The same request that was refused twice is accepted now, because somebody has asked him again
  // since he declined.
  expect((await jonas.ask('PUT', own, { status: 'active' })).status).toBe(200);
  // Accepting is what moves the epoch, by a single step for the whole back and forth.
  expect([await status(jonas), await seen(), await epoch()]).toEqual(['active', 200, before + 1]);
  await open.push('new:local_message', message('welcome'));
  // His messages begin with 'welcome'; 'unasked' isn't brought to him later.
  await soon(() => expect(two.sync.got('device_sync_realtime').map((event) => event.message.id)).toEqual(['welcome']));
  expect(two.presence.got('sender_key_received')).toEqual([]);

  await mara.ask('PUT', own, { status: 'left' });
  await add(jonas);
  // This time Mara took him out, so adding him makes him active without his having to accept.
  expect([await status(jonas), await seen()]).toEqual(['active', 200]);
});
