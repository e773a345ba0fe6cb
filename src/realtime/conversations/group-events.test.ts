/*
 * Checks how a device deals with group messages whose sender key is missing, with changes of
 * membership, and with the question who may read a message. Device, listener and database are
 * real, while the group encryption is replaced by an object that takes JSON for ciphertext.
 * beforeEach collects the handlers that followPerson registers, and hear calls one of them and
 * waits for its end, so no server is needed. The set keys decides whose sender key is there, and
 * the tests fill it midway to let a key arrive.
 */
import { Socket } from 'phoenix';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createChatStore } from '@/chat/store/chat-store';
import { E2EError } from '@/crypto/e2e-error';
import { KeyHolders } from '@/crypto/groups/key-holders';
import type { Keep } from '@/crypto/sessions/open-together';
import { OwnDevice } from '@/device/own-device';
import type { Topic } from '@/line/topic-registry';
import { idsFrom } from '@/platform/basics/ids';
import { openDatabase } from '../../../test/open-database';
import { DeviceListener } from '../device-listener';

const [ME, PHONE, ANN, LAPTOP, GROUP] = ['me', 'phone', 'ann', 'laptop', 'group'];
const encode = (payload: object) => new TextEncoder().encode(JSON.stringify(payload));

let opened: Awaited<ReturnType<typeof openDatabase>>;
let device: OwnDevice;
let listener: DeviceListener;
let hear: (event: string, payload: object) => Promise<void>;
/** whose keys this device has */
let keys: Set<string>;

const groups = {
  cipher: {
    fetchGroupEpoch: vi.fn(async () => 3),
    setGroupEpoch: vi.fn(async () => {}),
    // An entry reads "user:device". The set is looked up at each call, so the new one from
    // beforeEach and keys added during a test count at once.
    hasSenderKey: async (_group: string, userId: string, deviceId: string) => keys.has(`${userId}:${deviceId}`),
    decryptGroupMessage: vi.fn(async (_group: string, userId: string, deviceId: string, message: { ciphertext: string }, keep: Keep) => {
      const { ciphertext } = message;
      // The missing key is checked before the two words that stand for failures, so "spent" and
      // "broken" also wait like any other message until the key is there.
      if (!keys.has(`${userId}:${deviceId}`)) throw new E2EError('no key', 'GROUP_SENDER_KEY_MISSING');
      if (ciphertext === 'spent') throw new E2EError('too late', 'GROUP_MESSAGE_KEY_EXPIRED');
      if (ciphertext === 'broken') throw new Error('the database is busy');
      const plaintext = encode(JSON.parse(ciphertext));
      const write = keep(plaintext, 'the laptop');
      // The write that keep gives back runs before the plaintext is returned, so a failed write
      // makes the whole decryption fail.
      if (write) await opened.db.transaction(write);
      return plaintext;
    }),
  },
  receiver: { processReceivedDistribution: async () => ({ conversationId: GROUP, senderUserId: ANN, senderDeviceId: LAPTOP }) },
  distribution: { distributeSenderKeyToDevice: vi.fn(async () => {}) },
  membership: { handleMemberAdded: vi.fn(), handleMemberRemoved: vi.fn(), handleLeftGroup: vi.fn(async () => {}) },
};

beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  keys = new Set();
  opened = await openDatabase();
  device = new OwnDevice(opened, ME, PHONE, createChatStore(), () => null, groups as unknown as OwnDevice['groups']);
  listener = new DeviceListener(device);
  const handlers: Record<string, (payload: object) => Promise<void>> = {};
  const topic = { on: (event: string, handler: never) => Object.assign(handlers, { [event]: handler }) };
  listener.followPerson(topic as unknown as Topic);
  // An event that nobody has registered passes without an error, so a misspelt name would simply
  // do nothing.
  hear = async (event, payload) => handlers[event]?.(payload);
});
afterEach(() => opened.close());

/**
 * One number sets both the iteration and the second of createdAt: 4 gives "4" and 10:00:04. It
 * fills a single digit, so only 0 to 9 make a valid time.
 */
