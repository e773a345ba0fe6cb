import { v5 } from 'uuid';
import { apiClient } from '@/api/requests/api-client';
import type { DeviceRepository } from '@/data/people/device-repository';
import { device } from '@/platform/app/device';
import { clock, wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';

/** so long the sync stream gets to deliver the row */
const PATIENCE_MS = 500;

/** The id that the server gave the device, or one that the same person and device always get. */
async function register(userId: string, deviceId: string): Promise<string | undefined> {
  const registration = { device_id: deviceId, device_model: device.model(), device_name: device.name(), status: 'active' };
  try {
    const { data } = await apiClient.post<{ device?: { id?: string } }>(`${apiUrl()}/devices`, registration);
    return data?.device?.id;
  } catch (failure) {
    const { status, data } = (failure as { response?: { status?: number; data?: { device?: { device_id?: string } } } }).response ?? {};
    if (status === 409 && data?.device?.device_id) return data.device.device_id;
    log.warn('🔌 Server API failed, falling back to deterministic UUID:', failure);
    return v5(`${userId}:${deviceId}`, v5.DNS);
  }
}

/** Makes sure that this device has its row, and registers it with the server the first time. */
export async function ensureDeviceRow(devices: DeviceRepository, isSyncing: () => boolean, userId: string, deviceId: string) {
  try {
    const known = await devices.getDeviceByDeviceId(userId, deviceId);
    // Back after a sign-out.
    if (known && known.status !== 'active') await devices.updateDeviceStatus(known.id, 'active');
    if (known || (await devices.hasDevice(deviceId)) || !isSyncing()) return;
    await wait(PATIENCE_MS);
    if (await devices.hasDevice(deviceId)) return;
    const now = clock.iso();
    const id = await register(userId, deviceId);
    if (!id) return;
    const about = { deviceModel: device.model(), deviceName: device.name(), status: 'active' };
    await devices.addOwn({ id, userId, deviceId, ...about, createdAt: now, updatedAt: now });
  } catch (failure) {
    log.error('🔌 Error ensuring device record:', failure);
    throw failure;
  }
}
