/*
 * Runs group ciphers against each other over key stores in memory: ann writes, ben and cleo read.
 * A test hands over ann's key, lets her write, and then reads in the order it wants to try. `read`
 * turns a failure into its code, so texts and refusals can stand in one expected list. The stored
 * records are compared as text where a refusal must leave no trace. One test holds the format
 * against a recorded message; the others make fresh keys.
 */
import { expect, test, vi } from 'vitest';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { primitives } from '@/platform/crypto/crypto';
import recorded from '../vectors/group-message.json';
import { GroupCipherService, type GroupCiphertext } from './group-cipher';
import type { SenderKeyRecord } from './sender-key-record';
import type { SenderKeyAddress } from './sender-key-store';

const GROUP = 'choir';
const encode = (text: string) => new TextEncoder().encode(text);
const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
/**
 * Gives names such as `choir,ann,phone`, which some tests spell out to reach a record directly.
 */
const nameOf = ({ conversationId, senderUserId, senderDeviceId }: SenderKeyAddress) =>
  [conversationId, senderUserId, senderDeviceId].join();

/** A device whose keys are in memory, as text. */
function member(userId: string, deviceId = 'phone') {
  // Held as JSON, so each load gives a fresh object: a state that is changed but not stored leaves
  // no mark here.
  const records = new Map<string, string>();
  const store = {
    loadSenderKey: async (address: SenderKeyAddress) => JSON.parse(records.get(nameOf(address)) ?? 'null') ?? undefined,
    storeSenderKey: async (address: SenderKeyAddress, record: SenderKeyRecord) => void records.set(nameOf(address), JSON.stringify(record)),
    // A task that gives back undefined leaves the record as it was, which is how the cipher
    // reports that nothing was opened.
    async updateSenderKey(address: SenderKeyAddress, task: (record?: SenderKeyRecord) => Promise<SenderKeyRecord | undefined>) {
      const next = await task(await store.loadSenderKey(address));
      if (next) await store.storeSenderKey(address, next);
    },
  };
  // Each call makes another service over the same records, like a second instance on the same
  // device.
  const service = () => new GroupCipherService(store as never, { getEpoch: async () => 0 } as never, userId, deviceId);
  const cipher = service();
  return {
    records,
    service,
    cipher,
    write: (text: string, epoch = 1) => cipher.encryptGroupMessage(GROUP, encode(text), epoch),
    /** the key as it is handed to others */
    key: async (groupEpoch = 1) => ({ ...(await cipher.createDistributionMessage(GROUP, groupEpoch)), groupEpoch }),
    // Keys are filed under ann's phone, and `read` looks there too, so only ann can be the writer.
    takeKey: (key: { senderKeyId: number; iteration: number; chainKey: string; publicSigningKey: string; groupEpoch?: number }) =>
      cipher.processDistributionMessage(GROUP, 'ann', 'phone', key),
    /** Gives the text, or why it can't be read. */
    read: (message: GroupCiphertext | undefined) =>
      cipher.decryptGroupMessage(GROUP, 'ann', 'phone', message as GroupCiphertext).then(decode, (failure) => failure.code as string),
  };
}
type Member = ReturnType<typeof member>;

/** Writes the numbers from 0, each after handing over the key, which `keys` gives back. */
async function writeMany(ann: Member, count: number) {
  // `keys[n]` stands at the same iteration as `messages[n]`, so it opens that message and later
  // ones, but none before.
  const [keys, messages]: [Awaited<ReturnType<Member['key']>>[], GroupCiphertext[]] = [[], []];
  for (let n = 0; n < count; n++) {
    keys.push(await ann.key());
    messages.push(await ann.write(`${n}`));
  }
  return { keys, messages };
}

test('a recorded message is read, and written again as it was, byte for byte', async () => {
  const { conversationId, senderUserId, senderDeviceId, senderKeyState, message } = recorded;
  const reader = member('ben').cipher;
  await reader.processDistributionMessage(conversationId, senderUserId, senderDeviceId, senderKeyState as never);
  expect(decode(await reader.decryptGroupMessage(conversationId, senderUserId, senderDeviceId, message))).toBe(recorded.plaintext);

  const writer = member(senderUserId, senderDeviceId);
  writer.records.set(nameOf(recorded), JSON.stringify(senderKeyState));
  // With the stored key in use, the IV is the first thing drawn at random. If a new key were made,
  // it would use up this value instead.
  vi.spyOn(primitives, 'randomBytes').mockReturnValueOnce(fromBase64(recorded.iv));
  expect(await writer.cipher.encryptGroupMessage(conversationId, encode(recorded.plaintext), 3)).toEqual(message);
  // The comparison is of text, so the order of the members counts; spreading keeps it while the
  // chain moves on by one.
  const moved = { ...senderKeyState, chainKey: recorded.nextChainKey, iteration: senderKeyState.iteration + 1 };
  expect(writer.records.get(nameOf(recorded))).toBe(JSON.stringify(moved));
});

