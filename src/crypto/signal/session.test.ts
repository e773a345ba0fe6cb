/*
 * Tests the session protocol from end to end between parties held in memory, each with its own
 * identity, sessions and prekeys. Most tests begin with talk, which leaves a session that a
 * started and b has read one message on, and then reorder, repeat, alter or withhold messages.
 * They check the plaintext or the reason of the refusal, and often the stored records too, since a
 * refused message must leave them as they were. The last tests cover key generation with bad
 * random sources and bad arguments.
 */
import { ED25519_TORSION_SUBGROUP, ed25519 } from '@noble/curves/ed25519.js';
import { expect, test } from 'vitest';
import { protocolParty } from '../../../test/protocol-party';
import { protocolPrimitives as p } from '../protocol';
import { fromBinary, toBinary } from './bytes';
import { generateKeyPair, generatePreKey, generateRegistrationId, generateSignedPreKey } from './keys';
import type { SessionRecord } from './record';
import type { Message } from './session-cipher';
import { readPreKey, readWhisper, writePreKey } from './wire';

/** Two devices; the first has written and the second has read. */
async function talk() {
  const [a, b] = [protocolParty(p), protocolParty(p)];
  const [toB, toA] = [a.with('b'), b.with('a')];
  await toB.start(b.publish());
  // Clearing the pending prekey makes the next messages from a type 1, although b hasn't answered
  // yet.
  await toA.read(await toB.write('hello', { clearPendingPreKey: true }));
  return { a, b, toB, toA };
}
/**
 * Reads the stored JSON itself, under the remote name with device 1. Without a record the empty
 * text makes JSON.parse throw, so a missing session can't pass for an empty list.
 */
const sessionsOf = (party: ReturnType<typeof protocolParty>, name: string) =>
  Object.values((JSON.parse(party.sessions.get(`${name}.1`) ?? '') as SessionRecord).sessions);
const changed = ({ type, body }: Message, at: number) => {
  const bytes = fromBinary(body);
  // A typed array ignores a write to a negative index, so an offset from the end is turned into a
  // real one: with 100 bytes, -12 becomes 88. XOR with 1 flips just the lowest bit.
  bytes[at < 0 ? bytes.length + at : at] = (bytes.at(at) ?? 0) ^ 1;
  return { type, body: toBinary(bytes) };
};

test('messages are read once each, in any order, over many turns of the ratchet', async () => {
  const { toB, toA } = await talk();
  const late: [typeof toA, Message, string][] = [];
  for (let turn = 0; turn < 6; turn++) {
    for (const [writer, reader] of [
      [toA, toB],
      [toB, toA],
    ] as const) {
      const messages = [];
      for (const text of [`${turn} one`, `${turn} two`, `${turn} three`]) messages.push({ text, message: await writer.write(text) });
      const [one, two, three] = messages as [(typeof messages)[0], (typeof messages)[0], (typeof messages)[0]];
      // Reading the third message first makes the reader keep seeds for the two that it skipped.
      // The first then uses up its seed, so reading it again is refused as repeated, while the
      // second stays unread until all turns are over.
      expect(await reader.read(three.message)).toBe(three.text);
      expect(await reader.read(one.message)).toBe(one.text);
      await expect(reader.read(one.message)).rejects.toMatchObject({ reason: 'repeated' });
      late.push([reader, two.message, two.text]);
    }
  }
  // Six turns in two directions leave twelve late messages, read here from the newest to the
  // oldest. The array is reversed in place, so the loop below goes through them in the same order.
  for (const [reader, message, text] of late.reverse()) expect(await reader.read(message)).toBe(text);
  for (const [reader, message] of late) await expect(reader.read(message)).rejects.toThrow();
});

test('a record stays near 1 kB after a thousand turns', async () => {
  const { a, b, toB, toA } = await talk();
  for (let turn = 0; turn < 1000; turn++) {
    await toB.read(await toA.write('ping'));
    await toA.read(await toB.write('pong'));
  }
  // The length counts the characters of the JSON text. Both sides are measured, as each holds a
  // sending and a receiving part of the session.
  for (const record of [...a.sessions.values(), ...b.sessions.values()]) expect(record.length).toBeLessThan(1100);
});

