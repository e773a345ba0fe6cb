import { createContext, type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { useChatStoreApi, useUser, useUserToken } from '@/chat/store/chat-store';
import { usePowerSyncContext } from '@/data/use-database';
import { noSocket, SocketConnection, type SocketContextValue } from './socket-connection';

const SocketContext = createContext<SocketContextValue>(noSocket);

/** Gives the signed-in person's socket to everything below. */
export function SocketProvider({ children }: { children: ReactNode }) {
  const store = useChatStoreApi();
  const [connection] = useState(
    () =>
      new SocketConnection((token, user) => {
        store.getState().setUserToken(token);
        store.getState().setUser(user);
      }),
  );
  const value = useSyncExternalStore(connection.subscribe, connection.getState);
  const token = useUserToken();
  const userId = useUser()?.id;
  const { devicesRepo: devices, connected, connectionStatus, isReady, powerSync } = usePowerSyncContext();
  // What this device knows from before is enough to chat: the stream takes seconds to start in Safari, and texts would wait for it.
  const knowsEnough = connectionStatus === 'connecting' && isReady && powerSync.currentStatus?.hasSynced === true;
  const isSyncing = connected || knowsEnough;

  useEffect(() => connection.setInputs({ token, userId, isSyncing, devices }), [connection, token, userId, isSyncing, devices]);
  useEffect(connection.start, []);

  return <SocketContext value={value}>{children}</SocketContext>;
}

export const useSocket = () => useContext(SocketContext);