test('messages are read in any order, each once, also when the key comes again with each of them', async () => {
  const [ann, ben, cleo] = [member('ann'), member('ben'), member('cleo')];
  const { keys, messages } = await writeMany(ann, 10);
  const read = (reader: Member, ...numbers: number[]) => Promise.all(numbers.map((n) => reader.read(messages[n])));

  // The first key starts at 0 and the other nine further on; taking those must not close the
  // earlier places.
  for (const key of keys) await ben.takeKey(key);
  expect(await read(ben, 5, 3, 4, 3)).toEqual(['5', '3', '4', 'GROUP_MESSAGE_KEY_EXPIRED']);
  // The same ten keys once more: they must not open 3, 4 and 5 again.
  for (const key of keys) await ben.takeKey(key);
  expect(await read(ben, 5, 0, 1, 2, 9, 8, 7, 6, 4)).toEqual([
    'GROUP_MESSAGE_KEY_EXPIRED',
    '0',
    '1',
    '2',
    '9',
    '8',
    '7',
    '6',
    'GROUP_MESSAGE_KEY_EXPIRED',
  ]);

  // An earlier place in the chain that comes late opens what was closed, but nothing twice.
  await cleo.takeKey(keys[6] as never);
  // The chain starts at 6 here: reading 7 puts the key of 6 aside, and 2 lies before the start.
  expect(await read(cleo, 7, 2)).toEqual(['7', 'GROUP_MESSAGE_KEY_EXPIRED']);
  await cleo.takeKey(keys[2] as never);
  expect(await read(cleo, 2, 7, 5, 6, 1, 8)).toEqual(['2', 'GROUP_MESSAGE_KEY_EXPIRED', '5', '6', 'GROUP_MESSAGE_KEY_EXPIRED', '8']);
});

test('two thousand messages may be missing before one, and no more', async () => {
  const [ann, ben] = [member('ann'), member('ben')];
  await ben.takeKey(await ann.key());
  const { messages } = await writeMany(ann, 2003);
  const before = [...ben.records.values()];
  // From place 0, message 2001 would skip 2001 keys, 0 to 2000, which is one too many; message
  // 2000 skips exactly 2000.
  expect(await ben.read(messages[2001])).toBe('GROUP_TOO_MANY_SKIPPED_MESSAGES');
  expect([...ben.records.values()]).toEqual(before);
  // The first read leaves 2000 keys waiting, and the second skips 2001 as well, which pushes out
  // the key of 0.
  expect([await ben.read(messages[2000]), await ben.read(messages[2002])]).toEqual(['2000', '2002']);
  // One more key than there is room for: the oldest went.
  expect([await ben.read(messages[0]), await ben.read(messages[1]), await ben.read(messages[2001])]).toEqual([
    'GROUP_MESSAGE_KEY_EXPIRED',
    '1',
    '2001',
  ]);

  // Too far behind to get there: the new place counts, and what is left of the old one stays open.
  const cleo = member('cleo');
  const { keys, messages: later } = await writeMany(ann, 2010);
  await cleo.takeKey(keys[0] as never);
  // Leaves the keys of `later[0]` to `later[4]` waiting; `later[3]` is read from these below.
  expect(await cleo.read(later[5])).toBe('5');
  // Cleo's chain stands at `later[6]`, 2003 steps before this key, which is more than the 2000
  // that may be skipped.
  await cleo.takeKey(keys[2009] as never);
  expect([await cleo.read(later[2009]), await cleo.read(later[3])]).toEqual(['2009', '3']);
});

test('what was changed on the way is refused, and changes nothing', async () => {
  const [ann, ben] = [member('ann'), member('ben')];
  expect(await ben.read(await ann.write('too early'))).toBe('GROUP_SENDER_KEY_MISSING');
  await ben.takeKey(await ann.key());
  const message = await ann.write('hello');
  const stored = JSON.parse(ann.records.get(`${GROUP},ann,phone`) ?? '');
  const flipped = fromBase64(message.ciphertext);
  // The blob starts with 12 bytes of IV and 16 of tag, so byte 20 lies within the tag.
  flipped[20] = (flipped[20] ?? 0) ^ 1;
  // The members must stand in the same order as in the cipher's own header, or the new signature
  // would not fit. The iteration is 1 because `too early` took 0.
  const header = encode(
    JSON.stringify({
      conversationId: GROUP,
      senderUserId: 'ann',
      senderDeviceId: 'phone',
      senderKeyId: message.senderKeyId,
      iteration: 1,
      groupEpoch: 1,
    }),
  );
  const resigned = toBase64(ann.cipher.sign(Uint8Array.of(...header, ...flipped), fromBase64(stored.privateSigningKey)));
  const before = [...ben.records.values()];
  // The signature is checked before the chain moves, so most changes end there. The resigned one
  // passes it and fails at the tag. An unknown key id is a mismatch in epoch 1, the record's own,
  // but expired in epoch 0, since keys of later epochs have already come.
  const changes: [Partial<GroupCiphertext>, string][] = [
    [{ iteration: 2 }, 'GROUP_INVALID_SIGNATURE'],
    [{ groupEpoch: 2 }, 'GROUP_INVALID_SIGNATURE'],
    [{ ciphertext: toBase64(flipped) }, 'GROUP_INVALID_SIGNATURE'],
    [{ signature: 'AAAA' }, 'GROUP_INVALID_SIGNATURE'],
    [{ ciphertext: toBase64(flipped), signature: resigned }, 'GROUP_DECRYPT_AUTH_FAILED'],
    [{ senderKeyId: message.senderKeyId - 1 }, 'GROUP_SENDER_KEY_MISMATCH'],
    [{ senderKeyId: message.senderKeyId - 1, groupEpoch: 0 }, 'GROUP_MESSAGE_KEY_EXPIRED'],
  ];
  for (const [change, code] of changes) expect(await ben.read({ ...message, ...change }), JSON.stringify(change)).toBe(code);
  expect([...ben.records.values()]).toEqual(before);
  expect(await ben.read(message)).toBe('hello');
});

