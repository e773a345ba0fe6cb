import { useEffect, useMemo, useState } from 'react';
import { getDeviceId } from '@/api/session/device-id';
import type { Device } from '@/data/schema/people';
import { useDatabase } from '@/data/use-database';
import { useHasSynced } from '@/data/use-has-synced';
import { useThrottledWatchedQuery } from '@/data/watched-query';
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

  const query = useMemo(() => (userId && devicesRepo ? devicesRepo.watchAllDevices(userId) : null), [devicesRepo, userId]);
  const { data: rows, isLoading } = useThrottledWatchedQuery(['devices', userId], query);
  // Right after sign-in this is where somebody looks for their history, and the server hasn't named the devices yet.
  const hasSynced = useHasSynced();
  const loading = isLoading || (!hasSynced && !rows?.length);
  // Whoever comes or goes is seen by the server, which changes their row.
  useEffect(refreshOnlineDevices, [refreshOnlineDevices, rows]);

  const devices = useMemo(
    () => (rows ?? []).map((row) => ({ ...row, isOnline: onlineDevices.has(row.deviceId), isCurrentDevice: row.deviceId === ownId })),
    [rows, onlineDevices, ownId],
  );
  return { devices, loading };
}
