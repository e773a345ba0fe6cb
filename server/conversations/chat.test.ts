/*
 * Plays two people in a direct chat against a running server: REST calls go through `ask`, socket
 * events through `push` on an opened chat, and `got` lists what a channel has received. An awaited
 * `push` gives the server's reply to the sender, while what reaches other devices is mostly
 * awaited with `soon`. Sync, inbox and presence are checked apart from the open chat, because the
 * same message takes another way depending on whether a device has the chat open, closed, or is
 * away. Each test has a server, sign-ins and a chat of its own.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { goOnline, signIn, soon, type TestPerson } from '../test-person';

let server: RunningServer;
let mara: TestPerson;
let jonas: TestPerson;
let chat: string;

// A new server each time lets the tests use ids such as 'm' again: a second push of a known id
// would count as a repetition, not as a new message.
beforeEach(async () => {
  server = await startServer();
  mara = await signIn(server, 'mara@mivra.example', 'mara-phone');
  jonas = await signIn(server, 'jonas@mivra.example', 'jonas-phone');
  chat = (await mara.ask('POST', '/api/conversations', { type: 'direct', participants: [jonas.id] })).body.id;
});
afterEach(() => server.close());

/**
 * The plain form, in camel case. The text is the id unless given, and the forged sender must have
 * no effect: Mara can edit and delete these messages as their author.
 */
const message = (id: string, text = id) => ({
  messageWithMedia: { id, conversationId: chat, content: text, type: 'text', status: 'sending', senderId: 'forged' },
});
/**
 * The encrypted form, in snake case, which comes back in camel case. The ciphertext holds a
 * character beyond ASCII and a NUL, so a step that changes text on its way would show in the
 * comparison of the recipients.
 */
const encrypted = (id: string) => ({
  message: {
    id,
    conversation_id: chat,
    type: 'text',
    encryption_version: 1,
    recipients: [{ userId: jonas.id, deviceId: jonas.deviceId, ciphertext: 'ÿ\u0000', messageType: 'prekey' }],
    created_at: '2026-05-01T10:00:00.000Z',
    sender_id: 'forged',
  },
});
const ids = (events: { message: { id: string } }[]) => events.map((event) => event.message.id);

