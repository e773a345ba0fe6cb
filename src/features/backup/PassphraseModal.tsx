/*
 * Shows one sheet with two forms, chosen by `mode`: 'set' has a new passphrase typed twice,
 * 'enter' asks once for an existing one. Text and errors are held in the inner form, and one
 * submit function serves both modes. It hands the passphrase to onSubmit only after the checks
 * pass; hiding the sheet is left to the owner through `visible`.
 */
import { useState } from 'react';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import {
  KeySheet,
  KeySheetButtons,
  KeySheetError,
  KeySheetHead,
  KeySheetWarning,
  NewPassphrase,
  PassphraseField,
  passphraseError,
  SHIELD,
} from './KeySheet';

export type PassphraseMode = 'set' | 'enter';
type Props = {
  visible: boolean;
  mode: PassphraseMode;
  /** says which passphrase is wanted */
  note?: string;
  /** the last passphrase was wrong; the note says so */
  isRetry?: boolean;
  /**
   * Nothing is awaited and no answer is read. A passphrase that turns out wrong is reported back
   * through `isRetry` and `note`.
   */
  onSubmit: (passphrase: string) => void;
  onCancel: () => void;
};

/** Takes a new backup passphrase, typed twice, or the one of a backup. */
export const PassphraseModal = ({ visible, ...form }: Props) => (
  <KeySheet visible={visible} height={form.mode === 'set' ? 600 : 480} onClose={form.onCancel}>
    <PassphraseForm {...form} />
  </KeySheet>
);

/** There only while the sheet is up, so that nothing typed outlives it. */
function PassphraseForm({ mode, note, isRetry = false, onSubmit, onCancel }: Omit<Props, 'visible'>) {
  const { colors } = useTheme();
  const [passphrase, setPassphrase] = useState('');
  const [confirmation, setConfirmation] = useState('');
  const [error, setError] = useState('');

  const submit = () => {
    // The shared check only decides yes or no here; && swaps its text for this form's wording. A
    // passphrase that is long enough leaves the empty string.
    const problem = passphraseError(passphrase) && 'Passphrase must be at least 8 characters long';
    // Compared in 'set' mode only. In 'enter' mode the confirmation stays empty, so without this
    // condition no passphrase of valid length would get through.
    const mismatch = mode === 'set' && confirmation !== passphrase && 'Passphrases do not match';
    // The length complaint wins over the mismatch, and the final '' turns `false` into the empty
    // string that clears the error.
    setError(problem || mismatch || '');
    if (!problem && !mismatch) onSubmit(passphrase);
  };

  const placeholder = 'Enter passphrase';
  // Shared by both modes, so Cancel does the same in each, and the same as closing the sheet.
  const leave = { wayBack: 'Cancel', onLeave: onCancel };
  if (mode === 'set')
    return (
      <NewPassphrase
        {...leave}
        description="All backups are encrypted for security. Create a passphrase to protect your data. You'll need this passphrase to restore on any device."
        warning="Store this securely - it cannot be recovered if lost."
        error={error}
        placeholder={placeholder}
        passphrase={passphrase}
        confirmation={confirmation}
        onPassphrase={setPassphrase}
        onConfirmation={setConfirmation}
        action="Save"
        onSubmit={submit}
      />
    );
  return (
    <>
      <KeySheetHead
        icon={SHIELD}
        badge={colors.primary_blue}
        title="Enter Passphrase"
        description="Enter your passphrase to decrypt and restore your backup."
      />
      {note && isRetry && <KeySheetWarning isError>{note}</KeySheetWarning>}
      {note && !isRetry && (
        <QueltResponsiveText Subhead color={colors.text_secondary} style={CENTRED}>
          {note}
        </QueltResponsiveText>
      )}
      <PassphraseField
        isFirst
        label="Passphrase"
        placeholder={placeholder}
        value={passphrase}
        onChangeText={setPassphrase}
        editable
        isWrong={isRetry || error !== ''}
        onSubmitEditing={submit}
      />
      <KeySheetError>{error}</KeySheetError>
      <KeySheetButtons {...leave} action="Submit" onSubmit={submit} />
    </>
  );
}
