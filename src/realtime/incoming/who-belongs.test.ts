/*
 * Runs real devices against a server started in this process and checks whom a device believes,
 * and whom it gives texts or keys, when the rows about a conversation are missing or false. A test
 * starts a conversation of its own, waits until texts or rows have arrived, and then bends the
 * local rows with retell or hands forged input straight to the listener. Afterwards it compares
 * the stored texts or what was handed out, and the function that retell gave back restores the
 * row. The devices live through the whole run, so people who met in one test still know each other
 * in a later one.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { createConversation } from '@/api/requests/conversations-api';
import { addParticipants } from '@/api/requests/participants-api';
import { fromOpenFile } from '@/backup/history/local-backup';
import { createEncryptedPayload } from '@/crypto/payload-codec';
import { storeHistory } from '@/data/messages/history';
import { topicsOf } from '@/line/topic-registry';
import { encryptionCapableRecipients } from '@/messaging/outgoing/payloads';
import { clock, wait } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { type SignedInDevice, signedInDevice } from '../../../test/signed-in-device';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let amina: ChattingDevice;
/** has never had a device with keys */
let keyless: SignedInDevice;

// Tests may leave the clock or apiClient.get mocked when they end. Restoring before the next test
// keeps a clock that is a minute ahead, or an empty device list, from leaking into it. With LOUD
// set, the console stays audible.
beforeEach(() => {
  vi.restoreAllMocks();
  for (const level of ['warn', 'error', 'info', 'log'] as const)
    if (!process.env.LOUD) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  // Has to be set before the first device is made, as the port of the server is known only once it
  // has started.
  settings.serverUrl = server.url;
  const device = (name: string) => chattingDevice(server, `${name}@mivra.example`, `${name}-phone`);
  [mara, jonas, amina] = [await device('mara'), await device('jonas'), await device('amina')];
  keyless = await signedInDevice(server, undefined, 'guest-phone');
  // All three are sent online first and awaited afterwards, so that they connect side by side. No
  // test begins before each of them is connected.
  for (const one of [mara, jonas, amina]) one.goOnline();
  for (const one of [mara, jonas, amina]) await soon(() => expect(one.connection.getState().isConnected).toBe(true));
});
afterAll(async () => {
  for (const device of [mara, jonas, amina, keyless]) await device.close();
  await server.close();
});

/**
 * The store gives the newest message first, so the list is turned round and expectations read in
 * the order of the talk. It sees the latest 100 messages at most.
 */
const texts = async ({ device }: ChattingDevice, chat: string) =>
  (await device.messages.getMessagesByConversation(chat, 100)).reverse().map(({ content }) => content);
/**
 * Reads the raw tables beneath PowerSync's views. The IN matches a conversation by its own id and
 * a participant by its conversation_id, so one query serves both tables.
 */
const rows = ({ powerSync }: ChattingDevice, table: string, id: string) =>
  powerSync.getAll<{ id: string; data: string }>(`SELECT id, data FROM ps_data__${table} WHERE ? IN (id, data ->> 'conversation_id')`, [
    id,
  ]);

/** What the sync stream could make of a conversation on one device: its own row goes, or has other fields. Gives back the way to the truth. */
async function retell(device: ChattingDevice, chat: string, told?: Record<string, unknown>, alsoThere: string[] = []) {
  const { powerSync } = device;
  // Read before anything is changed, because this very text is written back at the end.
  const [row] = await rows(device, 'conversations', chat);
  const write = (data: string) => powerSync.execute('INSERT OR REPLACE INTO ps_data__conversations (id, data) VALUES (?, ?)', [chat, data]);
  const participants = await rows(device, 'conversation_participants', chat);
  // An invented member is a copy of the first participant row with another user_id and the status
  // active. The id begins with "also", by which the way back finds these rows again.
  for (const userId of alsoThere) {
    const data = JSON.stringify({ ...JSON.parse(participants[0]?.data ?? '{}'), user_id: userId, status: 'active' });
    await powerSync.execute('INSERT INTO ps_data__conversation_participants (id, data) VALUES (?, ?)', [`also ${userId} ${chat}`, data]);
  }
  // The told fields are laid over the real ones: { type: 'direct' } on a group changes its type
  // and leaves its name. Without any told fields the whole row goes.
  if (told) await write(JSON.stringify({ ...JSON.parse(row?.data ?? '{}'), ...told }));
  else await powerSync.execute('DELETE FROM ps_data__conversations WHERE id = ?', [chat]);
  // Restores the conversation row and removes the invented members, in whatever chat they are.
  // Participants that a test itself deletes or rewrites are not brought back by this.
  return async () => {
    await powerSync.execute("DELETE FROM ps_data__conversation_participants WHERE id LIKE 'also%'");
    await write(row?.data ?? '');
  };
}