test('ten closed chains wait for late messages, no more', async () => {
  const { b, toB, toA } = await talk();
  const late: Message[] = [];
  for (let turn = 0; turn < 15; turn++) {
    // The late message and the pong share a chain, and reading the pong leaves a seed for the late
    // one. The ping then gives a a new ratchet key, so every turn has a chain of its own.
    late.push(await toB.write(`late ${turn}`));
    await toA.read(await toB.write('pong'));
    await toB.read(await toA.write('ping'));
  }
  const [session] = sessionsOf(b, 'a');
  expect(session?.oldRatchetList.length).toBe(10);
  // Of the fifteen chains the last is still current and ten of the closed ones remain. The first
  // has gone with its seeds, so its message can no longer be told from one of a foreign session:
  // the reason is unknown-session, not repeated.
  await expect(toA.read(late[0] as Message)).rejects.toMatchObject({ reason: 'unknown-session' });
  expect(await toA.read(late.at(-1) as Message)).toBe('late 14');
});

test('2000 messages may be missing before one, not more', async () => {
  const { toB, toA } = await talk();
  // The hello of talk had number 0, so the lost messages are 1 to 1999 and the reachable one is
  // 2000. The one that is refused below has number 4002.
  for (let at = 0; at < 1999; at++) await toB.write('lost');
  const reachable = await toB.write('reachable');
  await toB.write('out of reach');
  for (let at = 0; at < 2000; at++) await toB.write('lost');
  await expect(toA.read(await toB.write('too far'))).rejects.toMatchObject({ reason: 'too-far-ahead' });
  // This comes after the refusal on purpose: had the failed attempt moved the stored chain
  // forward, the seed for number 2000 might be gone.
  expect(await toA.read(reachable)).toBe('reachable');
});

test.each([
  ['the ratchet key', 5],
  ['the text', -12],
  ['the authentication code', -1],
])('a message with a changed bit in %s changes nothing', async (_what, at) => {
  const { b, toB, toA } = await talk();
  const message = await toB.write('genuine');
  // A shallow copy is enough, because the values are JSON texts and a change replaces them whole.
  const before = new Map(b.sessions);
  // A changed ratchet key names no chain that b knows, whereas the other two changes reach the
  // genuine chain and fail there. Either way the seed must survive for the unchanged message that
  // follows.
  await expect(toA.read(changed(message, at))).rejects.toThrow();
  expect(b.sessions).toEqual(before);
  expect(await toA.read(message)).toBe('genuine');
});

test('a forged first message changes no session, identity or prekey', async () => {
  const { a, b, toA } = await talk();
  const state = () => structuredClone([b.sessions, b.identities, [...b.preKeys.keys()]]);
  const published = b.publish();
  const stranger = protocolParty(p);
  // Shows the public identity key of a but holds the private key of the stranger. It passes the
  // identity check, and only the failing authentication code gives it away.
  const impostor = protocolParty(p, { identity: { ...stranger.identity, pubKey: a.identity.pubKey } });
  // The real identity of a in a party without sessions, so its first message sets up a second
  // session on b.
  const genuine = protocolParty(p, { identity: a.identity });
  const before = state();
  for (const [forger, reason] of [
    [stranger, 'untrusted-identity'],
    [impostor, 'forged'],
  ] as const) {
    await forger.with('b').start(published);
    await expect(toA.read(await forger.with('b').write('send money'))).rejects.toMatchObject({ reason });
  }
  await genuine.with('b').start(published);
  const first = await genuine.with('b').write('a second session');
  await expect(toA.read(changed(first, -1))).rejects.toMatchObject({ reason: 'forged' });
  // The prekey ids belong to the compared state: if a refused message used up the one-time prekey,
  // the genuine message below, made from the same bundle, would fail with missing-prekey.
  expect(state()).toEqual(before);
  expect(await toA.read(first)).toBe('a second session');
  expect(b.preKeys.size).toBe(0);
});

test('a bundle is used only when its keys are whole and signed by the known identity', async () => {
  const { a, b, toB } = await talk();
  const before = structuredClone(a.sessions);
  const bundle = b.publish();
  const other = protocolParty(p).publish();
  await expect(toB.start(other)).rejects.toMatchObject({ reason: 'untrusted-identity' });
  await expect(toB.start({ ...bundle, signedPreKey: other.signedPreKey })).rejects.toMatchObject({ reason: 'forged' });
  // Without its type byte the key has 32 bytes instead of 33. The shape is checked before the
  // signature, hence malformed and not forged.
  const short = { ...bundle.signedPreKey, publicKey: bundle.signedPreKey.publicKey.subarray(1) };
  await expect(toB.start({ ...bundle, signedPreKey: short })).rejects.toMatchObject({ reason: 'malformed' });
  expect(a.sessions).toEqual(before);
});

