import { useCallback, useSyncExternalStore } from 'react';
import { usePowerSync } from './use-database';

/** Whether this device has ever held everything that the server keeps for the person. The database remembers it, offline too. */
export function useHasSynced(): boolean {
  const powerSync = usePowerSync();
  const subscribe = useCallback((changed: () => void) => powerSync.registerListener({ statusChanged: changed }), [powerSync]);
  return useSyncExternalStore(subscribe, () => powerSync.currentStatus?.hasSynced === true);
}
