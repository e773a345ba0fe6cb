import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/api-client';
import { registerKeys } from '@/crypto/register-keys';
import { signalDeviceKeys } from '@/data/schema/keys';
import { toBase64 } from '@/platform/base64';
import { settings } from '@/platform/settings';
import { type RunningServer, startServer } from '../../server/start';
import { type SignedInDevice, signedInDevice } from '../../test/signed-in-device';
import { KeyGenerationService } from './key-generation';
import { SafetyNumberService } from './safety-number';

let server: RunningServer;
let [mara, jonas]: SignedInDevice[] = [];

beforeAll(async () => {
  server = await startServer();
  settings.serverUrl = server.url;
  mara = await signedInDevice(server, 'mara@mivra.example', 'phone');
  jonas = await signedInDevice(server, 'jonas@mivra.example', 'laptop');
});
afterAll(async () => {
  await mara?.close();
  await jonas?.close();
  await server.close();
});
afterEach(() => void vi.restoreAllMocks());

const newKeys = ({ db, deviceId, on }: SignedInDevice) =>
  on(async () => {
    const keys = new KeyGenerationService(db);
    await keys.clearAndRegenerateKeys();
    await registerKeys(keys, deviceId);
  });
const numberSeenBy = ({ db, userId, on }: SignedInDevice, other: SignedInDevice) =>
  on(() => new SafetyNumberService(db, userId).getSafetyNumber(other.userId, other.deviceId));

test('two people see the same number, until one of them has another identity', async () => {
  if (!mara || !jonas) throw new Error('nobody is signed in');
  await newKeys(mara);
  expect(await numberSeenBy(mara, jonas)).toBeUndefined();
  await newKeys(jonas);
  const number = await numberSeenBy(mara, jonas);
  expect(number).toMatch(/^\d{60}$/);
  expect(await numberSeenBy(jonas, mara)).toBe(number);
  await newKeys(jonas);
  expect(await numberSeenBy(mara, jonas)).not.toBe(number);
  expect(await numberSeenBy(mara, jonas)).toBe(await numberSeenBy(jonas, mara));
});

test('the synced key is taken in any form of bytes, and the server asked only without a whole one', async () => {
  if (!mara || !jonas) throw new Error('nobody is signed in');
  const { db, userId, deviceId } = jonas;
  const service = new SafetyNumberService(db, userId);
  const key = new Uint8Array(33).fill(9);
  for (const form of [
    toBase64(key),
    key,
    key.buffer,
    { type: 'Buffer', data: [...key] },
    { __type: 'Uint8Array', data: toBase64(key) },
    { ...key },
  ])
    expect(service.toArrayBuffer(form)).toEqual(key);
  for (const none of [undefined, null, 7, true, [...key], {}, 'not base64']) expect(service.toArrayBuffer(none)).toBeUndefined();

  const get = vi.spyOn(apiClient, 'get').mockRejectedValue(new Error('offline'));
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const row = { id: '1', userId, deviceId, registrationId: 1, identityKeyPublic: toBase64(key), createdAt: '', updatedAt: '' };
  await db.insert(signalDeviceKeys).values(row);
  expect(await service.getRemoteIdentityKey(userId, deviceId)).toEqual(key);
  expect(get).not.toHaveBeenCalled();
  await db.update(signalDeviceKeys).set({ identityKeyPublic: toBase64(key.slice(1)) });
  expect(await service.getRemoteIdentityKey(userId, deviceId)).toBeUndefined();
  expect(warn).toHaveBeenCalledOnce();
});
