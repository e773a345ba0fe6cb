/*
 * Ties one key bootstrap to the life of a React component and gives its state and actions to the
 * screens. Changes in the bootstrap rerender the component, while changes of database or user flow
 * back into it through an effect.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useGlobalState } from '@/api/session/global-state';
import { isGuest } from '@/chat/user-data';
import { useDatabase } from '@/data/use-database';
import { KeyBootstrap } from './key-bootstrap';

/** Looks after this device's keys for as long as the signed-in screens are shown. */
export function useE2EInitialization() {
  const { db } = useDatabase();
  const { userData } = useGlobalState();
  const userId = userData._id || null;
  // The initializer function keeps the same instance across renders.
  const [bootstrap] = useState(() => new KeyBootstrap());
  // Methods are handed over detached, here and below, so they must work without being called on
  // the instance.
  const state = useSyncExternalStore(bootstrap.subscribe, bootstrap.getState);

  // Effects run in order on mounting, so this comes before the account is set.
  useEffect(bootstrap.start, []);
  useEffect(() => bootstrap.setAccount(db, userId), [bootstrap, db, userId]);

  const { retry, recoverWithPassphrase, skipRecoveryAndRegenerate, backupKeys } = bootstrap;
  const { completeBackupOnboarding, skipBackupOnboarding, handleVerifyPassphrase, dismissPassphraseVerification } = bootstrap;
  return {
    ...state,
    // A guest can't come back to use one.
    showBackupOnboarding: state.showBackupOnboarding && !isGuest(userData),
    retry,
    recoverWithPassphrase,
    skipRecoveryAndRegenerate,
    backupKeys,
    completeBackupOnboarding,
    skipBackupOnboarding,
    handleVerifyPassphrase,
    dismissPassphraseVerification,
  };
}