const envelope = (iteration: number, ciphertext: object | string) => ({
  conversationId: GROUP,
  senderId: ANN,
  senderDeviceId: LAPTOP,
  createdAt: `2024-05-01T10:00:0${iteration}.000Z`,
  encryptionVersion: 2,
  group_ciphertext: {
    sender_key_id: '7',
    iteration: String(iteration),
    group_epoch: 2,
    ciphertext: typeof ciphertext === 'string' ? ciphertext : JSON.stringify(ciphertext),
    signature: 's',
  },
});
const message = (id: string, iteration: number, ciphertext?: string) => ({
  ...envelope(iteration, ciphertext ?? { content: id, type: 'text' }),
  id,
});
const waiting = async () => (await device.pendingGroupMessages.listForSender(GROUP, ANN, LAPTOP)).map(({ id }) => id);

test('what comes before its key waits, and is read in order once the key is here', async () => {
  const late = '2024-05-02T10:00:00.000Z';
  const edit = { type: 'edit', messageId: 'first', content: 'first, mended' };
  await listener.incoming.receive(
    [message('third', 4), message('first', 2), message('gone', 1, 'spent'), message('busy', 5, 'broken')],
    GROUP,
  );
  await listener.incoming.update({ ...envelope(3, edit), action: 'edit', messageId: 'first', editedAt: late }, GROUP);
  expect(await device.messages.getMessagesByConversation(GROUP)).toEqual([]);
  // They came as 4, 2, 1, 5 and then the edit as 3, but wait in the order 1 to 5. The edit has an
  // id of its own, made from the message and the time of editing, so it doesn't replace "first",
  // which it needs to be read before it.
  expect(await waiting()).toEqual(['gone', 'first', `first:edit:${late}`, 'third', 'busy']);

  await hear('sender_key_received', { targetDeviceId: 'another' });
  // The key is added between the two events: the first names another device and finds nothing to
  // read, the second names this one and sets off the reading.
  keys.add(`${ANN}:${LAPTOP}`);
  await hear('sender_key_received', { targetDeviceId: PHONE });
  const rows = (await device.messages.getMessagesByConversation(GROUP)).map(({ content, status, isEdited }) => [content, status, isEdited]);
  expect(rows).toEqual([
    ['third', 'delivered', false],
    ['first, mended', 'delivered', true],
  ]);
  // "gone" has left the queue without a row, since an expired key won't come back. "busy" met an
  // ordinary error and stays for another try.
  expect(await waiting()).toEqual(['busy']);

  groups.cipher.decryptGroupMessage.mockClear();
  // "first" is stored by now, so its second arrival must not reach the cipher at all.
  await listener.incoming.receive([message('first', 2)], GROUP);
  expect(groups.cipher.decryptGroupMessage).not.toHaveBeenCalled();
  // The number that a message names is anybody's claim.
  expect(groups.cipher.setGroupEpoch).not.toHaveBeenCalled();
});

test('keys follow the members, in the epoch that the server answers', async () => {
  const socket = new Socket('ws://127.0.0.1:9');
  // join may name push before its declaration because it is only called later. The state is
  // "joined" from the start, and the socket itself is never connected.
  const channel = { join: () => push, leave: () => {}, onClose: () => {}, state: 'joined' };
  const push = { receive: () => push };
  vi.spyOn(socket, 'channel').mockReturnValue(channel as never);
  device = Object.assign(device, { socket: () => socket });
  // The 99 is there to be ignored: fetchGroupEpoch answers 3, and 3 is what the membership calls
  // below must receive.
  const change = { conversationId: GROUP, participantUserId: ANN, conversationType: 'group', isEncrypted: true, groupEpoch: 99 };
  const { handleMemberAdded, handleMemberRemoved, handleLeftGroup } = groups.membership;

  // None of these three may touch the keys: this device has no sender key of its own yet, the
  // second conversation isn't encrypted, and the third isn't a group.
  await hear('group_membership_changed', { ...change, action: 'added' });
  await hear('group_membership_changed', { ...change, action: 'removed', isEncrypted: false });
  await hear('group_membership_changed', { ...change, action: 'removed', conversationType: 'direct' });
  expect([handleMemberAdded, handleMemberRemoved].flatMap(({ mock }) => mock.calls)).toEqual([]);

  keys.add(`${ME}:${PHONE}`);
  await hear('group_membership_changed', { ...change, action: 'added' });
  await hear('group_membership_changed', { ...change, action: 'removed' });
  expect(handleMemberAdded.mock.calls).toEqual([[GROUP, ANN, 3, channel]]);
  expect(handleMemberRemoved.mock.calls).toEqual([[GROUP, ANN, 3, channel]]);

  await listener.incoming.receive([message('never-read', 1)], GROUP);
  expect(await waiting()).toEqual(['never-read']);
  await hear('group_membership_changed', { ...change, participantUserId: ME, action: 'removed' });
  // Old news: the server still knows this person as a member.
  expect(await waiting()).toEqual(['never-read']);
  // Rejects one call only. The same event as before now counts, because the server no longer
  // answers for the group: the group is left and its waiting messages are deleted.
  groups.cipher.fetchGroupEpoch.mockRejectedValueOnce(new Error('no such conversation'));
  await hear('group_membership_changed', { ...change, participantUserId: ME, action: 'removed' });
  expect(handleLeftGroup).toHaveBeenCalledWith(GROUP);
  expect(await waiting()).toEqual([]);
});

