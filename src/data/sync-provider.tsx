import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { backupScheduler } from '@/features/backup/backup-scheduler';
import { useUser, useUserToken } from '@/messaging/chat-store/chat-store';
import { SyncConnection, type SyncState } from './sync-connection';

export type PowerSyncContextValue = SyncState & {
  connected: boolean;
  clearDatabase(): Promise<void>;
  reinitializeDatabase(): Promise<void>;
};

const PowerSyncValueContext = createContext<PowerSyncContextValue | null>(null);

/** Hands the database to the screens and keeps it in step with the server while somebody is signed in. */
export function PowerSyncProvider({ children }: { children: ReactNode }) {
  const [connection] = useState(() => new SyncConnection());
  const state = useSyncExternalStore(connection.subscribe, connection.getState);
  const token = useUserToken();
  const userId = useUser()?.id;

  useEffect(connection.start, []);
  useEffect(() => connection.setAccount(token && userId ? { token, userId } : null), [connection, token, userId]);
  useEffect(() => {
    if (userId) void backupScheduler.initialize(userId);
    else backupScheduler.cleanup();
  }, [userId]);

  const value = useMemo(
    () => ({
      ...state,
      connected: state.connectionStatus === 'connected',
      clearDatabase: connection.clearDatabase,
      reinitializeDatabase: connection.reinitializeDatabase,
    }),
    [state, connection],
  );
  return <PowerSyncValueContext value={value}>{children}</PowerSyncValueContext>;
}

export function usePowerSyncContext(): PowerSyncContextValue {
  const value = useContext(PowerSyncValueContext);
  if (!value) throw new Error('usePowerSyncContext must be used within PowerSyncProvider');
  return value;
}

export function useDatabase() {
  const { db, powerSync, messagesRepo, conversationsRepo, contactsRepo, devicesRepo } = usePowerSyncContext();
  return { db, powerSync, messagesRepo, conversationsRepo, contactsRepo, devicesRepo };
}

export const usePowerSync = () => usePowerSyncContext().powerSync;

export function usePowerSyncStatus() {
  const { connectionStatus, connected, error } = usePowerSyncContext();
  return { connectionStatus, connected, error };
}

/** The provider's own word beside the sync client's. */
export function usePowerSyncConnectionStatus() {
  const { connected, powerSync } = usePowerSyncContext();
  return { connected, currentStatus: powerSync.currentStatus?.getMessage() ?? 'unknown' };
}
