/*
 * Picks a readable name for a device, with emulators checked first, then its name, then its model.
 */
import type { Device } from '@/data/schema/people';

/** what emulators call themselves */
const isEmulatorId = (text: string) => /^(sdk_g?phone|(google_sdk|sdk|emulator)(_|$)|Android SDK built for)/i.test(text);

export function deviceDisplayName({ deviceName, deviceModel }: Pick<Device, 'deviceName' | 'deviceModel'>): string {
  // Null and undefined become empty strings here, so || can skip them like blanks.
  const [name = '', model = ''] = [deviceName?.trim(), deviceModel?.trim()];
  if (isEmulatorId(name) || isEmulatorId(model)) return 'Android emulator';
  return name || model || 'Unknown device';
}
