/*
 * Checks a remembered passphrase by handing it to onVerified, and keeps the sheet's text, error
 * and busy state in the inner form. A short passphrase is turned down before the owner is asked. A
 * wrong answer and a thrown failure get different messages, and after either one the form can be
 * used again.
 */
import { useState } from 'react';
import { log } from '@/platform/basics/log';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { useTheme } from '@/ui/design';
import { KeySheet, KeySheetError, KeySheetHead, PassphraseField, passphraseError, SHIELD } from './KeySheet';

type Props = {
  visible: boolean;
  /** Another device has set one since, mostly a new one: that is asked for. */
  isChanged?: boolean;
  /** Answers whether the passphrase is right. Whoever owns the sheet then hides it. */
  onVerified: (passphrase: string) => Promise<boolean>;
  /**
   * Called both by "Remind Me Later" and when the sheet closes.
   */
  onDismiss: () => void;
  isLoading?: boolean;
};

/** Asks now and then whether the person still knows the passphrase, while nothing is lost yet. */
export const PassphraseVerificationModal = ({ visible, ...form }: Props) => (
  <KeySheet visible={visible} height={420} onClose={form.onDismiss}>
    <VerificationForm {...form} />
  </KeySheet>
);

function VerificationForm({ isChanged = false, onVerified, onDismiss, isLoading = false }: Omit<Props, 'visible'>) {
  const { colors } = useTheme();
  const [passphrase, setPassphrase] = useState('');
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  // Either the owner or a check under way locks the field and both buttons.
  const disabled = isLoading || isBusy;

  const verify = async () => {
    const tooShort = passphraseError(passphrase);
    // Sets the empty string when the length is fine, so an old complaint is gone before the check
    // starts.
    setError(tooShort);
    if (tooShort) return;
    setBusy(true);
    try {
      // Returns with `isBusy` still set, so the buttons stay disabled until the owner hides the
      // sheet and nothing can be sent twice.
      if (await onVerified(passphrase)) return;
      setError('Incorrect passphrase. Try again.');
    } catch (failure) {
      log.error('[E2E] Passphrase verification failed:', failure);
      setError('Verification failed. Please try again.');
    }
    // Reached after a wrong passphrase and after a failure, but not after success. Without it the
    // person couldn't try again.
    setBusy(false);
  };

  return (
    <>
      <KeySheetHead
        icon={SHIELD}
        badge={colors.primary_blue}
        title={isChanged ? 'Enter Your Current Backup Passphrase' : 'Verify Your Backup Passphrase'}
        description={
          isChanged
            ? 'Another device of yours has renewed the backup of your keys. Enter the passphrase that you use there, and the backups of this device open with it too.'
            : 'To make sure you still remember your backup passphrase, please enter it below.'
        }
      />
      <PassphraseField
        label="Backup Passphrase"
        placeholder="Enter your backup passphrase"
        value={passphrase}
        onChangeText={setPassphrase}
        editable={!disabled}
        isWrong={error !== ''}
        onSubmitEditing={() => void verify()}
      />
      <KeySheetError>{error}</KeySheetError>
      <ActionButton title={disabled ? 'Verifying...' : 'Verify'} onPress={() => void verify()} disabled={disabled} />
      <ActionButton title="Remind Me Later" onPress={onDismiss} disabled={disabled} look="plain" />
    </>
  );
}
