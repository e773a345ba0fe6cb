/*
 * Measures how long a text to an encrypted group takes from sending to its push on the socket, how
 * long the event loop is held up meanwhile, and what storing a sender key costs beside opening a
 * message. The message service works on a real database, while the API client and the socket are
 * answered within the process. Each size sends to a group of its own, and the sender key left by
 * the smallest group serves the last figure.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { apiClient } from '@/api/requests/api-client';
import { storeUserSession } from '@/api/session/session';
import { createChatStore } from '@/chat/store/chat-store';
import { ratchetChainKey } from '@/crypto/groups/sender-key-chain';
import { SignalSenderKeyStore } from '@/crypto/groups/sender-key-store';
import { conversationParticipants, conversations } from '@/data/schema/conversations';
import { OwnDevice } from '@/device/own-device';
import { createMessageService } from '@/messaging/outgoing/message-service';
import { clock } from '@/platform/basics/clock';
import { asyncPrimitives, primitives } from '@/platform/crypto/crypto.web';
import { answeringSocket } from '../test/answering-socket';
import { deviceWithSessions } from './device-with-sessions';
import { fastest } from './fastest';

const SIZES = [10, 100, 500];
const ROUNDS = 8;
const [ME, PHONE] = ['me', 'phone'];

/** What the server would answer about a group of so many other devices. */
function answerFor(devices: { userId: string; deviceId: string }[]) {
  // One entry for each device, so a user with two devices appears twice, each time with one of
  // them.
  const participants = devices.map(({ userId, deviceId }) => ({ user_id: userId, devices: [{ device_id: deviceId }] }));
  // Replaces `send` on the shared client: a URL ending in `/group-epoch` gets the epoch, any other
  // the participants. The list is fixed here, so each size needs its own call before it sends.
  apiClient.send = async ({ url }) => {
    const text = JSON.stringify(url.endsWith('/group-epoch') ? { group_epoch: 1 } : { participants });
    return { text, status: 200, statusText: 'OK', headers: {} };
  };
}

export async function measure() {
  // Sessions for the largest group are enough, because the smaller ones take the first devices of
  // the same list.
  const { db, powerSync, devices, close } = await deviceWithSessions(Math.max(...SIZES));
  // The claims stand between two dots, where a JSON Web Token has them; header and signature are
  // left empty.
  const token = `.${btoa(JSON.stringify({ iat: 0, exp: 3600 }))}.`;
  await storeUserSession({ token, user: { _id: ME, alias: ME } } as never);
  // Set by the socket's callback and read by the rounds, so the time ends at the push and not when
  // `sendMessage` returns.
  let pushedAt = 0;
  const socket = answeringSocket((event) => {
    if (event === 'new:local_message') pushedAt = performance.now();
    return undefined;
  });
  const store = createChatStore();
  store.setState({ user: { _id: ME, id: ME } as never });
  const service = createMessageService(new OwnDevice({ db, powerSync }, ME, PHONE, store, () => socket));

  const ways: number[] = [];
  // Starts anew for each size, so what is left after the loop belongs to the last one, 500
  // devices.
  let pause = 0;
  for (const size of SIZES) {
    const conversationId = `group of ${size}`;
    const times = { createdAt: clock.iso(), updatedAt: clock.iso() };
    await db.insert(conversations).values({ id: conversationId, type: 'group', isEncrypted: true, ...times } as never);
    const members = devices.slice(0, size);
    // Two neighbouring devices share a user, so 10 devices make five participants.
    const people = new Set(members.map(({ userId }) => userId));
    // The size is part of the id because the same people are in several groups.
    const rows = [...people].map((userId) => ({ id: `${userId} in ${size}`, conversationId, userId, status: 'active', ...times }));
    await db.insert(conversationParticipants).values(rows as never);
    answerFor(members);
    let way = Number.POSITIVE_INFINITY;
    pause = Number.POSITIVE_INFINITY;
    for (let round = 0; round < ROUNDS; round++) {
      const loop = monitorEventLoopDelay({ resolution: 1 });
      loop.enable();
      const start = performance.now();
      await service.sendMessage({ conversationId, content: 'See you at eight?', type: 'text' });
      loop.disable();
      // A push from an earlier round is older than `start`, so a round that pushed nothing is
      // noticed instead of giving a negative time.
      if (pushedAt < start) throw new Error('Nothing was sent.');
      way = Math.min(way, pushedAt - start);
      // The longest delay within a round, from nanoseconds to milliseconds. Keeping the smallest
      // of eight rounds leaves out pauses that come just now and then.
      pause = Math.min(pause, loop.max / 1e6);
    }
    ways.push(way);
  }

  const senderKeys = new SignalSenderKeyStore(db);
  const address = { conversationId: 'group of 10', senderUserId: ME, senderDeviceId: PHONE };
  const record = await senderKeys.loadSenderKey(address);
  if (!record) throw new Error('Nothing was sent.');
  // Reads the record and writes it back as it is, one full trip to the store and back.
  const keepRecord = async () => senderKeys.storeSenderKey(address, (await senderKeys.loadSenderKey(address)) ?? record);
  const [key, iv, signed] = [primitives.randomBytes(32), primitives.randomBytes(12), new Uint8Array(400)];
  const [publicKey, signature] = [primitives.ed25519.publicKey(key), primitives.ed25519.sign(key, signed)];
  const sealed = await asyncPrimitives.aesGcm.seal(key, iv, new Uint8Array(150), signed);
  // The cryptography of opening one message: check the signature, step the chain key, decrypt. It
  // touches no database, which makes it the measure for `keepRecord`.
  const open = async () => {
    primitives.ed25519.verify(publicKey, signed, signature);
    ratchetChainKey({ chainKey: key, iteration: 0 });
    await asyncPrimitives.aesGcm.open(key, iv, sealed, signed);
  };
  const [storing = 0, cryptography = 0] = await fastest([keepRecord, open], 300, 3);
  socket.disconnect();
  await close();

  const [small = 0, middle = 0, large = 0] = ways;
  // With 4 ms for 10 devices and 30 ms for 100 the ratio is 7.5, and 30 ≤ 10 × 4 passes.
  const growth = (value: number, than: number, most: number) => ({
    value,
    unit: 'ms',
    ratio: value / than,
    budget: `${most} ×`,
    ok: value <= most * than,
  });
  // The group of 500 is held to 150 ms; its ratio to the group of 100 is shown but not judged.
  return [
    { name: 'a text for a group of 10 devices, from "send" to the push', value: small, unit: 'ms', budget: '50 ms', ok: small <= 50 },
    { name: 'the same for 100 devices, beside 10', ...growth(middle, small, 10) },
    { name: 'the same for 500 devices', value: large, unit: 'ms', ratio: large / middle, budget: '150 ms', ok: large <= 150 },
    { name: 'the longest pause of the interface meanwhile', value: pause, unit: 'ms', budget: '16 ms', ok: pause <= 16 },
    {
      name: 'read and write a sender key, beside opening a message with it',
      value: storing,
      unit: 'µs',
      ratio: storing / cryptography,
      budget: '1 ×',
      ok: storing <= cryptography,
    },
  ];
}
