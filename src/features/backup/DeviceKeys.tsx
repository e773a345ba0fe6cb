import { useEffect } from 'react';
import { useBackupSettingsStore } from '@/backup/backup-settings';
import { useE2EInitialization } from '@/backup/keys/use-e2e-initialization';
import { alerts } from '@/platform/system/alerts';
import { BackupProgressModal } from './BackupProgressModal';
import { E2EBackupOnboardingModal } from './E2EBackupOnboardingModal';
import { E2EKeyRecoveryModal } from './E2EKeyRecoveryModal';
import { PassphraseModal } from './PassphraseModal';
import { PassphraseVerificationModal } from './PassphraseVerificationModal';
import { useHistoryReturn } from './use-history-return';

/** Stands beside the signed-in screens: looks after this device's keys, and asks the person only when they have to decide. */
export function DeviceKeys() {
  const keys = useE2EInitialization();
  const history = useHistoryReturn();

  const recover = async (passphrase: string) => {
    history.tryWith(passphrase);
    return keys.recoverWithPassphrase(passphrase);
  };
  const hasPassphrase = useBackupSettingsStore((state) => state.passphraseConfigured);
  const isQuiet = keys.isInitialized && !keys.needsKeyRecovery && !keys.needsPassphraseVerification;
  // Asks about the history only once no question about the keys is open.
  useEffect(() => {
    if (isQuiet) void history.begin();
  }, [isQuiet]);

  const complete = (passphrase: string) =>
    void keys.completeBackupOnboarding(passphrase).catch((failure) => alerts.show('Error', `Failed to set passphrase: ${failure.message}`));

  return (
    <>
      <E2EBackupOnboardingModal
        visible={keys.showBackupOnboarding && history.isOver && !hasPassphrase}
        onComplete={complete}
        onSkip={keys.skipBackupOnboarding}
        isLoading={keys.isSettingUpBackup}
      />
      <E2EKeyRecoveryModal
        visible={keys.needsKeyRecovery}
        hasCloudBackup={keys.hasCloudBackup}
        isCloudSilent={keys.isCloudSilent}
        onLookAgain={keys.retry}
        onRecoverWithPassphrase={recover}
        onSkipAndRegenerate={keys.skipRecoveryAndRegenerate}
        isLoading={keys.isInitializing}
      />
      <PassphraseVerificationModal
        visible={keys.needsPassphraseVerification}
        isChanged={keys.isPassphraseChanged}
        onVerified={keys.handleVerifyPassphrase}
        onDismiss={keys.dismissPassphraseVerification}
      />
      <BackupProgressModal {...history.progressSheet} />
      <PassphraseModal {...history.passphraseSheet} />
    </>
  );
}
