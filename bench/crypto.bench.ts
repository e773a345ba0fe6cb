import { SignalIdentityKeyStore } from '@/crypto/identity-key-store';
import { protocolPrimitives } from '@/crypto/protocol';
import { changeSessions, encryptForDevices, startSession } from '@/crypto/session-changes';
import { generateKeyPair } from '@/crypto/signal/keys';
import { toBase64 } from '@/platform/base64';
import { primitives as browserPrimitives } from '@/platform/crypto.web';
import { openDatabase } from '../test/open-database';
import { protocolParty } from '../test/protocol-party';

/** The engine is Node's; the primitives are those that run in browsers. */
const p = { ...protocolPrimitives, ...browserPrimitives };
const text = new TextEncoder().encode(
  JSON.stringify({ content: 'See you at eight? I will bring the tickets.', type: 'text', mentions: [], replyMedia: [], metadata: {} }),
);

/** Microseconds a run, the best of many short rounds, so that what else the machine does counts little. Takes turns between the tasks. */
async function fastest(tasks: (() => unknown)[], rounds = 300, runs = 100): Promise<number[]> {
  const best = tasks.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < rounds; round++) {
    for (const [at, task] of tasks.entries()) {
      const start = performance.now();
      for (let run = 0; run < runs; run++) await task();
      best[at] = Math.min(best[at] as number, ((performance.now() - start) * 1000) / runs);
    }
  }
  return best;
}

async function establishedSession() {
  const [ours, theirs] = [protocolParty(p), protocolParty(p)];
  const [toThem, toUs] = [ours.with('them'), theirs.with('us')];
  await toThem.start(theirs.publish());
  await toUs.read(await toThem.write('hello', { clearPendingPreKey: true }));
  return { ours, toThem, toUs };
}

/** A device with its real database, and sessions with as many others as are asked for. */
async function deviceWithSessions(count: number) {
  const { db, close } = await openDatabase();
  await new SignalIdentityKeyStore(db).saveLocalIdentity(generateKeyPair(protocolPrimitives), 1);
  const { identityKey, signedPreKey } = protocolParty(protocolPrimitives).publish();
  const published = {
    registrationId: 1,
    identityKey: toBase64(identityKey),
    signedPrekey: { id: 1, publicKey: toBase64(signedPreKey.publicKey), signature: toBase64(signedPreKey.signature) },
  };
  const devices = Array.from({ length: count }, (_, at) => ({ userId: `user ${at >> 1}`, deviceId: `device ${at}` }));
  await changeSessions(db, devices, async (pairwise) => {
    for (const device of devices) await startSession(pairwise(device), device, published);
  });
  return { db, devices, close };
}

export async function measure() {
  const { ours, toThem, toUs } = await establishedSession();
  const written = new TextDecoder().decode(text);

  // seed and next chain key, extraction and three blocks of message keys, the text, its authentication code
  const [key, iv, one] = [p.randomBytes(32), p.randomBytes(16), Uint8Array.of(1)];
  const [block, message] = [new Uint8Array(51), new Uint8Array(66 + 43 + text.length + 16)];
  const bare = () => {
    for (const data of [one, one, key, block, block, block, message]) p.hmacSha256(key)(data);
    p.aesCbc.encrypt(key, iv, text);
  };
  const [encryption = 0, primitives = 0] = await fastest([() => toThem.write(written), bare]);

  for (let turn = 0; turn < 1000; turn++) {
    await toThem.read(await toUs.write('ping'));
    await toUs.read(await toThem.write('pong'));
  }
  const size = ours.sessions.get('them.1')?.length ?? 0;

  const { db, devices, close } = await deviceWithSessions(100);
  const [forOne = 0, forAll = 0] = await fastest(
    [() => encryptForDevices(db, devices.slice(0, 1), text), () => encryptForDevices(db, devices, text)],
    10,
    3,
  );
  await close();

  return [
    {
      name: 'encrypt a text for one device, beside its bare primitives',
      value: encryption,
      unit: 'µs',
      ratio: encryption / primitives,
      budget: '1.5 ×',
      ok: encryption <= 1.5 * primitives,
    },
    {
      name: 'encrypt a text for 100 devices and store their sessions, beside one',
      value: forAll / 1000,
      unit: 'ms',
      ratio: forAll / forOne,
      budget: '100 ×',
      ok: forAll <= 100 * forOne,
    },
    { name: 'a stored session after 1,000 turns', value: size, unit: 'bytes', budget: '1,100', ok: size <= 1100 },
  ];
}
