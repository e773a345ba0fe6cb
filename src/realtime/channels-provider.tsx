import { createContext, type ReactNode, useContext, useEffect, useMemo } from 'react';
import { useGlobalState } from '@/api/session/global-state';
import type { UserData } from '@/chat/user-data';
import { useOwnDevice } from '@/device/device-provider';
import { useSocket } from '@/line/socket-provider';
import { ChannelsContext, type OwnChannel } from './channels';
import { DeviceListener } from './device-listener';
import { followKnownKinds } from './incoming/late-kinds';
import { followVanishing } from './incoming/vanishing-messages';
import { setRunningListener } from './running-listener';
import { useDeviceSyncChannel } from './use-device-sync-channel';
import { useInboxChannel } from './use-inbox-channel';
import { usePresenceChannel } from './use-presence-channel';

const DeviceListenerContext = createContext<DeviceListener | null>(null);

/** What receives the signed-in person's messages; null until the database is open and the device knows itself. */
export const useDeviceListener = () => useContext(DeviceListenerContext);

function useOwnListener(): DeviceListener | null {
  const device = useOwnDevice();
  const { socket, isConnected } = useSocket();
  const listener = useMemo(() => device && new DeviceListener(device), [device]);

  useEffect(() => listener?.followTabs(), [listener]);
  useEffect(() => (device ? followKnownKinds(device) : undefined), [device]);
  useEffect(() => (device ? followVanishing(device) : undefined), [device]);
  useEffect(() => (listener ? setRunningListener(listener) : undefined), [listener]);
  // This effect must stand before the hooks that join topics: events that come before it are lost.
  useEffect(() => (socket && isConnected ? listener?.conversations.follow(socket) : undefined), [socket, isConnected, listener]);
  return listener;
}

type Props = { useCallChannel(user: UserData): OwnChannel; children: ReactNode };

/** Holds the signed-in person's own channels for the whole app. What calls do with theirs is their own business. */
export function ChannelsProvider({ useCallChannel, children }: Props) {
  const { userData } = useGlobalState();
  const listener = useOwnListener();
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