test('messages that are written at the same moment, by two services, share no key', async () => {
  const [ann, ben] = [member('ann'), member('ben')];
  await ben.takeKey(await ann.key());
  // Two services share only the store, so the turns have to hold across instances; otherwise both
  // could load the same iteration.
  const services = [ann.cipher, ann.service()];
  const texts = ['a', 'b', 'c', 'd', 'e', 'f'];
  const writing = texts.map((text, at) => services[at % 2]?.encryptGroupMessage(GROUP, encode(text), 1));
  const messages = await Promise.all(writing);
  expect(messages.map((message) => message?.iteration)).toEqual([0, 1, 2, 3, 4, 5]);
  expect(await Promise.all(messages.map(ben.read))).toEqual(texts);
});

test('each epoch has its own key; the last ones stay readable for what is still on its way', async () => {
  const [ann, ben] = [member('ann'), member('ben')];
  const written: GroupCiphertext[] = [];
  const keys: Awaited<ReturnType<Member['key']>>[] = [];
  // The present one, the twenty before it, and one more.
  for (let epoch = 1; epoch <= 22; epoch++) {
    keys.push(await ann.key(epoch));
    written.push(await ann.write(`in ${epoch}`, epoch));
    // An answer of the server that was overtaken makes no new key.
    expect((await ann.key(epoch - 1)).senderKeyId).toBe(keys.at(-1)?.senderKeyId);
  }
  expect(new Set(written.map(({ senderKeyId }) => senderKeyId)).size).toBe(22);
  // A new key starts its chain at 0, so the count does not carry over from one epoch to the next.
  expect(written.map(({ iteration }) => iteration)).toEqual(Array(22).fill(0));

  const [first, second, ...others] = keys as [(typeof keys)[0], (typeof keys)[0], ...typeof keys];
  // Epochs 1 and 3 to 22 make twenty-one keys: the present one and twenty before it, which leaves
  // no room for another.
  for (const key of [first, ...others]) await ben.takeKey(key);
  expect(await ben.read(written[21])).toBe('in 22');
  expect(await ben.read(written[2])).toBe('in 3');
  // Late, and from an earlier epoch: it takes the place of an even older one, not of the present one.
  await ben.takeKey(second);
  // Two were read already, and each is read once.
  const gone = [1, 3, 22];
  // The key of epoch 1 made room for that of epoch 2. Its message counts as expired, not as a
  // mismatch, because 1 is below the record's epoch 22.
  expect(await Promise.all(written.map(ben.read))).toEqual(
    written.map((_, at) => (gone.includes(at + 1) ? 'GROUP_MESSAGE_KEY_EXPIRED' : `in ${at + 1}`)),
  );
});

test('nothing leaves under a key that was replaced since it was handed over', async () => {
  const ann = member('ann');
  const { senderKeyId } = await ann.key();
  await ann.cipher.rotateSenderKey(GROUP, 2);
  // The key of epoch 2 also serves a message for epoch 1, so the epoch alone would let this
  // through; the id that was handed over stops it before the chain moves.
  const late = ann.cipher.encryptGroupMessage(GROUP, encode('secret'), 1, senderKeyId);
  await expect(late).rejects.toMatchObject({ code: 'GROUP_SENDER_KEY_MISMATCH' });
});

test('a state with names in snake case is read like any other', async () => {
  const [ann, ben] = [member('ann'), member('ben')];
  const { senderKeyId, chainKey, publicSigningKey, iteration } = await ann.key();
  const older = { sender_key_id: senderKeyId, chain_key: chainKey, public_signing_key: publicSigningKey, iteration, group_epoch: 1 };
  ben.records.set(`${GROUP},ann,phone`, JSON.stringify(older));
  // The first read takes the state in snake case, the second what the first one wrote back.
  expect([await ben.read(await ann.write('a')), await ben.read(await ann.write('b'))]).toEqual(['a', 'b']);
});