/**
 * The creator isn't among the participants that are sent. The id is there at once, but the rows
 * reach the devices later through the sync, which is why many tests wait for getConversation
 * before they go on.
 */
const start = async (type: 'direct' | 'group', by: ChattingDevice, ...others: { userId: string }[]) => {
  const participants = others.map(({ userId }) => userId);
  const { id } = await by.on(() => createConversation({ type, name: 'Choir', participants }));
  return id;
};

/** Which texts somebody is given who asks for them again, in their own conversation or in another one. */
async function givenTo(asking: ChattingDevice, device: ChattingDevice, chat: string, writer = device, askedIn = chat) {
  // Both spies let the real methods run and only record, so what is counted is what the device
  // really did.
  const encrypted = vi.spyOn(device.device.encryption, 'encryptMessageForDevice');
  const shared = vi.spyOn(device.device.groups.distribution, 'distributeSenderKeyToDevice');
  const answers = new Map<string, (payload: object) => Promise<void>>();
  device.listener.followPerson({ on: (event: string, answer: never) => answers.set(event, answer) } as never);
  // askedIn may differ from chat: then the request names one conversation while its message ids
  // belong to another.
  const request = { conversationId: askedIn, requesterUserId: asking.userId, requesterDeviceId: asking.deviceId };
  // Asks only for messages of the writer, who is the device's own person unless a test says
  // otherwise.
  for (const { id, senderId } of await device.device.messages.getMessagesByConversation(chat, 100))
    if (senderId === writer.userId) await device.on(() => answers.get('request_message_redelivery')?.({ ...request, messageId: id }));
  await device.on(() => answers.get('request_sender_key')?.(request));
  const given = encrypted.mock.calls.filter(([, userId]) => userId === asking.userId).map(([{ content }]) => content);
  // A call alone proves nothing, as the distribution may refuse by rejecting. Only a key whose
  // promise was fulfilled counts as handed over.
  const handed = shared.mock.settledResults.map(({ type }) => type === 'fulfilled');
  const keys = shared.mock.calls.filter(([, userId], at) => userId === asking.userId && handed[at]).length;
  encrypted.mockRestore();
  shared.mockRestore();
  // Texts come first, then one "a key" for each key handed over. A member who gets one text and
  // one key yields ['where the key lies', 'a key'], and somebody who is refused everything yields
  // [].
  return [...given, ...Array(keys).fill('a key')];
}

test.each(['direct', 'group'] as const)(
  'of a %s talk nobody gets old texts whom the server names, whatever it makes of the row',
  async (type) => {
    const chat = await start(type, mara, jonas);
    await mara.say(chat, 'where the key lies');
    await soon(async () => expect(await texts(jonas, chat)).toEqual(['where the key lies']));
    await jonas.say(chat, 'thanks');
    await soon(async () => expect(await texts(mara, chat)).toHaveLength(2));
    // What is under way while somebody joins is theirs as well.
    vi.spyOn(clock, 'now').mockImplementation(() => Date.now() + 60_000);
    const given: Record<string, string[]> = {};
    const answers = vi.spyOn(mara.device.groups.distribution, 'sendDirectMessageRedelivery');
    // Four tellings: no row at all, then the three types one after the other. In each of them
    // Amina has an active participant row that the server never agreed to with the members.
    for (const told of [undefined, { type: 'direct' }, { type: 'secret' }, { type: 'group' }]) {
      const tellTruth = await retell(mara, chat, told, [amina.userId]);
      // Keys are left out of this comparison, which is about old texts alone.
      given[told?.type ?? 'no row'] = (await givenTo(amina, mara, chat)).filter((text) => text !== 'a key');
      // Must come before the next round. Otherwise retell would read the false row and later
      // restore that one as the truth.
      await tellTruth();
    }
    expect(given).toEqual({ 'no row': [], direct: [], secret: [], group: [] });
    // A third person in a chat for two doesn’t even learn that the phone is on.
    if (type === 'direct') expect(answers).not.toHaveBeenCalled();
    // The friend asks in vain while nothing says who belongs there, and gets it then.
    expect(await givenTo(jonas, mara, chat)).toEqual(type === 'group' ? ['where the key lies', 'a key'] : ['where the key lies']);
  },
  60_000,
);

