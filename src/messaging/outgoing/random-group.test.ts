/*
 * Plays a random conversation in one group of up to three people with two devices each, then
 * checks what every device could read. The server keeps the members and the group's epoch, while a
 * relay holds a box for each device, from which the dice deliver things out of order and sometimes
 * twice. Meanwhile spies note key states and successful openings. In the end members must have
 * read everything from their time, and others, save for what was under way when they left,
 * nothing, even with the key states they once held.
 */
import { eq } from 'drizzle-orm';
import { expect, test, vi } from 'vitest';
import { createConversation, fetchGroupEpoch, getConversation } from '@/api/requests/conversations-api';
import { addParticipants, updateConversationParticipantStatus } from '@/api/requests/participants-api';
import { settleKeys } from '@/backup/keys/device-keys';
import { createChatStore } from '@/chat/store/chat-store';
import { getE2EErrorCode } from '@/crypto/e2e-error';
import { GroupCipherService } from '@/crypto/groups/group-cipher';
import type { SenderKeyRecord } from '@/crypto/groups/sender-key-record';
import { type SenderKeyAddress, SignalSenderKeyStore } from '@/crypto/groups/sender-key-store';
import { conversationParticipants, conversations } from '@/data/schema/conversations';
import { OwnDevice } from '@/device/own-device';
import type { Topic } from '@/line/topic-registry';
import { thisDevice } from '@/platform/app/on-device.node';
import { clock } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { DeviceListener } from '@/realtime/device-listener';
import { startServer } from '../../../server/start';
import { dice } from '../../../test/dice';
import { type GroupRelay, groupRelay, type Letter } from '../../../test/group-relay';
import { type SignedInDevice, signedInDevice } from '../../../test/signed-in-device';
import { createMessageService } from './message-service';

/** GROUP_MESSAGES=2000 GROUP_SEED=7 make a longer run, or another one. */
const MESSAGES = Number(process.env.GROUP_MESSAGES ?? 40);
const SEED = Number(process.env.GROUP_SEED ?? 1);
/** So many changes of the members come between two moments at which everybody has everything: of a sender's keys only the latest are kept. */
const CHANGES = 4;
/**
 * As the limit in `arrive` it is never reached, so that only an empty box ends the delivery.
 */
const ALL = Number.POSITIVE_INFINITY;

type Device = Awaited<ReturnType<typeof startDevice>>;

/** The whole device, with the relay at the other end of its connection. */
async function startDevice(signedIn: SignedInDevice, relay: GroupRelay, groupId: string, userIds: string[]) {
  const { on, db, powerSync, userId, deviceId } = signedIn;
  const times = { createdAt: clock.iso(), updatedAt: clock.iso() };
  await db.insert(conversations).values({ id: groupId, type: 'group', isEncrypted: true, ...times } as never);
  // A participant's row has the user's id for its own, and `hear` finds it by `userId` when
  // membership changes.
  for (const userId of userIds) await db.insert(conversationParticipants).values({ id: userId, conversationId: groupId, userId, ...times });

  const store = createChatStore();
  store.setState({ user: { _id: userId, id: userId } as never });
  const socket = relay.connect(signedIn);
  const device = new OwnDevice({ db, powerSync }, userId, deviceId, store, () => socket);
  const listener = new DeviceListener(device);
  const service = createMessageService(device);
  const handlers: Record<string, (payload: object) => Promise<void>> = {};
  const topic = { on: (event: string, handler: never) => Object.assign(handlers, { [event]: handler }) };
  listener.followPerson(topic as unknown as Topic);
  return {
    ...signedIn,
    say: (content: string) => on(() => service.sendMessage({ conversationId: groupId, content, type: 'text' })),
    receive: (message: object) => on(() => listener.incoming.receive([message], groupId)),
    async hear({ event, payload, member }: Letter) {
      // The row comes over the sync stream.
      if (member) await db.update(conversationParticipants).set(member).where(eq(conversationParticipants.userId, member.userId));
      // The row is changed before this, so the handler already finds the new membership.
      await on(() => handlers[event]?.(payload));
    },
    // A message counts as read when its id is among the device's stored ones.
    readIds: async () => new Set((await device.messages.getMessagesByConversation(groupId, 1_000_000)).map(({ id }) => id)),
  };
}