test('who may read what another device has written is told by that one alone, once the person has agreed to it', async () => {
  const learn = vi.fn(async () => {});
  // Object.assign changes the very object that the listener was built with, so the listener meets
  // the new groups and circleOf. A new device would go unnoticed by it.
  device = Object.assign(device, {
    groups: { ...groups, keyHolders: { learn } },
    circleOf: async () => ({ isGroup: true, friendIds: [] }),
  });
  vi.spyOn(device.encryption.trusted, 'of').mockResolvedValue((identity) => identity === 'hers');
  const key = { conversationId: GROUP, senderDeviceId: LAPTOP, holders: [[0, null, [ANN]]] };
  const received = vi.spyOn(groups.receiver, 'processReceivedDistribution');
  // Each case fulfils one condition and fails the other: Ann's key has the agreed identity but
  // belongs to another person, and the second comes from this person's account with an identity
  // that wasn't agreed to.
  for (const from of [
    { senderUserId: ANN, identity: 'hers' },
    { senderUserId: ME, identity: 'a stranger’s' },
  ]) {
    received.mockResolvedValueOnce({ ...key, ...from });
    await hear('sender_key_received', { targetDeviceId: PHONE });
  }
  expect(learn).not.toHaveBeenCalled();
  received.mockResolvedValueOnce({ ...key, senderUserId: ME, identity: 'hers' } as never);
  await hear('sender_key_received', { targetDeviceId: PHONE });
  expect(learn).toHaveBeenCalledWith(GROUP, LAPTOP, key.holders);
});

test('of a device that doesn’t tell who has its key nobody gets what it wrote before they came back', async () => {
  const keyHolders = new KeyHolders(opened.db, PHONE);
  const writtenAt = Date.now() + 60_000;
  const message = { id: idsFrom(writtenAt), conversationId: GROUP, createdAt: '', senderDeviceId: LAPTOP };
  // Ann is noted through the holders of PHONE, while the message is from LAPTOP. That entry
  // therefore doesn't settle the matter, and the time of joining decides.
  await keyHolders.add(GROUP, [ANN]);
  // Minutes count from the time of writing: -5 means that Ann was there before the message, 5 that
  // she joined after it. Nothing else changes between the two answers.
  const joined = (minutes: number) => new Date(writtenAt + minutes * 60_000).toISOString();
  const place = 'INSERT INTO conversation_participants (id, conversation_id, user_id, joined_at) VALUES (?, ?, ?, ?)';
  await opened.powerSync.execute(place, [ANN, GROUP, ANN, joined(-5)]);
  expect(await keyHolders.couldRead(message, ANN)).toBe(true);
  // No WHERE is needed, as the database is opened anew for each test and holds just the row
  // inserted above.
  await opened.powerSync.execute('UPDATE conversation_participants SET joined_at = ?', [joined(5)]);
  expect(await keyHolders.couldRead(message, ANN)).toBe(false);
});
