import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react';
import { getDeviceId } from '@/api/session/device-id';
import { useGlobalState } from '@/api/session/global-state';
import { useChatStoreApi } from '@/chat/store/chat-store';
import type { UserData } from '@/chat/user-data';
import { useDatabase } from '@/data/use-database';
import { OwnDevice } from '@/device/own-device';
import { useSocket } from '@/line/socket-provider';
import { log } from '@/platform/basics/log';
import { ChannelsContext, type OwnChannel } from './channels';
import { DeviceListener } from './device-listener';
import { setRunningListener } from './running-listener';
import { useDeviceSyncChannel } from './use-device-sync-channel';
import { useInboxChannel } from './use-inbox-channel';
import { usePresenceChannel } from './use-presence-channel';

const DeviceListenerContext = createContext<DeviceListener | null>(null);

/** What receives the signed-in person's messages; null until the database is open and the device knows itself. */
export const useDeviceListener = () => useContext(DeviceListenerContext);

function useOwnListener(userId: string): DeviceListener | null {
  const store = useChatStoreApi();
  const { db, powerSync } = useDatabase();
  const { socket, isConnected } = useSocket();
  const connected = useRef(socket);
  connected.current = isConnected ? socket : null;
  const [deviceId, setDeviceId] = useState<string>();

  useEffect(() => {
    if (userId) getDeviceId().then(setDeviceId, (failure) => log.error('Failed to resolve current device ID:', failure));
  }, [userId]);

  const listener = useMemo(() => {
    if (!db || !powerSync || !userId || !deviceId) return null;
    return new DeviceListener(new OwnDevice({ db, powerSync }, userId, deviceId, store, () => connected.current));
  }, [db, powerSync, userId, deviceId, store]);

  useEffect(() => listener?.followTabs(), [listener]);
  useEffect(() => (listener ? setRunningListener(listener) : undefined), [listener]);
  // This effect must stand before the hooks that join topics: events that come before it are lost.
  useEffect(() => (socket && isConnected ? listener?.conversations.follow(socket) : undefined), [socket, isConnected, listener]);
  return listener;
}

type Props = { useCallChannel(user: UserData): OwnChannel; children: ReactNode };

/** Holds the signed-in person's own channels for the whole app. What calls do with theirs is their own business. */
export function ChannelsProvider({ useCallChannel, children }: Props) {
  const { userData } = useGlobalState();
  const listener = useOwnListener(userData._id);
  const inbox = useInboxChannel(userData);
  const presence = usePresenceChannel(userData, listener);
  const call = useCallChannel(userData);
  const device = useDeviceSyncChannel(listener);
  const value = useMemo(() => ({ inbox, presence, call, device }), [inbox, presence, call, device]);
  return (
    <DeviceListenerContext value={listener}>
      <ChannelsContext value={value}>{children}</ChannelsContext>
    </DeviceListenerContext>
  );
}
