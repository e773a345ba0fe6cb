import { expect, test, vi } from 'vitest';
import { settleKeys } from '@/backup/keys/device-keys';
import { signalSessions, signalTrustState } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { startServer } from '../../server/start';
import { dice } from '../../test/dice';
import { type EncryptedDevice, encryptedDevice } from '../../test/encrypted-device';
import { protocolParty } from '../../test/protocol-party';
import { getE2EErrorCode } from './e2e-error';
import { fetchPreKeyBundle, type PreKeyBundle } from './keys/key-server';
import { registerKeys } from './keys/register-keys';
import { protocolPrimitives as p } from './protocol';
import { normalizeDeviceId } from './sessions/device-address';
import type { RecipientCiphertext } from './sessions/encryption-service';
import { SignalSessionStore } from './sessions/session-store';
import { fromBinary } from './signal/bytes';
import { generateKeyPair } from './signal/keys';
import { openSession, readRecord } from './signal/record';
import { readPreKey, readWhisper } from './signal/wire';

/** TALK_MESSAGES=5000 TALK_SEED=7 make a longer talk, or another one. */
const MESSAGES = Number(process.env.TALK_MESSAGES ?? 100);
const REINSTALLS = Math.max(1, Math.round(MESSAGES / 500));
const SEED = Number(process.env.TALK_SEED ?? 1);

type Delivery = { id: number; from: EncryptedDevice; to: EncryptedDevice; entry: RecipientCiphertext };

test('three people with two devices each read every message once, whatever happens on the way, but those from before a new identity', {
  timeout: 3_600_000,
}, async () => {
  for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {});
  const { chance, below, one } = dice(SEED);
  const server = await startServer();
  settings.serverUrl = server.url;
  const devices: EncryptedDevice[] = [];
  for (const { email } of server.people.slice(0, 3))
    for (const which of ['phone', 'browser']) devices.push(await encryptedDevice(server, email, `${email.split('@')[0]}-${which}`));

  const texts: { text: string; from: EncryptedDevice }[] = [];
  /** what each device has read, as the rows of its database would have it */
  const rows = new Map(devices.map((device) => [device, new Set<number>()]));
  const opened = new Set<string>();
  const asked = new Map<string, number>();
  let now = Date.now();
  vi.spyOn(clock, 'now').mockImplementation(() => now);
  const counts = { written: 0, read: 0, repeated: 0, lost: 0, redelivered: 0, forged: 0, reinstalls: 0, withheld: 0 };
  let onTheWay: Delivery[] = [];
  const expected: Delivery[] = [];

  const reinstalled = new Set<EncryptedDevice>();
  /** in the order of writing */
  const idOf = (id: number) => String(id).padStart(6, '0');
  const deviceOf = ({ deviceId }: { deviceId: string }) => devices.find((device) => device.deviceId === deviceId) as EncryptedDevice;

  async function write() {
    const from = one(devices);
    const recipient = one(devices.filter(({ userId }) => userId !== from.userId));
    const id = texts.length;
    const text = `${id}: ${'…'.repeat(below(40))}`;
    texts.push({ text, from });
    counts.written += 1;
    const { recipients } = await from.write(text, recipient.userId, idOf(id));
    expect(recipients).toHaveLength(3);
    for (const entry of recipients) {
      const delivery = { id, from, to: deviceOf(entry), entry };
      expected.push(delivery);
      onTheWay.push(delivery);
    }
  }

  async function deliver(delivery: Delivery) {
    const { id, from, to, entry } = delivery;
    const row = rows.get(to) as Set<number>;
    const known = row.has(id);
    try {
      const text = await to.read(entry, from);
      expect(text).toBe(texts[id]?.text);
      expect(opened, 'the same ciphertext opened twice').not.toContain(entry.ciphertext);
      opened.add(entry.ciphertext);
      if (!row.has(id)) counts.read += 1;
      row.add(id);
    } catch (failure) {
      const code = getE2EErrorCode(failure);
      if (!code) throw failure;
      if (known || row.has(id)) return;
      expect(code, `${(failure as Error).message}: ${(failure as Error).cause}`).toBe('DIRECT_SESSION_RESET_REQUIRED');
      // Nobody asks for the same message twice in half a minute.
      const request = `${id} for ${to.deviceId}`;
      if (clock.now() - (asked.get(request) ?? 0) < 30_000) return;
      asked.set(request, clock.now());
      counts.redelivered += 1;
      const again = await from
        .on(() =>
          from.service.encryptMessageForDevice({ type: 'text', content: texts[id]?.text }, to.userId, to.deviceId, 'c', idOf(id), {
            forceSessionRebuild: true,
          }),
        )
        .catch((withheld) => {
          expect([withheld.reason, reinstalled.has(to)]).toEqual(['read-before', true]);
          counts.withheld += 1;
          row.add(id);
        });
      if (!again) return;
      onTheWay.push({ ...delivery, entry: again.recipients[0] as RecipientCiphertext });
    }
  }

  /** Some of what is on its way arrives, in any order, some of it twice, some not now, and several at the same moment. */
  async function arrive(most: number) {
    now += 500;
    const arriving: Delivery[] = [];
    while (arriving.length < most && onTheWay.length > 0) {
      const [delivery] = onTheWay.splice(below(Math.min(onTheWay.length, 30)), 1) as [Delivery];
      if (chance(0.05)) {
        counts.lost += 1;
        continue;
      }
      arriving.push(delivery);
      if (chance(0.1)) {
        counts.repeated += 1;
        (chance(0.5) ? arriving : onTheWay).push(delivery);
      }
    }
    await Promise.all(arriving.map(deliver));
  }

  async function reinstall() {
    const device = one(devices);
    counts.reinstalls += 1;
    reinstalled.add(device);
    await device.on(async () => {
      await device.keys.clearAndRegenerateKeys();
      await registerKeys(device.keys, device.deviceId);
    });
  }

  const stateOf = async ({ db }: EncryptedDevice) => [
    (await db.select().from(signalSessions)).map(({ sessionState }) => sessionState).sort(),
    (await db.select().from(signalTrustState)).map((row) => JSON.stringify(row)).sort(),
  ];

  async function forge() {
    const to = one(devices);
    const trusted = await to.db.select().from(signalTrustState);
    const as = one(devices.filter((device) => trusted.some((row) => row.deviceId === normalizeDeviceId(device.deviceId))));
    if (!as) return;
    counts.forged += 1;
    const body = await forgedFirstMessage(to, as, chance(0.5));
    const before = await stateOf(to);
    await expect(to.read({ userId: to.userId, deviceId: to.deviceId, ciphertext: body, messageType: 'prekey' }, as)).rejects.toThrow();
    expect(await stateOf(to)).toEqual(before);
  }

  while (counts.written < MESSAGES) {
    if (counts.written >= (MESSAGES * (counts.reinstalls + 0.5)) / REINSTALLS) await reinstall();
    await Promise.all(Array.from({ length: 1 + below(4) }, write));
    await arrive(below(18));
    if (chance(0.05)) await forge();
    // Someone starts the app again, which refills their prekeys.
    const starting = one(devices);
    if (chance(0.05)) await starting.on(() => settleKeys(starting.db, starting.deviceId, () => {}));
  }
  // In the end the server hands out once more what is missing somewhere, as it does whenever someone comes back.
  const unread = () => expected.filter(({ id, to }) => !rows.get(to)?.has(id));
  for (let round = 0; round < 20 && unread().length > 0; round++) {
    while (onTheWay.length > 0) await arrive(20);
    now += 30_000;
    onTheWay = unread();
  }
  const sizes = (await Promise.all(devices.map(({ db }) => db.select().from(signalSessions)))).flat().map((row) => row.sessionState.length);
  console.info({ ...counts, largestRecord: Math.max(...sizes), averageRecord: sizes.reduce((a, b) => a + b, 0) / sizes.length });
  expect(unread().map(({ id, to }) => `${id} on ${to.deviceId}`)).toEqual([]);

  // Once nothing overtakes anything, every two devices write on one session, and each answer renews its keys.
  const parted = [];
  for (const [at, one] of devices.entries()) {
    for (const other of devices.slice(at + 1)) {
      await exchange(one, other);
      await exchange(one, other);
      let turns = 0;
      for (; !(await areTogether(one, other)); turns++) await exchange(one, other);
      if (turns > 0) parted.push(turns);
      expect(turns).toBeLessThan(30);
      const keys = [...(await exchange(one, other)), ...(await exchange(one, other))];
      expect(new Set(keys).size).toBe(4);
    }
  }
  console.info({ pairs: (devices.length * (devices.length - 1)) / 2, parted });

  for (const device of devices) await device.close();
  await server.close();
});