test('late messages of an older session are read and leave the newer one alone', async () => {
  const { a, b, toB, toA } = await talk();
  // The answer turns the ratchet of a, so the late message carries a ratchet key that b has not
  // seen. No chain has that name, and b has to try its sessions until the closed one opens it.
  await toB.read(await toA.write('answer'));
  const late = await toB.write('late');
  await toB.start(b.publish(false));
  await toA.read(await toB.write('on the new session'));
  const newest = sessionsOf(b, 'a').find(({ indexInfo }) => indexInfo.closed === -1)?.indexInfo.baseKey;
  expect(await toA.read(late)).toBe('late');
  expect(sessionsOf(b, 'a').find(({ indexInfo }) => indexInfo.closed === -1)?.indexInfo.baseKey).toBe(newest);
  expect(await toB.read(await toA.write('reply'))).toBe('reply');
  expect(sessionsOf(a, 'b')).toHaveLength(2);
});

test('a first message opens once, also without a one-time prekey and after many newer sessions', async () => {
  const { a, b, toA, toB } = await talk();
  const firsts: Message[] = [];
  for (let session = 0; session < 60; session++) {
    // With no one-time prekey in the bundle, none can be used up to stop a second reading. The
    // record alone has to recognise the first message by its base key.
    await toB.start(b.publish(false));
    firsts.push(await toB.write(`${session}`, { clearPendingPreKey: true }));
    expect(await toA.read(firsts[session] as Message)).toBe(`${session}`);
  }
  for (const first of firsts) await expect(toA.read(first)).rejects.toMatchObject({ reason: 'repeated' });
  // One open session and the 20 closed ones that may stay. The older ones were started by a
  // itself, so not even their names are kept here.
  expect(sessionsOf(a, 'b')).toHaveLength(21);
  // On b, with 61 sessions in all, 21 are whole and the other 40, started by the other side, are
  // reduced to their names. Those names are what lets the oldest first messages still be refused
  // as repeated.
  expect(b.sessions.get('a.1')?.length).toBeLessThan(21 * 1000 + 40 * 500);
  expect(await toB.read(await toA.write('on the newest'))).toBe('on the newest');
});

test('a first message opens once, in whichever of its sixteen forms the base key comes', async () => {
  const { b, toA, toB } = await talk();
  // A one-time prekey would be gone after the first reading, and the altered forms would end as
  // missing-prekey before the comparison by agreement is reached.
  await toB.start(b.publish(false));
  const [one, two] = [await toB.write('one'), await toB.write('two')];
  expect(await toA.read(one)).toBe('one');
  const before = new Map(b.sessions);

  const { Point } = ed25519;
  const smallest = Point.fromHex(ED25519_TORSION_SUBGROUP[1] as string);
  const { baseKey } = readPreKey(fromBinary(one.body));
  // The key and its negation, each with 0 to 7 times a point of order eight added: 2 × 8 = 16
  // encodings that agree on the same secret. Zero is left out of the multiplication, which refuses
  // it. Index 11 is the negated key plus three times the small point.
  const forms = [Point.fromBytes(baseKey.slice(1)), Point.fromBytes(baseKey.slice(1)).negate()].flatMap((point) =>
    Array.from({ length: 8 }, (_, part) => (part ? point.add(smallest.multiply(BigInt(part))) : point)),
  );
  const inForm = ({ type, body }: Message, form: (typeof forms)[0]) => ({
    type,
    body: toBinary(writePreKey({ ...readPreKey(fromBinary(body)), baseKey: Uint8Array.of(5, ...form.toBytes()) })),
  });
  // Makes sure that the sixteen bodies really differ, or the loop below would try some form twice
  // and miss another.
  expect(new Set(forms.map((form) => inForm(one, form).body)).size).toBe(16);
  for (const form of forms) await expect(toA.read(inForm(one, form))).rejects.toMatchObject({ reason: 'repeated' });
  expect(b.sessions).toEqual(before);
  // Nobody can keep a message away by changing it like that.
  expect(await toA.read(inForm(two, forms[11] as (typeof forms)[0]))).toBe('two');
});

const openOf = (party: ReturnType<typeof protocolParty>, name: string) =>
  sessionsOf(party, name).find(({ indexInfo }) => indexInfo.closed === -1)?.indexInfo.baseKey;
const ratchetKeyOf = ({ body }: Message) => p.toBase64(readWhisper(fromBinary(body)).ratchetKey);

