import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useScreenSize } from '@/platform/screen/screen-size';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { SPACING_8, SPACING_12, SPACING_24, useTheme } from '@/ui/design';
import { KeySheetError, KeySheetWarning, NewPassphrase, PassphraseField, passphraseError } from './KeySheet';

export type PassphraseMode = 'set' | 'enter';
type Props = {
  visible: boolean;
  mode: PassphraseMode;
  /** says which passphrase is wanted */
  note?: string;
  /** the last passphrase was wrong; the note says so */
  isRetry?: boolean;
  onSubmit: (passphrase: string) => void;
  onCancel: () => void;
};

/** Takes a new backup passphrase, typed twice, or the one of a backup. */
export function PassphraseModal({ visible, mode, ...form }: Props) {
  const { scaled } = useScreenSize();
  return (
    <BottomSheetModal
      visible={visible}
      onClose={form.onCancel}
      headerTitle={mode === 'set' ? 'Create Backup Passphrase' : 'Enter Passphrase'}
      initialHeight={scaled(mode === 'set' || form.isRetry ? 450 : 400)}
      enableDynamicSizing={false}
      enableContentPanningGesture={false}
      isRenderBackdrop
    >
      <PassphraseForm mode={mode} {...form} />
    </BottomSheetModal>
  );
}

/** There only while the sheet is up, so that nothing typed outlives it. */
function PassphraseForm({ mode, note, isRetry = false, onSubmit, onCancel }: Omit<Props, 'visible'>) {
  const { colors } = useTheme();
  const [passphrase, setPassphrase] = useState('');
  const [confirmation, setConfirmation] = useState('');
  const [error, setError] = useState('');

  const submit = () => {
    const problem = passphraseError(passphrase) && 'Passphrase must be at least 8 characters long';
    const mismatch = mode === 'set' && confirmation !== passphrase && 'Passphrases do not match';
    setError(problem || mismatch || '');
    if (!problem && !mismatch) onSubmit(passphrase);
  };

  const field = { placeholder: 'Enter passphrase', editable: true, isWrong: isRetry || error !== '', onSubmitEditing: submit };
  return (
    <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.content}>
      <QueltResponsiveText Subhead color={colors.text_secondary} style={styles.centred}>
        {mode === 'set'
          ? "All backups are encrypted for security. Create a passphrase to protect your data. You'll need this passphrase to restore on any device.\n\n⚠️ Store this securely - it cannot be recovered if lost."
          : 'Enter your passphrase to decrypt and restore your backup.'}
      </QueltResponsiveText>
      {note && isRetry && <KeySheetWarning isError>{note}</KeySheetWarning>}
      {note && !isRetry && (
        <QueltResponsiveText Subhead color={colors.text_secondary} style={styles.centred}>
          {note}
        </QueltResponsiveText>
      )}
      {mode === 'set' ? (
        <NewPassphrase
          {...field}
          passphrase={passphrase}
          confirmation={confirmation}
          onPassphrase={setPassphrase}
          onConfirmation={setConfirmation}
        />
      ) : (
        <PassphraseField {...field} isFirst label="Passphrase" value={passphrase} onChangeText={setPassphrase} />
      )}
      <KeySheetError>{error}</KeySheetError>
      <View style={styles.buttons}>
        <View style={styles.half}>
          <ActionButton title="Cancel" look="second" onPress={onCancel} />
        </View>
        <View style={styles.half}>
          <ActionButton title={mode === 'set' ? 'Save' : 'Submit'} onPress={submit} />
        </View>
      </View>
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  content: { padding: SPACING_24, paddingTop: SPACING_8, gap: SPACING_12 },
  centred: { textAlign: 'center' },
  buttons: { flexDirection: 'row', gap: SPACING_12 },
  half: { flex: 1 },
});