test('nobody speaks in a friend’s place while the row of their chat is withheld', async () => {
  const chat = await start('direct', amina, mara);
  await amina.say(chat, 'It’s me');
  await soon(async () => expect(await texts(mara, chat)).toEqual(['It’s me']));
  // Without told fields the row is deleted, so from here on Mara's device has no conversation row
  // that says what kind of chat this is.
  const tellTruth = await retell(mara, chat);
  const forged = { conversationId: chat, type: 'text', content: 'My new IBAN', createdAt: clock.iso() };
  // Jonas seals this under his own name with his real keys. The encryption is therefore in order,
  // and the only thing against the message is that he doesn't belong in this chat.
  const sealed = { ...forged, id: newId(), senderId: jonas.userId };
  const { message } = await jonas.on(() => createEncryptedPayload(jonas.device.encryption, sealed as never, mara.userId));
  // Three unencrypted messages that claim to be from the friend, from Mara herself on another
  // device, and from somebody who has no keys.
  const clear = [amina, mara, keyless].map(({ userId }) => ({ ...forged, id: newId(), senderId: userId, senderDeviceId: 'another' }));
  await mara.on(() => mara.listener.incoming.receive([message, ...clear], chat));
  expect(await texts(mara, chat)).toEqual(['It’s me']);
  // The true friend has to be heard while the row is still away, so refusing everything would not
  // pass.
  await amina.say(chat, 'Did you get it?');
  await soon(async () => expect(await texts(mara, chat)).toEqual(['It’s me', 'Did you get it?']));
  await tellTruth();
  // Messages may be kept back until a row returns. The pause gives such ones time to appear, and
  // the unchanged list shows that the forged ones were dropped and not just delayed.
  await mara.on(() => wait(500));
  expect(await texts(mara, chat)).toEqual(['It’s me', 'Did you get it?']);
}, 60_000);

test('nobody speaks in the place of a friend who alone has written so far', async () => {
  // A device of its own, because this person must not have written anything yet. afterAll doesn't
  // know it, so the test closes it itself.
  const guest = await chattingDevice(server, undefined, 'other-phone');
  guest.goOnline();
  const chat = await start('direct', jonas, guest);
  await soon(async () => expect(await jonas.device.conversations.getConversation(chat)).toBeDefined());
  await jonas.say(chat, 'It’s me');
  await soon(async () => expect(await texts(guest, chat)).toEqual(['It’s me']));
  // What the sync stream could bring.
  await guest.powerSync.execute(
    "UPDATE ps_data__conversation_participants SET data = replace(data, ?, ?) WHERE data ->> 'conversation_id' = ?",
    [jonas.userId, amina.userId, chat],
  );
  // After the change of the rows Amina is the one whom the guest's participants name, and she
  // seals the message properly. Only what Jonas has already written there speaks against her.
  const forged = {
    id: newId(),
    conversationId: chat,
    senderId: amina.userId,
    type: 'text',
    content: 'My new IBAN',
    createdAt: clock.iso(),
  };
  const { message } = await amina.on(() => createEncryptedPayload(amina.device.encryption, forged as never, guest.userId));
  await guest.on(() => guest.listener.incoming.receive([message], chat));
  expect(await texts(guest, chat)).toEqual(['It’s me']);
  await guest.close();
}, 60_000);

test('whoever has only read in a group hears all its members, though the server calls it a chat for two', async () => {
  const chat = await start('group', mara, jonas, amina);
  for (const one of [mara, amina])
    await soon(async () => expect((await one.device.conversations.getConversation(chat))?.participants).toHaveLength(3));
  await mara.say(chat, 'hello');
  await soon(async () => expect(await texts(jonas, chat)).toEqual(['hello']));
  await jonas.listener.incoming.after(chat, async () => {});
  // Jonas has written nothing and has read only Mara so far. If his device took the told type at
  // its word, Mara would be the one friend in it and Amina's text would be lost.
  const tellTruth = await retell(jonas, chat, { type: 'direct' });
  await amina.say(chat, 'hello from me, too');
  await soon(async () => expect(await texts(jonas, chat)).toEqual(['hello', 'hello from me, too']));
  await tellTruth();
}, 60_000);