test('when both start at once they settle on one session: late messages open, and every answer renews the keys', async () => {
  // Which session wins depends on comparing two random base keys, so several pairs make it likely
  // that both outcomes occur.
  for (let pair = 0; pair < 8; pair++) {
    const [a, b] = [protocolParty(p), protocolParty(p)];
    const [toB, toA] = [a.with('b'), b.with('a')];
    await Promise.all([toB.start(b.publish()), toA.start(a.publish())]);
    const once = { clearPendingPreKey: true };
    // Both messages are written before either is read, so each side has a session of its own open
    // when the other's first message arrives.
    const crossing = [await toB.write('from a', once), await toA.write('from b', once)] as const;
    const late = [await toB.write('late from a'), await toA.write('late from b')] as const;
    expect([await toA.read(crossing[0]), await toB.read(crossing[1])]).toEqual(['from a', 'from b']);

    const keys = [];
    for (let turn = 0; turn < 5; turn++) {
      for (const [writer, reader] of [
        [toB, toA],
        [toA, toB],
      ] as const) {
        const message = await writer.write(`turn ${turn}`);
        expect(await reader.read(message)).toBe(`turn ${turn}`);
        keys.push(ratchetKeyOf(message));
      }
      // One message each is enough to know that the other has both sessions.
      expect(openOf(a, 'b')).toBe(openOf(b, 'a'));
    }
    // Five turns of two messages give ten ratchet keys; the nine after the first must all differ.
    expect(new Set(keys.slice(1)).size).toBe(keys.length - 1);

    const settled = openOf(a, 'b');
    // One of these belongs to the session that lost. It still opens there, but as it is no first
    // answer, it must not reopen that session.
    expect([await toA.read(late[0]), await toB.read(late[1])]).toEqual(['late from a', 'late from b']);
    expect([openOf(a, 'b'), openOf(b, 'a')]).toEqual([settled, settled]);
  }
});

test('two devices that write on different sessions come together again', async () => {
  const { a, b, toB, toA } = await talk();
  await toB.read(await toA.write('on the first session'));
  await toB.start(b.publish());
  await toA.read(await toB.write('on the second'));
  await toB.read(await toA.write('there too'));
  // Each goes on where the other doesn't.
  const record: SessionRecord = JSON.parse(a.sessions.get('b.1') ?? '');
  // Swaps the two sessions of a: the open one counts as closed at time 1, the closed one as open.
  // The record of b is untouched, so each side now writes on a session that the other has closed.
  for (const { indexInfo } of Object.values(record.sessions)) indexInfo.closed = indexInfo.closed === -1 ? 1 : -1;
  a.sessions.set('b.1', JSON.stringify(record));

  let restarts = 0;
  const write = async (writer: typeof toA, bundle: () => Parameters<typeof toA.start>[0]) =>
    writer.write('?').catch(async (failure) => {
      expect(failure).toMatchObject({ reason: 'no-session' });
      restarts += 1;
      await writer.start(bundle());
      return writer.write('?');
    });
  // Messages on the closed sessions leave the open ones unanswered. Within 25 turns the count
  // passes the 20 allowed, one side closes its open session, and its next write fails with
  // no-session and starts a new one. The other side takes that over on reading it, so one restart
  // is enough.
  for (let turn = 0; turn < 25; turn++) {
    await toA.read(await write(toB, b.publish));
    await toB.read(await write(toA, a.publish));
  }
  expect(openOf(a, 'b')).toBe(openOf(b, 'a'));
  expect(restarts).toBe(1);
});

test('without a secure random source no key is made', async () => {
  const identity = generateKeyPair(p);
  // The first source gives the right length but all zeros, the second gives nothing; they meet the
  // two halves of the check in generateKeyPair.
  for (const randomBytes of [(length: number) => new Uint8Array(length), () => new Uint8Array(0)]) {
    const broken = { ...p, randomBytes };
    expect(() => generateKeyPair(broken)).toThrow('No secure random source');
    expect(() => generatePreKey(broken, 1)).toThrow('No secure random source');
    // The identity was made with the working source, so the failure comes from the fresh key that
    // starting a session needs.
    await expect(protocolParty(broken, { identity }).with('b').start(protocolParty(p).publish())).rejects.toThrow(
      'No secure random source',
    );
  }
});

test('keys are made only for sound numbers and identities', () => {
  const identity = generateKeyPair(p);
  for (const keyId of [-1, 1.5, Number.NaN]) expect(() => generatePreKey(p, keyId)).toThrow('Invalid key id');
  // Cutting off the type byte leaves 32 bytes, which the check of the identity refuses before
  // anything is signed.
  expect(() => generateSignedPreKey(p, { ...identity, pubKey: identity.pubKey.slice(1) }, 1)).toThrow('Invalid identity key pair');
  const { keyPair, signature } = generateSignedPreKey(p, identity, 1);
  expect(p.curve.signatureIsValid(identity.pubKey, keyPair.pubKey, signature)).toBe(true);
  expect(generateRegistrationId({ ...p, randomBytes: () => Uint8Array.of(0xff, 0xff) })).toBe(0x3fff);
});
