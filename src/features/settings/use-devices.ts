import { useEffect, useMemo, useState } from 'react';
import { getDeviceId } from '@/api/session/device-id';
import type { Device } from '@/data/schema/people';
import { useDatabase } from '@/data/use-database';
import { useHasSynced } from '@/data/use-has-synced';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import { log } from '@/platform/basics/log';
import { useChannels } from '@/realtime/channels';

export type DeviceListItem = Device & { isOnline: boolean; isCurrentDevice: boolean };

/** The person's own devices, the latest seen first. */
export function useDevices(userId: string): { devices: DeviceListItem[]; loading: boolean } {
  const { devicesRepo } = useDatabase();
  const { onlineDevices, refreshOnlineDevices } = useChannels().device;
  const [ownId, setOwnId] = useState<string>();
  useEffect(() => {
    getDeviceId().then(setOwnId, (failure) => log.error('Failed to resolve current device ID:', failure));
  }, []);

  // Right after sign-in somebody looks here for their history. The device knows itself by then, and hasn't heard of the others yet.
  const hasSynced = useHasSynced();
  const query = useMemo(
    () => (userId && devicesRepo && hasSynced ? devicesRepo.watchAllDevices(userId) : null),
    [devicesRepo, userId, hasSynced],
  );
  const { data: rows, isLoading } = useThrottledWatchedQuery(['devices', userId], query);
  // The server changes a device's row when it connects or leaves, so new rows mean another list of devices that are online.
  useEffect(refreshOnlineDevices, [refreshOnlineDevices, rows]);

  const devices = useMemo(
    () => (rows ?? []).map((row) => ({ ...row, isOnline: onlineDevices.has(row.deviceId), isCurrentDevice: row.deviceId === ownId })),
    [rows, onlineDevices, ownId],
  );
  return { devices, loading: isLoading || !hasSynced };
}
