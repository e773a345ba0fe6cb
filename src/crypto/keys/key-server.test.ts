/*
 * Runs the key server's functions with only `apiClient.send` replaced, so the addresses,
 * parameters and failures checked here come from the client itself. Each test sets `answer` before
 * it calls, and the replaced `send` leaves the path it was asked for in `asked`. Neither is reset
 * between tests.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { fetchPreKeyBundle, fetchUserDevices, getDeviceStatus } from './key-server';

let answer: { status: number; data?: unknown };
let asked: string | undefined;

beforeAll(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(apiClient, 'send').mockImplementation(async ({ url }) => {
    asked = url.split('/api')[1];
    // An answer without data makes `JSON.stringify` return undefined, which goes out as an empty
    // text.
    return { status: answer.status, statusText: '', headers: {}, text: JSON.stringify(answer.data) ?? '' };
  });
});
afterAll(() => {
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
  await expect(fetchUserDevices('bo')).rejects.toThrow('500');
  await expect(fetchPreKeyBundle('bo', 'phone')).rejects.toThrow('500');
});

test('a device whose owner gave it a strange name leads to no other address', async () => {
  answer = { status: 404 };
  await fetchPreKeyBundle('bo', '../../auth?x=');
  // Encoding leaves the dots but turns each slash into `%2F`, so the whole name stays one segment
  // of the path.
  expect(asked).toBe('/keys/bundle/bo/..%2F..%2Fauth%3Fx%3D');
});

test('a status that cannot be had counts as unknown; the key survives the way through the address', async () => {
  answer = { status: 401 };
  expect(await getDeviceStatus('phone')).toEqual({ registered: false, identityKeyMatches: false });
  expect(asked).toBe('/keys/status?deviceId=phone');
  answer = { status: 200, data: { registered: true, identityKeyMatches: true } };
  expect(await getDeviceStatus('phone', 'BQ+/A==')).toEqual({ registered: true, identityKeyMatches: true });
  // A bare `+` in a query reads back as a space, so this holds only if the key was encoded.
  expect(new URLSearchParams(asked?.split('?')[1]).get('identityKey')).toBe('BQ+/A==');
});