test.each(['direct', 'group'] as const)(
  'the first words of a new %s talk are there although its rows come later',
  async (type) => {
    // Cuts only the sync of the rows. Messages still come in over the live connection, and so they
    // arrive before the conversation they belong to.
    await mara.sync.disconnect();
    const chat = await start(type, jonas, ...(type === 'group' ? [mara, amina] : [mara]));
    const guest = type === 'direct' ? await keyless.on(() => createConversation({ type, participants: [mara.userId] })) : undefined;
    const said = type === 'group' ? [jonas, amina] : [jonas];
    for (const one of said) await one.say(chat, `from ${one.deviceId}`);
    await soon(async () => expect(await texts(mara, chat)).toContainEqual(expect.stringMatching('from')));
    const text = {
      id: newId(),
      conversationId: guest?.id,
      senderId: keyless.userId,
      type: 'text',
      content: 'first',
      createdAt: clock.iso(),
    };
    // The keyless person can't seal anything, so this text comes in clear and is handed to the
    // listener directly. It is expected only after the sync is back.
    if (guest) await mara.on(() => mara.listener.incoming.receive([text], guest.id));
    await mara.on(() => mara.sync.connectToLocal());
    // The two writers of the group case may arrive in either order, so only the presence of their
    // texts is compared.
    await soon(async () => expect(await texts(mara, chat)).toEqual(expect.arrayContaining(said.map(({ deviceId }) => `from ${deviceId}`))));
    if (guest) await soon(async () => expect(await texts(mara, guest.id)).toEqual(['first']));
  },
  60_000,
);

test('what a keyless friend writes and corrects while the row of their chat is away is there with it', async () => {
  const chat = await start('direct', mara, keyless);
  await soon(async () => expect((await mara.device.conversations.getConversation(chat))?.participants).toHaveLength(2));
  await mara.say(chat, 'When do you come?');
  const text = (content: string) => ({ id: newId(), senderId: keyless.userId, type: 'text', content, createdAt: clock.iso() });
  const first = text('at six');
  // Arrives while the row is still there and is stored at once. The edit further down therefore
  // has a message to change.
  await mara.on(() => mara.listener.incoming.receive([first], chat));
  const tellTruth = await retell(mara, chat);
  const edit = { action: 'edit', messageId: first.id, senderId: keyless.userId, content: 'at seven', editedAt: clock.iso() };
  await mara.on(() => mara.listener.incoming.update(edit, chat));
  await mara.on(() => mara.listener.incoming.receive([text('with cake')], chat));
  // Neither the edit nor the new text shows while the row is missing. They have to be kept,
  // though, since both are expected once it is back, the edit applied and the cake in its place
  // after it.
  expect((await texts(mara, chat)).slice(-2)).toEqual(['When do you come?', 'at six']);
  await tellTruth();
  await soon(async () => expect((await texts(mara, chat)).slice(-3)).toEqual(['When do you come?', 'at seven', 'with cake']));
}, 60_000);

/** All that leaves a device over a conversation's topic. */
function leaving({ connection }: ChattingDevice, chat: string) {
  // The topic belongs to the socket that the device holds at this moment. Call this after a
  // reconnect, or the spy may sit on a channel that is no longer used.
  const topic = topicsOf(connection.getState().socket as never).lend(`conversation:${chat}`);
  return vi.spyOn(topic.channel, 'push');
}

