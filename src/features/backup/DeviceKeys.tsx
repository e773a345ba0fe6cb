import { useE2EInitialization } from '@/backup/use-e2e-initialization';
import { E2EKeyRecoveryModal } from './E2EKeyRecoveryModal';

/** Stands beside the signed-in screens: looks after this device's keys, and asks the person only when they have to decide. */
export function DeviceKeys() {
  const keys = useE2EInitialization();
  return (
    <E2EKeyRecoveryModal
      visible={keys.needsKeyRecovery}
      hasCloudBackup={keys.hasCloudBackup}
      onRecoverWithPassphrase={keys.recoverWithPassphrase}
      onSkipAndRegenerate={keys.skipRecoveryAndRegenerate}
      isLoading={keys.isInitializing}
    />
  );
}
