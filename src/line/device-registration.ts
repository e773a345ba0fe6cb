import { v5 } from 'uuid';
import { apiClient } from '@/api/requests/api-client';
import type { PowerSyncInstance } from '@/data/power-sync-manager';
import { device } from '@/platform/app/device';
import { clock, wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';

type PowerSync = PowerSyncInstance['powerSync'];

/** so long the sync stream gets to deliver the row */
const PATIENCE_MS = 500;

const isKnown = async (powerSync: PowerSync, deviceId: string) =>
  (await powerSync.getOptional('SELECT id FROM devices WHERE device_id = ? LIMIT 1', [deviceId])) !== null;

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
export async function ensureDeviceRow(powerSync: PowerSync, isSyncing: () => boolean, userId: string, deviceId: string) {
  try {
    if ((await isKnown(powerSync, deviceId)) || !isSyncing()) return;
    await wait(PATIENCE_MS);
    if (await isKnown(powerSync, deviceId)) return;
    const now = clock.iso();
    const id = await register(userId, deviceId);
    if (!id) return;
    const row = [id, userId, deviceId, device.model(), device.name(), 'active', now, now];
    // The table is a view: it knows no "OR IGNORE", and a row that is there already must not be uploaded again.
    await powerSync.execute(
      `INSERT INTO devices (id, user_id, device_id, device_model, device_name, status, created_at, updated_at)
       SELECT ?, ?, ?, ?, ?, ?, ?, ? WHERE NOT EXISTS (SELECT 1 FROM devices WHERE id = ?)`,
      [...row, id],
    );
  } catch (failure) {
    log.error('🔌 Error ensuring device record:', failure);
    throw failure;
  }
}