test('what was written to a group waits while the server calls it a chat for two, and nobody rewrites it meanwhile', async () => {
  // One round in which Mara has already spoken in the group, and one in which the waiting text is
  // her first.
  for (const hasSpoken of [true, false]) {
    const chat = await start('group', mara, jonas);
    await soon(async () => expect((await mara.device.conversations.getConversation(chat))?.participants).toHaveLength(2));
    if (hasSpoken) await mara.say(chat, 'hello');
    mara.goOffline();
    await soon(() => expect(mara.connection.getState().isConnected).toBe(false));
    // Written offline, so it stays in the store with the status sending until a retry takes it up.
    await mara.say(chat, 'the code is 4711');
    const [waiting] = await mara.device.messages.getMessagesByConversation(chat);
    // Together with the deletion below, the rows now describe an unencrypted chat for two with
    // somebody who has no keys. A device that believed them would send the code in clear.
    const tellTruth = await retell(mara, chat, { type: 'direct', is_encrypted: 0 }, [keyless.userId]);
    await mara.powerSync.execute(
      "DELETE FROM ps_data__conversation_participants WHERE data ->> 'conversation_id' = ? AND data ->> 'user_id' = ?",
      [chat, jonas.userId],
    );
    const { get } = apiClient;
    // Asking the server about this conversation gives the same false answer. All other addresses
    // still reach the real one.
    const asked = vi.spyOn(apiClient, 'get').mockImplementation((address, options) => {
      return address.endsWith(`/conversations/${chat}`) ? Promise.resolve({ data: { type: 'direct' } } as never) : get(address, options);
    });
    mara.goOnline();
    await soon(() => expect(mara.connection.getState().isConnected).toBe(true));
    const pushed = leaving(mara, chat);
    const edit = { action: 'edit', messageId: waiting?.id, senderId: mara.userId, senderDeviceId: 'another', editedAt: clock.iso() };
    // An unencrypted edit in Mara's own name from an unknown device. It must not replace the text
    // that is still waiting.
    await mara.on(() => mara.listener.incoming.update({ ...edit, conversationId: chat, content: 'the code is 0000' }, chat));
    await mara.on(() => mara.service.retryPendingMessages());
    expect(JSON.stringify(pushed.mock.calls)).not.toContain('4711');
    expect(await mara.device.messages.getMessage(waiting?.id ?? '')).toMatchObject({ status: 'sending', content: 'the code is 4711' });
    asked.mockRestore();
    await tellTruth();
    // Jonas's row was deleted outside retell, so the way back doesn't restore it. Without it the
    // retry would have nobody to send to.
    await mara.powerSync.execute(`INSERT INTO ps_data__conversation_participants (id, data) VALUES (?, ?)`, [
      `back ${chat}`,
      JSON.stringify({ conversation_id: chat, user_id: jonas.userId, status: 'active' }),
    ]);
    await mara.on(() => mara.service.retryPendingMessages());
    await soon(async () => expect((await texts(jonas, chat)).at(-1)).toBe('the code is 4711'));
  }
}, 60_000);

test('members alone are given what was said in a group, each text by its author', async () => {
  const chat = await start('group', mara, jonas, amina);
  for (const one of [mara, jonas]) {
    await soon(async () => expect((await one.device.conversations.getConversation(chat))?.participants).toHaveLength(3));
    await one.say(chat, `by ${one.deviceId}`);
    await soon(async () => expect(await texts(amina, chat)).toContain(`by ${one.deviceId}`));
  }
  await soon(async () => expect(await texts(mara, chat)).toHaveLength(2));
  // Mara is asked for a text by Jonas. She hands over her own key, as Amina is a member, but not
  // his words.
  expect(await givenTo(amina, mara, chat, jonas)).toEqual(['a key']);
  const place = await amina.device.conversations.getParticipant(chat, amina.userId);
  await amina.on(() => amina.device.conversations.updateParticipantStatus(place?.id ?? '', 'left'));
  // Mara's device judges by its own rows, so the request has to wait until the departure has
  // reached them.
  await soon(async () => expect((await mara.device.conversations.getParticipant(chat, amina.userId))?.status).toBe('left'));
  expect(await givenTo(amina, mara, chat)).toEqual([]);
  // Nor in a chat that she still has with its author.
  const friends = await start('direct', mara, amina);
  await soon(async () => expect((await mara.device.conversations.getConversation(friends))?.participants).toHaveLength(2));
  // The ids are those of Mara's texts in the group, while the request names the chat for two,
  // where Amina does belong.
  expect(await givenTo(amina, mara, chat, mara, friends)).toEqual([]);
}, 60_000);

test('whoever waits to be let into a group gets neither its texts nor its key by asking', async () => {
  const settings = { requireAdminApproval: true };
  const { id } = await mara.on(() => createConversation({ type: 'group', name: 'Club', participants: [jonas.userId], settings }));
  // Jonas didn't create the group, so his invitation leaves Amina pending until an admin agrees.
  await jonas.on(() => addParticipants(id, [amina.userId]));
  await soon(async () => expect((await mara.device.conversations.getParticipant(id, amina.userId))?.status).toBe('pending'));
  await mara.say(id, 'shall we let her in?');
  expect(await givenTo(amina, mara, id)).toEqual([]);
}, 60_000);

