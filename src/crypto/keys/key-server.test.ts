import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { fetchPreKeyBundle, fetchUserDevices, getDeviceStatus } from './key-server';

const { adapter } = apiClient.defaults;
let answer: { status: number; data?: unknown };
let asked: string | undefined;

beforeAll(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  apiClient.defaults.adapter = async (config) => {
    asked = apiClient.getUri(config).split('/api')[1];
    const response = { data: undefined, statusText: '', headers: {}, config, ...answer };
    if (answer.status >= 400) throw Object.assign(new Error(`status ${answer.status}`), { response });
    return response;
  };
});
afterAll(() => {
  apiClient.defaults.adapter = adapter;
  vi.restoreAllMocks();
});

test('whoever is unknown to the server has no devices and no keys; another failure is no answer', async () => {
  for (const data of [{}, { devices: null }, { devices: [] }]) {
    answer = { status: 200, data };
    expect(await fetchUserDevices('bo')).toEqual([]);
  }
  answer = { status: 404 };
  expect(await fetchUserDevices('bo')).toEqual([]);
  expect(await fetchPreKeyBundle('bo', 'phone')).toBeUndefined();
  answer = { status: 500 };
  await expect(fetchUserDevices('bo')).rejects.toThrow('status 500');
  await expect(fetchPreKeyBundle('bo', 'phone')).rejects.toThrow('status 500');
});

test('a device whose owner gave it a strange name leads to no other address', async () => {
  answer = { status: 404 };
  await fetchPreKeyBundle('bo', '../../auth?x=');
  expect(asked).toBe('/keys/bundle/bo/..%2F..%2Fauth%3Fx%3D');
});

test('a status that cannot be had counts as unknown; the key survives the way through the address', async () => {
  answer = { status: 401 };
  expect(await getDeviceStatus('phone')).toEqual({ registered: false, identityKeyMatches: false });
  expect(asked).toBe('/keys/status?deviceId=phone');
  answer = { status: 200, data: { registered: true, identityKeyMatches: true } };
  expect(await getDeviceStatus('phone', 'BQ+/A==')).toEqual({ registered: true, identityKeyMatches: true });
  expect(new URLSearchParams(asked?.split('?')[1]).get('identityKey')).toBe('BQ+/A==');
});
