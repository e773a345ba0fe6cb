import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react';
import { getDeviceId } from '@/api/session/device-id';
import { useGlobalState } from '@/api/session/global-state';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { useSocket } from '@/line/socket-provider';
import { log } from '@/platform/basics/log';
import { OwnDevice } from './own-device';

const DeviceContext = createContext<OwnDevice | null>(null);

/** The signed-in person's device; null until the database is open and the device knows itself. */
export const useOwnDevice = () => useContext(DeviceContext);

/** The device's one service of a kind: `make` stands outside of components, and is called once for each device. */
export const useDeviceService = <Service,>(make: (device: OwnDevice) => Service): Service | null => useOwnDevice()?.serviceOf(make) ?? null;

export function DeviceProvider({ children }: { children: ReactNode }) {
  const { _id: userId } = useGlobalState().userData;
  const store = useChatStoreApi();
  const { db, powerSync } = useDatabase();
  const { socket, isConnected } = useSocket();
  const connected = useRef(socket);
  connected.current = isConnected ? socket : null;
  const [deviceId, setDeviceId] = useState<string>();

  useEffect(() => {
    if (userId) getDeviceId().then(setDeviceId, (failure) => log.error('Failed to resolve current device ID:', failure));
  }, [userId]);

  const device = useMemo(() => {
    if (!db || !powerSync || !userId || !deviceId) return null;
    return new OwnDevice({ db, powerSync }, userId, deviceId, store, () => connected.current);
  }, [db, powerSync, userId, deviceId, store]);

  return <DeviceContext value={device}>{children}</DeviceContext>;
}