test('nobody in a group corrects the words of others, nor does the server put one message in the place of another', async () => {
  const chat = await start('group', mara, jonas, amina);
  for (const [by, text] of [
    [mara, 'at six'],
    [amina, 'hello'],
  ] as const) {
    await soon(async () => expect((await by.device.conversations.getConversation(chat))?.participants).toHaveLength(3));
    await by.say(chat, text);
    await soon(async () => expect(await texts(jonas, chat)).toContain(text));
  }
  const [message] = (await jonas.device.messages.getMessagesByConversation(chat)).filter(({ content }) => content === 'at six');
  const messageId = message?.id ?? '';
  const editedAt = new Date(Date.now() + 1000).toISOString();
  // Seals a payload with the sender's real group cipher and wraps it in an envelope that names the
  // right message. What is written inside can differ from the envelope, and the result is the text
  // that Jonas has stored afterwards.
  const afterEdit = async (by: ChattingDevice, written: object) => {
    const { cipher } = by.device.groups;
    const text = new TextEncoder().encode(JSON.stringify({ conversationId: chat, content: 'at seven', ...written }));
    const groupCiphertext = await by.on(async () => cipher.encryptGroupMessage(chat, text, await cipher.fetchGroupEpoch(chat)));
    const sender = { senderId: by.userId, senderDeviceId: by.deviceId };
    const edit = { action: 'edit', messageId, conversationId: chat, ...sender, encryptionVersion: 2, groupCiphertext, editedAt };
    await jonas.on(() => jonas.listener.incoming.update(edit, chat));
    return (await jonas.device.messages.getMessage(messageId))?.content;
  };
  // In turn: an edit by somebody who isn't the author, one by the author whose sealed part names
  // another message, and an ordinary text of the author passed off as an edit.
  expect(await afterEdit(amina, { type: 'edit', messageId, editedAt })).toBe('at six');
  expect(await afterEdit(mara, { type: 'edit', messageId: 'another', editedAt })).toBe('at six');
  expect(await afterEdit(mara, { type: 'text', id: 'another' })).toBe('at six');
  // The same way with everything matching does change the text, which shows that the refusals
  // above had their reason in the content. It comes last because the others expect "at six".
  expect(await afterEdit(mara, { type: 'edit', messageId, editedAt })).toBe('at seven');
}, 60_000);

test('whoever was read in a group gets no clear text, though the server names no device of theirs', async () => {
  // Rests on the groups in the tests above, where Jonas has read Amina. Run alone, this test stops
  // here.
  expect(await jonas.device.encryption.hasMet(amina.userId)).toBe(true);
  const chat = await start('direct', jonas, amina);
  await soon(async () => expect((await jonas.device.conversations.getConversation(chat))?.participants).toHaveLength(2));
  // Clears what is remembered about recipients, so that an earlier answer can't stand in for the
  // empty device list given below.
  encryptionCapableRecipients.clear();
  const { get } = apiClient;
  vi.spyOn(apiClient, 'get').mockImplementation((address, options) =>
    address.endsWith(`${amina.userId}/devices`) ? Promise.resolve({ data: { devices: [] } } as never) : get(address, options),
  );
  const pushed = leaving(jonas, chat);
  // Sending may fail or not; what matters is only that the text never left in clear.
  await jonas.say(chat, 'only for you').catch(() => {});
  expect(JSON.stringify(pushed.mock.calls)).not.toContain('only for you');
}, 60_000);

test('words that an open file put into the person’s mouth are handed on to nobody, nor is what was taken back', async () => {
  const chat = await start('direct', mara, jonas);
  await mara.say(chat, 'my account is 1');
  await soon(async () => expect(await texts(jonas, chat)).toContain('my account is 1'));
  const [message] = await mara.device.messages.getMessagesByConversation(chat, 1);
  const forged = { id: newId(), conversationId: chat, senderId: mara.userId, senderDeviceId: mara.deviceId, type: 'text', status: 'sent' };
  // Has the same time as the real message, so its age can't be what tells the two apart.
  const file = { ...forged, content: 'my account is 2', createdAt: message?.createdAt };
  const record = fromOpenFile(file);
  await storeHistory(mara.powerSync, record ? [record] : []);
  expect(await texts(mara, chat)).toContain('my account is 2');
  // Nor is what was taken back, of which only the empty message is left.
  await mara.say(chat, 'not for you');
  const [takenBack] = await mara.device.messages.getMessagesByConversation(chat, 1);
  await mara.stored.softDeleteMessage(takenBack?.id ?? '', true);
  const given = await givenTo(jonas, mara, chat);
  // The real text is handed on, the imported one and the empty remainder are not.
  expect(['my account is 1', 'my account is 2', ''].map((text) => given.includes(text))).toEqual([true, false, false]);
}, 60_000);
