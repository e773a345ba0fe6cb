/*
 * Tests permission, position and address together, with spies in place of the device and the
 * network. What lies between them is the real code, so a spied answer travels on to the result,
 * the sentence or the thrown error. Several tests change a spy's answer midway, so the order of
 * their lines matters.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { settings } from '@/platform/basics/settings';
import { permissions } from '@/platform/system/permissions';
import type { PermissionStatus } from '@/platform/system/permissions.types';
import { positioning } from '@/platform/system/position';
import { PositionError } from '@/platform/system/position.types';
import { LocationPermissionUtil } from './location-permission';
import { LocationService } from './location-service';

beforeEach(() => {
  // Has to come before the console is silenced, as it would undo those spies too.
  vi.restoreAllMocks();
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

/**
 * An Error stands for a check that rejects, and is expected to end like 'denied'. The pattern /^$/
 * accepts only an empty sentence.
 */
const answers: [status: PermissionStatus | Error, isGranted: boolean, canAskAgain: boolean, told: RegExp][] = [
  ['granted', true, false, /^$/],
  ['limited', true, false, /^$/],
  ['denied', false, true, /^Location permission is required/],
  ['blocked', false, false, /^Location permission is blocked\. Please enable it in/],
  [new Error('no answer'), false, true, /^Location permission is required/],
];
test.each(answers)(
  'a permission that is %s says whether to go on, to ask or to lead to the settings',
  async (status, isGranted, canAskAgain, told) => {
    const answer = vi.spyOn(positioning, 'check');
    if (status instanceof Error) answer.mockRejectedValue(status);
    else answer.mockResolvedValue(status);
    const found = await LocationPermissionUtil.checkLocationPermission();
    expect(found).toMatchObject({ isGranted, canAskAgain });
    expect(LocationPermissionUtil.getPermissionErrorMessage(found)).toMatch(told);
    expect(await LocationPermissionUtil.checkLocationServicesEnabled()).toBe(isGranted);
  },
);

test('settings that do not open give way to the general ones, and fail only when those stay shut too', async () => {
  vi.spyOn(positioning, 'openSettings').mockRejectedValue(new Error('no such page'));
  const general = vi.spyOn(permissions, 'openSettings').mockResolvedValue();
  await LocationPermissionUtil.openLocationSettings();
  expect(general).toHaveBeenCalledOnce();
  // The page for location still rejects from above, so now both ways are shut.
  general.mockRejectedValue(new Error('shut'));
  await expect(LocationPermissionUtil.openLocationSettings()).rejects.toThrow('Unable to open device settings');
});

test('who cannot be found reads why', async () => {
  const check = vi.spyOn(positioning, 'check').mockResolvedValue('denied');
  await expect(LocationService.getCurrentLocation()).rejects.toThrow('Location permission not granted');
  // With the permission there, the next call gets past the check and reaches the position itself.
  check.mockResolvedValue('granted');
  const find = vi.spyOn(positioning, 'current').mockRejectedValue(new PositionError(2, 'off'));
  await expect(LocationService.getCurrentLocation()).rejects.toThrow('Failed to get location: Location services unavailable.');
  // Code 0 has no sentence of its own, so the error's message has to come through.
  find.mockRejectedValue(new PositionError(0, 'provider gone'));
  await expect(LocationService.getCurrentLocation()).rejects.toThrow('Failed to get location: Location error: provider gone');
});

test('a place has the address that people use, and its numbers where nobody knows one', async () => {
  settings.geocoderUrl = 'https://places.example';
  // Builds a new Response for each call, because a body can be read only once. Without a
  // display_name the address is joined from its parts, with the town in the city's place.
  const reply = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(async () => Response.json({ address: { road: 'Main Street', town: 'Ulm' } }));
  // The null heading has to vanish from the place, while the speed of 0 has to stay.
  const position = { ...LocationService.getMockLocation(), latitude: 12.3456789, longitude: 98.7654321, heading: null };
  const place = await LocationService.createLocationData(position);
  expect(place).toMatchObject({ latitude: 12.3456789, accuracy: 10, speed: 0, address: 'Main Street, Ulm' });
  expect(place).not.toHaveProperty('heading');
  // A status of 500 leads to the numbers, rounded to six digits for the address and to four for
  // the name.
  reply.mockResolvedValue(new Response('', { status: 500 }));
  expect(await LocationService.reverseGeocode(12.3456789, 98.7654321)).toEqual({
    address: '12.345679, 98.765432',
    displayName: 'Location at 12.3457, 98.7654',
  });
  // One degree along a meridian; 0 digits allow a difference of less than half a metre.
  expect(LocationService.calculateDistance(10, 20, 11, 20)).toBeCloseTo(111_194.9, 0);
});
