import { expect, test } from 'vitest';
import { protocolPrimitives } from '../protocol';
import { fromBinary, toBinary } from './bytes';
import { fingerprint } from './fingerprint';
import type { KeyPair } from './primitives';
import type { Session, SessionRecord } from './record';
import { SessionCipher } from './session-cipher';
import { ProtocolAddress, type ProtocolStore } from './store';
import recorded from './vectors/pairwise-messages.json';
import { readPreKey, readWhisper, writePreKey, writeWhisper } from './wire';

const p = protocolPrimitives;
const { fromBase64, toBase64 } = p;
const address = new ProtocolAddress('someone', 1);

const pair = (seed: number): KeyPair => {
  const { pubKey, privKey } = p.curve.keyPair(new Uint8Array(32).fill(seed));
  return { pubKey: Uint8Array.of(5, ...pubKey), privKey };
};
const receiver = { identity: pair(1), registrationId: 77 };
const starter = { identity: pair(4), registrationId: 42 };

/** One device with one session. `ratchetKeys` are the private keys that it will draw. */
function device({ identity, registrationId }: typeof receiver, record?: string, ratchetKeys: string[] = []) {
  let stored = record;
  const used: number[] = [];
  const store: ProtocolStore = {
    getIdentityKey: async () => identity.pubKey,
    getIdentityKeyPair: async () => identity,
    getLocalRegistrationId: async () => registrationId,
    isTrustedIdentity: async () => true,
    saveIdentity: async () => false,
    loadPreKey: async (id) => (id === 9 ? pair(3) : undefined),
    removePreKey: async (id) => void used.push(id),
    loadSignedPreKey: async (id) => (id === 5 ? pair(2) : undefined),
    loadSession: async () => stored,
    storeSession: async (_address, next) => {
      stored = next;
    },
  };
  const randomBytes = (length: number) => (ratchetKeys.length > 0 ? fromBase64(ratchetKeys.shift() ?? '') : p.randomBytes(length));
  const cipher = new SessionCipher({ ...p, randomBytes }, store, address);
  return {
    used,
    record: (): SessionRecord => JSON.parse(stored ?? '{}'),
    async read({ type, body }: { type: number; body: string }) {
      const binary = toBinary(fromBase64(body));
      const plaintext = await (type === 3 ? cipher.decryptPreKeyWhisperMessage(binary) : cipher.decryptWhisperMessage(binary));
      return new TextDecoder().decode(plaintext);
    },
    async write(text: string, options?: { clearPendingPreKey: boolean }) {
      const { type, body } = await cipher.encrypt(new TextEncoder().encode(text), options);
      return { type, body: toBase64(fromBinary(body)), text };
    },
  };
}

const [first, second, third] = recorded.messages as [Said, Said, Said];
type Said = { type: number; body: string; text: string };
const ratchetKeyOf = (record: string) => Object.values((JSON.parse(record) as SessionRecord).sessions)[0] as Session;

test('recorded messages are read, and the reply and the record come out as recorded, byte for byte', async () => {
  const { privKey } = ratchetKeyOf(recorded.receiverRecordAfterReply).currentRatchet.ephemeralKeyPair;
  const ours = device(receiver, undefined, [privKey]);
  expect(await ours.read(first)).toBe('first');
  expect(ours.used).toEqual([9]);
  expect(await ours.read(third)).toBe('third');
  expect(await ours.write(recorded.reply.text)).toEqual(recorded.reply);
  expect(ours.record()).toEqual(JSON.parse(recorded.receiverRecordAfterReply));
  expect(await ours.read(second)).toBe('second');
});

test('a recorded session writes on exactly as it did, with and without its pending prekey', async () => {
  const theirs = device(starter, recorded.starterRecordWithPendingPrekey);
  const wrapped = await theirs.write('second', { clearPendingPreKey: true });
  expect(wrapped.type).toBe(3);
  expect(toBase64(readPreKey(fromBase64(wrapped.body)).message as never)).toBe(second.body);
  expect(await theirs.write('third')).toEqual(third);
  expect(await theirs.read(recorded.reply)).toBe('reply');
});

test('messages are written as they are read', () => {
  const outer = readPreKey(fromBase64(first.body));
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
  for (const message of messages) expect(await ours.read(message)).toBe(message.text);
});

test('two people see the recorded number, whoever asks', async () => {
  const [one, two] = recorded.fingerprint.users.map((id, at) => ({ id, key: [starter, receiver][at]?.identity.pubKey as Uint8Array }));
  if (!one || !two) throw new Error('two users');
  expect(await fingerprint(p, recorded.fingerprint.rounds, one, two)).toBe(recorded.fingerprint.digits);
  expect(await fingerprint(p, recorded.fingerprint.rounds, two, one)).toBe(recorded.fingerprint.digits);
});