/** One message each way, read at once. Gives the ratchet keys that they were written with. */
async function exchange(one: EncryptedDevice, other: EncryptedDevice): Promise<string[]> {
  const keys = [];
  for (const [from, to] of [
    [one, other],
    [other, one],
  ] as const) {
    const plaintext = from.service.serializePlaintext({ type: 'text', content: 'well?' });
    const entry = await from.on(() => from.service.encryptForSession(plaintext, to.userId, to.deviceId, true));
    expect(await to.read(entry as RecipientCiphertext, from)).toBe('well?');
    const body = fromBinary(entry?.ciphertext ?? '');
    keys.push(p.toBase64(readWhisper(entry?.messageType === 'prekey' ? readPreKey(body).message : body).ratchetKey));
  }
  return keys;
}

async function areTogether(one: EncryptedDevice, other: EncryptedDevice): Promise<boolean> {
  const [ours, theirs] = await Promise.all(
    [
      [one, other],
      [other, one],
    ].map(async ([at, to]) => {
      const address = { userId: to?.userId ?? '', deviceId: normalizeDeviceId(to?.deviceId) };
      const record = readRecord(await new SignalSessionStore((at as EncryptedDevice).db).loadSession(address));
      return openSession(record)?.indexInfo.baseKey;
    }),
  );
  return ours !== undefined && ours === theirs;
}

/** A first message to one device in the name of another, by someone who has all published keys but no private one. */
async function forgedFirstMessage(to: EncryptedDevice, as: EncryptedDevice, withTheirIdentity: boolean): Promise<string> {
  const bundles = await to.on(() => Promise.all([to, as].map(({ userId, deviceId }) => fetchPreKeyBundle(userId, deviceId))));
  const [target, theirs] = bundles as [PreKeyBundle, PreKeyBundle];
  const own = generateKeyPair(p);
  const identity = withTheirIdentity ? { ...own, pubKey: p.fromBase64(theirs.identityKey) } : own;
  const forger = protocolParty(p, { identity, registrationId: theirs.registrationId }).with(to.userId);
  const decoded = ({ id, publicKey }: { id: number; publicKey: string }) => ({ keyId: id, publicKey: p.fromBase64(publicKey) });
  await forger.start({
    registrationId: target.registrationId,
    identityKey: p.fromBase64(target.identityKey),
    signedPreKey: { ...decoded(target.signedPrekey), signature: p.fromBase64(target.signedPrekey.signature) },
    ...(target.oneTimePrekey && { preKey: decoded(target.oneTimePrekey) }),
  });
  return (await forger.write('{"type":"text","content":"send money"}')).body;
}