it('brings a message to the open conversation, to devices that have it closed, and later to those that are away', async () => {
  const maraTablet = await signIn(server, 'mara@mivra.example', 'mara-tablet');
  const [phone, tablet, other] = [await goOnline(server, mara), await goOnline(server, maraTablet), await goOnline(server, jonas)];
  const [open, opposite] = [phone.open(chat), other.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  // Joining alone doesn't count as looking at the chat. This push is what lets the inbox expect
  // `isRead: true` further down.
  await opposite.push('viewing', { viewing: true });

  const reply = await open.push('new:local_message', encrypted('m1'));
  expect(reply).toMatchObject({ local_id: 'm1', message: { id: 'm1', status: 'sent', encryptionVersion: 1, senderId: mara.id } });
  // A client that missed the reply sends the message again under the same id. It has to get the
  // same reply, and Jonas must not get a second copy, which the exact list below checks.
  expect(await open.push('new:local_message', encrypted('m1'))).toEqual(reply);
  // Mara's tablet has the chat closed, so her own message reaches it over the sync channel.
  await soon(() => expect(ids(tablet.sync.got('device_sync_realtime'))).toEqual(['m1']));
  // `toEqual` also rules out fields that nobody expects. The forged sender is replaced by Mara and
  // her device, and the status is 'delivered' here where the sender's reply said 'sent'.
  expect(opposite.got('new:local_message')).toEqual([
    {
      message: {
        id: 'm1',
        conversationId: chat,
        type: 'text',
        encryptionVersion: 1,
        recipients: encrypted('m1').message.recipients,
        createdAt: reply.message.createdAt,
        senderId: mara.id,
        senderDeviceId: 'mara-phone',
        status: 'delivered',
      },
    },
  ]);
  // A device that has the chat open gets the message there, and not a second time over sync.
  expect(other.sync.received).toEqual([]);
  expect(other.inbox.got('notification:msg').at(-1)).toMatchObject({ id: 'm1', conversationId: chat, senderId: mara.id, isRead: true });
  expect(phone.presence.got('delivery_receipt').at(-1)).toMatchObject({ messageId: 'm1', conversationId: chat });

  await other.leave();
  // Jonas has no connection now, so 'm2' has to wait for his next one. `toContain` leaves open
  // what else comes along then.
  await open.push('new:local_message', encrypted('m2'));
  const back = await goOnline(server, jonas);
  await soon(() => expect(ids(back.sync.got('device_sync_realtime'))).toContain('m2'));
  const again = back.open(chat);
  await again.joined;
  await again.push('viewing', { viewing: true });
  await soon(() =>
    expect(again.got('new:unread_messages')).toMatchObject([{ isFirstBatch: true, messages: [{ id: 'm1' }, { id: 'm2' }] }]),
  );
});

it('sends again what a device may not have stored when its connection broke', async () => {
  const [phone, other] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const open = phone.open(chat);
  await open.joined;
  await open.push('new:local_message', message('before'));
  // Nobody reconnects Jonas by hand: his client does it itself. 'before' had arrived, but the
  // server can't tell whether it was stored, so it comes twice: once live and once after the
  // break, ahead of 'meanwhile'.
  server.controls.dropSockets(jonas.id);
  await open.push('new:local_message', message('meanwhile'));
  await soon(() => expect(ids(other.sync.got('device_sync_realtime'))).toEqual(['before', 'before', 'meanwhile']));
});

it('keeps nothing of a message that was deleted for everyone but its name, which everybody hears who signs in', async () => {
  const open = (await goOnline(server, mara)).open(chat);
  await open.joined;
  for (const id of ['gone', 'stays']) {
    await open.push('new:local_message', message(id));
    await open.push('message:update', { action: 'edit', message_id: id, content: `${id}, better` });
  }
  await open.push('message:update', { action: 'delete', message_ids: ['gone'], is_deleted_for_all: true });
  const { sync } = await goOnline(server, jonas);
  // Edits show up by their content and the deletion by its action. The edit of 'gone' must be
  // missing, since its text would otherwise outlive the deletion.
  await soon(() => expect(sync.got('message:update').map(({ action, content }) => content ?? action)).toEqual(['stays, better', 'delete']));

  // They may get both messages from a backup, as they were before. Who wrote them is no exception.
  for (const [email, device] of [
    ['jonas@mivra.example', 'jonas-laptop'],
    ['jonas@mivra.example', jonas.deviceId],
    ['mara@mivra.example', mara.deviceId],
    ['mara@mivra.example', mara.deviceId],
  ] as const) {
    const back = await goOnline(server, await signIn(server, email, device));
    // Only the last two updates count, as a device may get others before them. Here the deletion
    // comes ahead of the edit, the other way round than above.
    await soon(() =>
      expect(back.sync.got('message:update').slice(-2)).toMatchObject([
        { action: 'delete', messageIds: ['gone'], isDeletedForAll: true, conversationId: chat, senderId: mara.id },
        { action: 'edit', messageId: 'stays', content: 'stays, better', senderId: mara.id },
      ]),
    );
    // The next round may sign in on the same device, as both of Mara's do, so this connection has
    // to end first.
    await back.leave();
  }
});

it('tells a friend who has left the chat what is deleted for everyone, and the rest once they are back', async () => {
  const open = (await goOnline(server, mara)).open(chat);
  await open.joined;
  for (const id of ['code', 'weather']) await open.push('new:local_message', message(id));
  const other = await goOnline(server, jonas);
  const { participants } = (await jonas.ask('GET', `/api/conversations/${chat}`)).body;
  // The status is changed on Jonas's own participant row, whose id differs from his user id.
  const place = participants.find(({ user_id }: { user_id: string }) => user_id === jonas.id);
  await jonas.ask('PUT', `/api/participants/${place.id}`, { status: 'left' });
  await open.push('message:update', { action: 'edit', message_id: 'weather', content: 'wet' });
  await open.push('message:update', { action: 'delete', message_ids: ['code'], is_deleted_for_all: true });
  // The edit was pushed before the deletion, and `toMatchObject` compares the length of lists too.
  // A list with the deletion alone therefore shows that the edit was held back.
  await soon(() => expect(other.sync.got('message:update')).toMatchObject([{ action: 'delete', messageIds: ['code'] }]));
  await open.push('message:update', { action: 'pin', message_id: 'weather' });
  // Asking for a chat with the same person brings Jonas back into the old one. The edit and the
  // pin that he missed follow the deletion, in the order in which they happened.
  await jonas.ask('POST', '/api/conversations', { type: 'direct', participants: [mara.id] });
  const all = [{ action: 'delete' }, { action: 'edit', content: 'wet' }, { action: 'pin', messageId: 'weather' }];
  await soon(() => expect(other.sync.got('message:update')).toMatchObject(all));
});

it('keeps one conversation for two people, which comes back with the next message to who deleted it', async () => {
  // The status alone tells whether the chat exists for Jonas: 404 after he deleted it, 200 once it
  // is back.
  const seen = async () => (await jonas.ask('GET', `/api/conversations/${chat}`)).status;
  expect((await jonas.ask('POST', '/api/conversations', { type: 'direct', participants: [mara.id] })).body.id).toBe(chat);
  await jonas.ask('DELETE', `/api/conversations/${chat}`);
  // Mara gets the same id although Jonas deleted the chat. Her asking must not bring it back to
  // him, so the next check still expects 404; only her message does that.
  expect((await mara.ask('POST', '/api/conversations', { type: 'direct', participants: [jonas.id] })).body.id).toBe(chat);
  expect(await seen()).toBe(404);
  const open = (await goOnline(server, mara)).open(chat);
  await open.joined;
  await open.push('new:local_message', message('m'));
  expect(await seen()).toBe(200);
  const { sync } = await goOnline(server, jonas);
  await soon(() => expect(ids(sync.got('device_sync_realtime'))).toEqual(['m']));
});

it('counts as read what somebody has seen, not what came while they joined for something else or had just left', async () => {
  const [phone, other] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const [open, opposite] = [phone.open(chat), other.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  const receipts = () => phone.presence.got('read_receipt').map(({ messageId }) => messageId);
  const readUntil = async () =>
    (await jonas.ask('GET', `/api/conversations/${chat}`)).body.participants.find((one: { user_id: string }) => one.user_id === jonas.id)
      .last_read_at;

  await open.push('new:local_message', message('unseen'));
  // Jonas's client joins the chat just to ask for a key. Neither the join nor the request may
  // count as reading, so there is no receipt and `last_read_at` stays null.
  await opposite.push('request_sender_key', { target_user_id: mara.id, target_device_id: mara.deviceId });
  expect([receipts(), await readUntil()]).toEqual([[], null]);

  await opposite.push('viewing', { viewing: true });
  const seen = await open.push('new:local_message', message('seen'));
  // 'late' arrives while Jonas is still viewing, but his client names only 'seen' as read before
  // it closes the view. Receipts come for 'unseen' and 'seen', none for 'late'.
  await open.push('new:local_message', message('late'));
  await opposite.push('read', { message_id: 'seen' });
  await opposite.push('viewing', { viewing: false });
  await soon(() => expect(receipts()).toEqual(['unseen', 'seen']));
  // The chat is read up to the date of the message 'seen', not up to the time at which Jonas read
  // it.
  expect(await readUntil()).toBe(seen.message.createdAt);
});

it('dates messages in the order in which they arrive, and keeps a date that fits', async () => {
  const [phone, other] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const [open, opposite] = [phone.open(chat), other.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  const send = async (by: typeof open, id: string, createdAt: unknown) => {
    const { messageWithMedia } = message(id);
    return (await by.push('new:local_message', { messageWithMedia: { ...messageWithMedia, createdAt } })).message.createdAt as string;
  };
  const ago = (ms: number) => new Date(Date.now() - ms).toISOString();
  // The date 10 ms back must be later than all that happened during the setup, or the server would
  // have a reason to change it.
  await new Promise((done) => setTimeout(done, 50));
  const fitting = ago(10);
  // The elements are awaited one by one, so the array holds the dates in order of arrival. After
  // the fitting date come one far ahead, one ten minutes back and one that is no date.
  const dates = [
    await send(open, 'fits', fitting),
    await send(open, 'ahead', '9999-12-31T23:59:59.999Z'),
    await send(opposite, 'behind', ago(600_000)),
    await send(open, 'dateless', 'Zebra'),
  ];
  expect(dates[0]).toBe(fitting);
  // ISO strings of equal length sort like the times they stand for. The copy is needed because
  // `sort` changes its array, which would then be compared with itself.
  expect([...dates].sort()).toEqual(dates);
  expect(new Set(dates).size).toBe(4);
  // `ago(-1000)` lies a second ahead. Order alone would also hold if the year 9999 were kept and
  // later messages dated after it, or if 'Zebra' were kept, since letters sort after digits. This
  // bound rules out both.
  expect((dates[3] ?? '') <= ago(-1000)).toBe(true);
});

it('refuses what is not allowed, with the code that clients act on', async () => {
  const amina = await signIn(server, 'amina@mivra.example', 'amina-phone');
  const [phone, other, stranger] = [await goOnline(server, mara), await goOnline(server, jonas), await goOnline(server, amina)];
  await expect(stranger.open(chat).joined).rejects.toMatchObject({ code: 'NOT_PARTICIPANT' });
  const [open, opposite] = [phone.open(chat), other.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  await open.push('new:local_message', message('first'));
  // 'first' was sent in plain text before the chat became encrypted. From here on plain messages
  // and plain edits are refused.
  await mara.ask('PUT', `/api/conversations/${chat}/powersync`, { is_encrypted: true });

  // The event and its payload are spread into a row of `cases`. `details` comes last, so a case
  // can replace the message id, as the one with 'unknown' does.
  const update = (action: string, details: object) => ['message:update', { action, message_id: 'first', ...details }] as const;
  const again = { target_user_id: mara.id, target_device_id: mara.deviceId, message: { id: 'first', recipients: [] } };
  // Each row names the channel, event, payload and expected code. Jonas's edit is plain as well,
  // yet he gets UNAUTHORIZED and not ENCRYPTION_REQUIRED: whose message it is matters first. His
  // encrypted message fails under an id that Mara's already has, whereas her own repetition in the
  // first test is answered.
  const cases = [
    [open, 'new:local_message', message('plain'), 'ENCRYPTION_REQUIRED'],
    [opposite, 'new:local_message', encrypted('first'), 'INVALID_PAYLOAD'],
    [open, 'new:local_message', { message: { id: 'x', encryption_version: 1 } }, 'INVALID_PAYLOAD'],
    [open, ...update('edit', { content: 'plain' }), 'ENCRYPTION_REQUIRED'],
    [opposite, ...update('edit', { content: 'not mine' }), 'UNAUTHORIZED'],
    [opposite, ...update('delete', { message_ids: ['first'], is_deleted_for_all: true }), 'UNAUTHORIZED'],
    [opposite, 'direct_message_redelivery', again, 'UNAUTHORIZED'],
    [open, ...update('unpin', {}), 'NOT_PINNED'],
    [open, ...update('pin', { message_id: 'unknown' }), 'NOT_FOUND'],
    [open, 'request_sender_key', { target_user_id: amina.id, target_device_id: 'amina-phone' }, 'NOT_PARTICIPANT'],
    [open, 'request_sender_key', {}, 'TARGET_USER_ID_REQUIRED'],
    [open, 'nonsense', {}, 'INVALID_ACTION'],
  ] as const;
  // The event is passed as the message of the expectation, so that a failure names the case.
  for (const [channel, event, payload, code] of cases) await expect(channel.push(event, payload), event).rejects.toMatchObject({ code });

  // This has to come last, as nobody's token works afterwards. A channel joined earlier refuses
  // the next push with a code, while a new join fails with a reason.
  server.controls.expireTokens();
  await expect(open.push('typing', { typing: true })).rejects.toMatchObject({ code: 'AUTH_REQUIRED' });
  await expect(phone.open(chat).joined).rejects.toMatchObject({ reason: 'unauthorized' });
});

it('tells edits, deletions, pins, reactions and typing to those whom they concern', async () => {
  const tablet = await goOnline(server, await signIn(server, 'mara@mivra.example', 'mara-tablet'));
  const [phone, other] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const open = phone.open(chat);
  await open.joined;
  await open.push('new:local_message', message('m'));
  await open.push('message:update', { action: 'edit', message_id: 'm', content: 'new', edited_at: 'then' });
  await open.push('message:update', { action: 'pin', message_id: 'm', pinned_at: 'then' });
  // Deleting for herself concerns Mara's devices only: her tablet hears of it, and Jonas's list
  // below has three entries instead of four.
  await open.push('message:update', { action: 'delete', message_ids: ['m'], is_deleted_for_all: false });
  await open.push('message:update', { action: 'delete', message_ids: ['m'], is_deleted_for_all: true });
  const actions = (sync: typeof other.sync) => sync.got('message:update').map(({ action, isDeletedForAll }) => [action, isDeletedForAll]);
  await soon(() =>
    expect(actions(tablet.sync)).toEqual([
      ['edit', undefined],
      ['pin', undefined],
      ['delete', false],
      ['delete', true],
    ]),
  );
  expect(actions(other.sync)).toEqual([
    ['edit', undefined],
    ['pin', undefined],
    ['delete', true],
  ]);
  expect(other.sync.got('message:update')[0]).toMatchObject({
    messageId: 'm',
    content: 'new',
    editedAt: 'then',
    senderId: mara.id,
    isEdited: true,
  });
  // Whoever wasn't there finds the same line later.
  const [pin, ...others] = (await jonas.ask('GET', `/api/conversations/${chat}/notices`)).body.notices;
  // `others` must be empty: of the edit, the pin and the deletions, only the pin leaves a line in
  // the chat.
  expect([pin, others]).toEqual([expect.objectContaining({ notificationType: 'MESSAGE_PINNED', senderName: 'Mara', messageID: 'm' }), []]);
  await soon(() => expect(other.inbox.got('notification:msg')).toContainEqual(pin));

  const opposite = other.open(chat);
  await opposite.joined;
  // Said again by whoever types on.
  for (const typing of [false, true, true]) await opposite.push('typing', { typing });
  // Jonas never says that he has stopped. Leaving the channel has to say it for him, or Mara would
  // see him typing on. The first `false` changes nothing and isn't told, so three indicators
  // arrive: two for the repeated `true` and one for leaving.
  opposite.channel.leave();
  const isTyping = { typing: true, userName: 'Jonas' };
  await soon(() => expect(phone.presence.got('typing_indicator')).toMatchObject([isTyping, isTyping, { typing: false }]));
  await open.push('reaction:add', { reaction: { id: 'r', messageId: 'm', emoji: '👍' } });
  // Mara's reaction, sent over the socket, already has the id 'r', so Jonas can't use it over REST
  // either.
  expect((await jonas.ask('POST', '/api/message-reactions', { id: 'r' })).status).toBe(409);
});

it('limits what one person can put on others, whichever way it is sent', async () => {
  const [phone, other] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const [open, opposite] = [phone.open(chat), other.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  await open.push('new:local_message', message('m'));
  // Thirty different emojis, from U+1F600 on, so that no reaction is a repetition of another.
  const marks = Array.from({ length: 30 }, (_, at) => String.fromCodePoint(0x1f600 + at));
  const statuses = new Map<number, number>();
  for (const [at, emoji] of marks.entries()) {
    const reaction = { id: `r${at}`, message_id: 'm', user_id: mara.id, conversation_id: chat, emoji };
    const { status } = await mara.ask('POST', '/api/message-reactions', reaction);
    statuses.set(status, (statuses.get(status) ?? 0) + 1);
  }
  // A `Map` keeps the order in which its keys first came, so the first count belongs to the status
  // of the first answer: 20 reactions get one answer and the other 10 another.
  expect([...statuses.values()]).toEqual([20, 10]);

  const long = 'x'.repeat(5_000_000);
  await opposite.push('reaction:add', { reaction: { id: 'r', messageId: 'm', emoji: '👍', createdAt: long } });
  await soon(() => expect(open.got('reaction:added')).toHaveLength(1));
  // The five million letters sent as a date parse to NaN. The reaction itself is accepted, but
  // Mara must receive it with a real date instead.
  expect(Date.parse(open.got('reaction:added')[0]?.reaction.createdAt)).not.toBeNaN();

  const recipients = [{ user_id: jonas.id, device_id: jonas.deviceId, ciphertext: long, message_type: 'prekey' }];
  // Mara wrote 'm' and Jonas is in the chat, so the size of the ciphertext is what is left to
  // refuse. The oversized pin date below is refused likewise, not replaced as the reaction's date
  // was.
  const again = { target_user_id: jonas.id, target_device_id: jonas.deviceId, message: { ...encrypted('m').message, recipients } };
  await expect(open.push('direct_message_redelivery', again)).rejects.toMatchObject({ code: 'TOO_LARGE' });
  await expect(open.push('message:update', { action: 'pin', message_id: 'm', pinned_at: long })).rejects.toMatchObject({
    code: 'TOO_LARGE',
  });
});

it('gives whoever signs in what they hadn’t read, and nothing that they had', async () => {
  const [phone, other] = [await goOnline(server, mara), await goOnline(server, jonas)];
  const [open, opposite] = [phone.open(chat), other.open(chat)];
  await Promise.all([open.joined, opposite.joined]);
  for (const id of ['read', 'unread', 'unwanted']) await open.push('new:local_message', message(id));
  await opposite.push('read', { message_id: 'read' });
  // Without `is_deleted_for_all` the deletion counts for Jonas alone, as the expected
  // `isDeletedForAll: false` shows.
  await opposite.push('message:update', { action: 'delete', message_ids: ['unwanted', 'read'] });
  await jonas.ask('POST', '/api/auth/logout', {});
  // The sign-out has to close the socket before 'meanwhile' is sent, or the message could still
  // reach the old connection.
  await soon(() => expect(other.socket.isConnected()).toBe(false));
  await open.push('new:local_message', message('meanwhile'));
  // The second sign-in follows a sign-out of which nothing is known here.
  for (const device of ['jonas-phone', 'jonas-phone', 'jonas-laptop']) {
    const back = await goOnline(server, await signIn(server, 'jonas@mivra.example', device));
    // Each sign-in gets the full list again, even the same phone the second time. 'read' stays
    // away because Jonas had read it, but 'unwanted' comes although he deleted it.
    await soon(() => expect(ids(back.sync.got('device_sync_realtime'))).toEqual(['unread', 'unwanted', 'meanwhile']));
    // It goes again there, and so does a copy out of a backup.
    const deletion = {
      action: 'delete',
      messageIds: ['unwanted', 'read'],
      isDeletedForAll: false,
      conversationId: chat,
      senderId: jonas.id,
    };
    // One deletion names both ids, also 'read', which wasn't sent again. It removes 'unwanted',
    // which has just come.
    await soon(() => expect(back.sync.got('message:update')).toMatchObject([deletion]));
  }
});
