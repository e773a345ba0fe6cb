/*
 * Asks the phone for its identifier and names, with 'Phone' where it tells none.
 */
import * as Application from 'expo-application';
import * as ExpoDevice from 'expo-device';
import { Platform } from 'react-native';
import type { Device } from './device.types';

export const device: Device = {
  async uniqueId() {
    const id = Platform.OS === 'ios' ? await Application.getIosIdForVendorAsync() : Application.getAndroidId();
    // iOS can give null, as after a restart before the first unlocking. Failing here keeps callers
    // from going on without an identifier.
    if (!id) throw new Error('the device names no identifier');
    return id;
  },
  model: () => ExpoDevice.modelName ?? 'Phone',
  name: () => ExpoDevice.deviceName ?? ExpoDevice.modelName ?? 'Phone',
};
