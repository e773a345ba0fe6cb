/*
 * Replays a recorded conversation through devices with fixed key pairs and checks that plaintexts,
 * messages and stored records match the recording. `device` wraps one party and converts between
 * the recording's base64 bodies and the binary strings that the party takes. The tests share
 * `receiver` and `starter`, and the first test uses up the receiver's one-time prekey, so the
 * later ones start from recorded sessions instead. The last tests check fingerprints and HKDF on
 * their own.
 */
import { expect, test } from 'vitest';
import { protocolParty } from '../../../test/protocol-party';
import { protocolPrimitives } from '../protocol';
import { fromBinary, toBinary } from './bytes';
import { fingerprint } from './fingerprint';
import { hkdf } from './hkdf';
import type { KeyPair } from './primitives';
import type { Session, SessionRecord } from './record';
import recorded from './vectors/pairwise-messages.json';
import { readPreKey, readWhisper, writePreKey, writeWhisper } from './wire';

const p = protocolPrimitives;
const { fromBase64, toBase64 } = p;
type Said = { type: number; body: string; text: string };
const [first, second, third] = recorded.messages as [Said, Said, Said];

/**
 * The same seed gives the same pair on every run, so recorded messages keep fitting these keys.
 * The public half grows by one byte, the 5 in front.
 */
const pair = (seed: number): KeyPair => {
  const { pubKey, privKey } = p.curve.keyPair(new Uint8Array(32).fill(seed));
  return { pubKey: Uint8Array.of(5, ...pubKey), privKey };
};
const receiver = { identity: pair(1), registrationId: 77, signedPreKeys: new Map([[5, pair(2)]]), preKeys: new Map([[9, pair(3)]]) };
const starter = { identity: pair(4), registrationId: 42 };

/** A device with one session, perhaps a recorded one. `ratchetKeys` are the private keys that it will draw. */
function device(keys: Parameters<typeof protocolParty>[1], record?: string, ratchetKeys: string[] = []) {
  // Queued keys are handed out first, whatever length is asked for; real random bytes follow once
  // the queue is empty.
  const randomBytes = (length: number) => (ratchetKeys.length > 0 ? fromBase64(ratchetKeys.shift() ?? '') : p.randomBytes(length));
  const party = protocolParty({ ...p, randomBytes }, keys);
  // The map key is the text of a `ProtocolAddress`: name `someone`, device 1.
  if (record) party.sessions.set('someone.1', record);
  const someone = party.with('someone');
  return {
    // Parsed afresh on each call, so it shows the state as last stored.
    record: (): SessionRecord => JSON.parse(party.sessions.get('someone.1') ?? ''),
    read: ({ type, body }: Omit<Said, 'text'>) => someone.read({ type, body: toBinary(fromBase64(body)) }),
    async write(text: string, options?: { clearPendingPreKey: boolean }): Promise<Said> {
      const { type, body } = await someone.write(text, options);
      return { type, body: toBase64(fromBinary(body)), text };
    },
  };
}

test('recorded messages are read, and the reply and the record come out as recorded, byte for byte', async () => {
  // Reading `first` turns the ratchet and draws one key pair. Neither `third` nor the reply draws
  // another, so the recorded record still holds that private key.
  const [session] = Object.values((JSON.parse(recorded.receiverRecordAfterReply) as SessionRecord).sessions) as [Session];
  const ours = device(receiver, undefined, [session.currentRatchet.ephemeralKeyPair.privKey]);
  expect(await ours.read(first)).toBe('first');
  expect(receiver.preKeys.size).toBe(0);
  // Read out of order on purpose: with counters 0, 1 and 2, the chain steps from 0 to 2 and keeps
  // the seed of 1 for `second`.
  expect(await ours.read(third)).toBe('third');
  expect(await ours.write(recorded.reply.text)).toEqual(recorded.reply);
  // Must come before `second` is read, which deletes the kept seed and so changes the record.
  expect(ours.record()).toEqual(JSON.parse(recorded.receiverRecordAfterReply));
  expect(await ours.read(second)).toBe('second');
});

test('a recorded session writes on exactly as it did, with and without its pending prekey', async () => {
  const theirs = device(starter, recorded.starterRecordWithPendingPrekey);
  const wrapped = await theirs.write('second', { clearPendingPreKey: true });
  expect(wrapped.type).toBe(3);
  // The recording holds `second` without its prekey wrapping, so only the inner message is
  // compared.
  expect(toBase64(readPreKey(fromBase64(wrapped.body)).message)).toBe(second.body);
  expect(await theirs.write('third')).toEqual(third);
  // The reply turns the ratchet with a random key here, which can't affect the plaintext.
  expect(await theirs.read(recorded.reply)).toBe('reply');
});

test('messages are written as they are read', () => {
  const outer = readPreKey(fromBase64(first.body));
  // Equal bytes also pin the order in which the fields are written, which is not that of their
  // numbers.
  expect(toBase64(writePreKey(outer))).toBe(first.body);
  expect(outer).toMatchObject({ registrationId: 42, preKeyId: 9, signedPreKeyId: 5 });
  const { signed, mac, ...inner } = readWhisper(outer.message);
  expect([writeWhisper(inner), mac.length]).toEqual([new Uint8Array(signed), 8]);
});

test.each([
  ['after a reply, with a skipped message', recorded.receiverRecordAfterReply, recorded.opensOnThatRecord],
  ['with a closed session beside the open one', recorded.receiverRecordWithClosedSession, recorded.opensOnTheClosedRecord],
])('a recorded session %s reads what was on its way', async (_name, record, messages) => {
  const ours = device(receiver, record);
  // One after another, since each read changes the record that the next one loads.
  for (const message of messages) expect(await ours.read(message)).toBe(message.text);
});

test('two people see the recorded number, whoever asks', async () => {
  const { users, digits, rounds } = recorded.fingerprint;
  const [one, two] = [
    { id: users[0] ?? '', key: starter.identity.pubKey },
    { id: users[1] ?? '', key: receiver.identity.pubKey },
  ];
  // Swapping the two people must not change the digits.
  expect([await fingerprint(p, rounds, one, two), await fingerprint(p, rounds, two, one)]).toEqual([digits, digits]);
});

const hex = (text: string) => Uint8Array.from(text.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));
/**
 * Both ends are included: `range(0xf0, 0xf9)` gives 10 bytes.
 */
const range = (from: number, to: number) => Uint8Array.from({ length: to - from + 1 }, (_, at) => from + at);
test.each([
  [
    new Uint8Array(22).fill(0x0b),
    range(0, 0x0c),
    range(0xf0, 0xf9),
    '3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865',
  ],
  [
    range(0, 0x4f),
    range(0x60, 0xaf),
    range(0xb0, 0xff),
    'b11e398dc80327a1c8e7f78c596a49344f012eda2d4efad8a050cc4c19afa97c59045a99cac7827271cb41c65e590e09da3275600c2f09b8367793a9aca3db71cc30c58179ec3e87c14c01d5c1f3434f1d87',
  ],
  [
    new Uint8Array(22).fill(0x0b),
    new Uint8Array(0),
    new Uint8Array(0),
    '8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8',
  ],
])('HKDF-SHA256, RFC 5869 appendix A', (input, salt, info, output) => {
  // Two hex digits make a byte, so the first output of 84 digits asks for 42 bytes.
  expect(new Uint8Array(hkdf(p, salt, input, info, output.length / 2))).toEqual(hex(output));
});