/** Notes every state of every key that a device ever had, and which message it opened how often. */
function watchCiphers() {
  const keys = new Map<string, SenderKeyRecord[]>();
  const opened = new Map<string, number>();
  // The originals are taken before the spies replace them: fetched later, they would be the spies,
  // calling themselves without end.
  const { storeSenderKey, updateSenderKey } = SignalSenderKeyStore.prototype;
  const note = ({ senderDeviceId }: SenderKeyAddress, record: SenderKeyRecord) => {
    const key = `${thisDevice()} ${senderDeviceId}`;
    // A copy, since the record may be changed in place later, and each earlier state is tried
    // again at the end.
    keys.set(key, [...(keys.get(key) ?? []), structuredClone(record)]);
  };
  vi.spyOn(SignalSenderKeyStore.prototype, 'storeSenderKey').mockImplementation(function (this: SignalSenderKeyStore, address, record) {
    note(address, record);
    return storeSenderKey.call(this, address, record);
  });
  vi.spyOn(SignalSenderKeyStore.prototype, 'updateSenderKey').mockImplementation(function (this: SignalSenderKeyStore, address, task) {
    return updateSenderKey.call(this, address, async (...known) => {
      const next = await task(...known);
      if (next) note(address, next);
      return next;
    });
  });
  const { decryptGroupMessage } = GroupCipherService.prototype;
  const watch = vi.spyOn(GroupCipherService.prototype, 'decryptGroupMessage').mockImplementation(async function (
    this: GroupCipherService,
    ...message
  ) {
    const plaintext = await decryptGroupMessage.apply(this, message);
    const key = `${thisDevice()} ${message[3].signature}`;
    // An opening that fails throws before it gets here, so only successes count, per device and
    // signature.
    opened.set(key, (opened.get(key) ?? 0) + 1);
    return plaintext;
  });
  // Only the spy on decrypting goes: the trials at the end use the same method and must not count
  // as openings.
  return { keys, opened, stop: () => watch.mockRestore() };
}

