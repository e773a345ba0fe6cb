import { type ReactNode, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { backupScheduler } from '@/backup/history/backup-scheduler';
import { removeLeftovers } from '@/backup/history/working-files';
import { useUser, useUserToken } from '@/chat/store/chat-store';
import { PowerSyncValueContext } from '@/data/use-database';
import { SyncConnection } from './sync-connection';

/** Hands the database to the screens and keeps it in step with the server while somebody is signed in. */
export function PowerSyncProvider({ children }: { children: ReactNode }) {
  const [connection] = useState(() => new SyncConnection());
  const state = useSyncExternalStore(connection.subscribe, connection.getState);
  const token = useUserToken();
  const userId = useUser()?.id;

  useEffect(connection.start, []);
  useEffect(() => connection.setAccount(token && userId ? { token, userId } : null), [connection, token, userId]);
  useEffect(() => {
    if (!userId) return backupScheduler.cleanup();
    void backupScheduler.initialize(userId);
    void removeLeftovers();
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
