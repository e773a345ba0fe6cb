/*
 * Checks the order of the fallbacks: blank and null count as missing, an emulator's id in either
 * field wins, and "sdkfz" shows that beginning with "sdk" isn't enough.
 */
import { expect, test } from 'vitest';
import { deviceDisplayName } from './device-display-name';

test.each([
  ['Mara’s phone', 'Pixel 8', 'Mara’s phone'],
  ['  ', 'Pixel 8', 'Pixel 8'],
  [null, null, 'Unknown device'],
  ['sdk_gphone64_x86_64', 'Pixel 8', 'Android emulator'],
  ['Mara’s phone', 'Android SDK built for x86', 'Android emulator'],
  ['Emulator_5554', '', 'Android emulator'],
  ['sdkfz', '', 'sdkfz'],
])('a device named %j of the model %j is shown as %j', (deviceName, deviceModel, shown) => {
  expect(deviceDisplayName({ deviceName, deviceModel })).toBe(shown);
});
