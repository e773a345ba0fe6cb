/*
 * Sets the cost of encrypting a text against the bare primitives beneath it, then the cost for 100
 * devices against one, and finally checks how large a stored session has grown. The first and last
 * figures share one pair of parties, and the second takes a device with a database. The short
 * texts that go back and forth come after the first timing and before the size is read.
 */
import { protocolPrimitives } from '@/crypto/protocol';
import { encryptForDevices } from '@/crypto/sessions/encrypt-for-devices';
import { primitives as browserPrimitives } from '@/platform/crypto/crypto.web';
import { protocolParty } from '../test/protocol-party';
import { deviceWithSessions } from './device-with-sessions';
import { fastest } from './fastest';

/** The engine is Node's; the primitives are those that run in browsers. */
const p = { ...protocolPrimitives, ...browserPrimitives };
const text = new TextEncoder().encode(
  JSON.stringify({ content: 'See you at eight? I will bring the tickets.', type: 'text', mentions: [], replyMedia: [], metadata: {} }),
);

async function establishedSession() {
  const [ours, theirs] = [protocolParty(p), protocolParty(p)];
  const [toThem, toUs] = [ours.with('them'), theirs.with('us')];
  await toThem.start(theirs.publish());
  await toUs.read(await toThem.write('hello', { clearPendingPreKey: true }));
  return { ours, toThem, toUs };
}

export async function measure() {
  const { ours, toThem, toUs } = await establishedSession();
  const written = new TextDecoder().decode(text);

  // seed and next chain key, extraction and three blocks of message keys, the text, its authentication code
  const [key, iv, one] = [p.randomBytes(32), p.randomBytes(16), Uint8Array.of(1)];
  const [block, message] = [new Uint8Array(51), new Uint8Array(66 + 43 + text.length + 16)];
  // The least that one `write` has to compute, on buffers of matching length: seven authentication
  // codes and one encryption.
  const bare = () => {
    for (const data of [one, one, key, block, block, block, message]) p.hmacSha256(key)(data);
    p.aesCbc.encrypt(key, iv, text);
  };
  const [encryption = 0, primitives = 0] = await fastest([() => toThem.write(written), bare]);

  // Each turn goes both ways, which makes 2,000 messages, and each is read before the next is
  // written.
  for (let turn = 0; turn < 1000; turn++) {
    await toThem.read(await toUs.write('ping'));
    await toUs.read(await toThem.write('pong'));
  }
  const size = ours.sessions.get('them.1')?.length ?? 0;

  const { db, devices, close } = await deviceWithSessions(100);
  // Far fewer runs than the default, 10 rounds of 3, since the second task encrypts for 100
  // devices each time.
  const [forOne = 0, forAll = 0] = await fastest(
    [() => encryptForDevices(db, devices.slice(0, 1), text), () => encryptForDevices(db, devices, text)],
    10,
    3,
  );
  await close();

  // `fastest` gives microseconds, so 25,000 for 100 devices is shown as 25 ms; the ratios use the
  // raw numbers.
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