test('whoever is in a group reads all of their time once, and nothing of any other', { timeout: 3_600_000 }, async () => {
  for (const level of ['warn', 'error', 'info'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const { chance, below, one } = dice(SEED);
  let now = Date.now();
  // Time stands still within a round and moves on by a second between rounds, so messages of one
  // round can share their time.
  vi.spyOn(clock, 'now').mockImplementation(() => now);
  const watched = watchCiphers();
  const server = await startServer();
  settings.serverUrl = server.url;

  const places = server.people.slice(0, 3).flatMap(({ email }) => ['phone', 'browser'].map((which) => ({ email, which })));
  const signedIn = await Promise.all(places.map(({ email, which }) => signedInDevice(server, email, `${email.split('@')[0]}-${which}`)));
  await Promise.all(signedIn.map(({ on, db, deviceId }) => on(() => settleKeys(db, deviceId, () => {}))));
  const userIds = [...new Set(signedIn.map(({ userId }) => userId))];
  const [owner] = signedIn as [SignedInDevice];
  const { id: groupId } = await owner.on(() => createConversation({ type: 'group', name: 'Choir', participants: userIds.slice(1) }));
  const relay = groupRelay(groupId, signedIn);
  for (const userId of userIds) relay.members.add(userId);
  const devices = await Promise.all(signedIn.map((device) => startDevice(device, relay, groupId, userIds)));

  const counts = { written: 0, changes: 0, forbidden: 0 };
  /** who went, after how many messages, and in which epoch that put the group */
  const goodbyes: { userId: string; after: number; epoch: number }[] = [];

  async function changeMembers() {
    counts.changes += 1;
    if (counts.changes % CHANGES === 0) for (const device of devices) await arrive(device, ALL);
    // The first user is never chosen: that one makes all changes on the server, and so `write`
    // always finds a member's device.
    const userId = one(userIds.slice(1));
    // `delete` says whether they were in, which decides between leaving and coming back. It also
    // keeps `write` from choosing them while the server is still being told.
    const isLeaving = relay.members.delete(userId);
    const after = relay.written.length;
    if (isLeaving) {
      const { participants = [] } = await owner.on(() => getConversation(groupId));
      const place = participants.find((participant) => participant.userId === userId)?.id as string;
      await owner.on(() => updateConversationParticipantStatus(place, 'left'));
    } else await owner.on(() => addParticipants(groupId, [userId]));
    const epoch = await owner.on(() => fetchGroupEpoch(groupId));
    if (isLeaving) goodbyes.push({ userId, after, epoch });
    relay.changeMember(userId, !isLeaving);
  }

  // Attempts are counted, not arrivals: a message that fails to leave is swallowed, yet brings the
  // end of the loop nearer.
  const write = () =>
    one(devices.filter(({ userId }) => relay.members.has(userId)))
      .say(`${++counts.written}`)
      .catch(() => {});

  /** What tells of keys and members comes in order, messages in any; some of both comes again. */
  function arrive(device: Device, most: number): Promise<unknown> {
    const { letters, messages } = relay.boxOf(device);
    const running: Promise<unknown>[] = [];
    for (let n = 0; n < most && letters.length + messages.length > 0; n++) {
      const [letter] = letters;
      // Somebody's own removal is told when all of their time is there.
      const isLetterNext = letter && (messages.length === 0 || (!letter.isFarewell && chance(0.5)));
      // With no messages left the letter must come, farewell or not. With no letter there is a
      // message, or the loop would have ended.
      if (isLetterNext) {
        letters.shift();
        for (const _ of chance(0.05) ? [1, 2] : [1]) running.push(device.hear(letter));
      } else {
        const [message] = messages.splice(below(messages.length), 1) as [object];
        running.push(device.receive(message));
        // Put back, it arrives again at a random later moment, and must still be opened just once.
        if (chance(0.1)) messages.push(message);
      }
    }
    return Promise.all(running);
  }

  while (counts.written < MESSAGES) {
    now += 1000;
    // All of this overlaps on purpose: a change of members, up to three messages and a delivery of
    // up to 29 things race each other.
    await Promise.all([chance(0.15) && changeMembers(), ...Array.from({ length: below(4) }, write), arrive(one(devices), below(30))]);
  }
  // What some asked for again in the end is on its way, too.
  for (let round = 0; round < 3; round++) for (const device of devices) await arrive(device, ALL);

  watched.stop();
  expect([...watched.opened].filter(([, times]) => times > 1)).toEqual([]);
  for (const { userId, deviceId, readIds } of devices) {
    const read = await readIds();
    const theirs = relay.written.filter(({ members }) => members.includes(userId));
    expect(theirs.filter(({ envelope }) => !read.has(envelope.id)).map(({ envelope }) => `${envelope.id} on ${deviceId}`)).toEqual([]);

    for (const [number, { envelope, members }] of relay.written.entries()) {
      const { id, senderId, senderDeviceId, groupCiphertext } = envelope;
      // The last departure before this message counts. For somebody who left after 12 and again
      // after 30 messages, number 20 belongs to the departure at 12.
      const goodbye = goodbyes.findLast((known) => known.userId === userId && known.after <= number);
      // If the departure made it epoch 5, a message still encrypted in epoch 4 may be readable, so
      // nothing is asked of it.
      const wasUnderWay = groupCiphertext.groupEpoch < (goodbye?.epoch ?? 0);
      if (members.includes(userId) || wasUnderWay) continue;
      expect(read.has(id)).toBe(false);
      for (const record of watched.keys.get(`${deviceId} ${senderDeviceId}`) ?? []) {
        counts.forbidden += 1;
        // Hands the old state straight to the task and stores nothing, so the device's present
        // keys play no part.
        const store = { updateSenderKey: (_address: unknown, task: (known: SenderKeyRecord) => Promise<unknown>) => task(record) };
        const thief = new GroupCipherService(store as never, {} as never, userId, deviceId);
        const opening = thief.decryptGroupMessage(groupId, senderId, senderDeviceId, groupCiphertext);
        // Success gives 'opened', which doesn't match, and neither does an error of another kind.
        expect(await opening.then(() => 'opened', getE2EErrorCode)).toMatch(/^GROUP_/);
      }
    }
  }
  // Without a single trial the checks above would have proved nothing, so a run in which nobody
  // leaves fails here.
  expect(counts.forbidden).toBeGreaterThan(0);
  if (process.env.GROUP_MESSAGES) console.log({ ...counts, opened: watched.opened.size, arrived: relay.written.length });
  for (const device of devices) await device.close();
  await server.close();
});
