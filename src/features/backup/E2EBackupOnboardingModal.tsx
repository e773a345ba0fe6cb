import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { SPACING_8, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import {
  KeySheet,
  KeySheetButton,
  KeySheetError,
  KeySheetHead,
  KeySheetWarning,
  PassphraseField,
  passphraseError,
  SHIELD,
} from './KeySheet';

type Props = { visible: boolean; onComplete: (passphrase: string) => void; onSkip: () => void; isLoading?: boolean };

const CHECK =
  'M128,24A104,104,0,1,0,232,128,104.11,104.11,0,0,0,128,24Zm45.66,85.66-56,56a8,8,0,0,1-11.32,0l-24-24a8,8,0,0,1,11.32-11.32L112,148.69l50.34-50.35a8,8,0,0,1,11.32,11.32Z';
const PROMISES = ['Encrypted with your passphrase', 'Stored securely in cloud', 'Only you can decrypt'];

/** Offers to keep an encrypted copy in the cloud. Whoever puts it off finds it later as they left it. */
export function E2EBackupOnboardingModal({ visible, onComplete, onSkip, isLoading = false }: Props) {
  const { colors } = useTheme();
  const [step, setStep] = useState<'info' | 'passphrase'>('info');
  const [passphrase, setPassphrase] = useState('');
  const [confirmation, setConfirmation] = useState('');
  const [error, setError] = useState('');

  const submit = () => {
    const problem = passphraseError(passphrase) || (confirmation === passphrase ? '' : 'Passphrases do not match');
    setError(problem);
    if (!problem) onComplete(passphrase);
  };

  const info = (
    <>
      <KeySheetHead
        icon={SHIELD}
        badge={colors.primary_blue}
        title="Protect Your Messages"
        description="Your messages are end-to-end encrypted. To restore them on a new device or after reinstalling, you need to back up your encryption keys."
      />
      <KeySheetWarning>Without backup, message history cannot be recovered if you switch devices or reinstall the app.</KeySheetWarning>
      {PROMISES.map((promise) => (
        <View key={promise} style={styles.promise}>
          <Drawing path={CHECK} width={20} height={20} color={colors.colors_green} />
          <QueltResponsiveText Body color={colors.labels_primary}>
            {promise}
          </QueltResponsiveText>
        </View>
      ))}
      <KeySheetButton title="Set Up Backup" onPress={() => setStep('passphrase')} />
      <KeySheetButton title="Skip for now" onPress={onSkip} secondary />
    </>
  );

  const field = { editable: !isLoading, isWrong: error !== '', onSubmitEditing: submit };
  const form = (
    <>
      <KeySheetHead
        icon={SHIELD}
        badge={colors.primary_blue}
        title="Create Backup Passphrase"
        description="This passphrase encrypts your backup. You will need it to restore your messages on a new device."
      />
      <KeySheetWarning>Store this passphrase securely. It cannot be recovered if lost.</KeySheetWarning>
      <PassphraseField
        {...field}
        label="Passphrase"
        placeholder="Enter passphrase (min 8 characters)"
        value={passphrase}
        onChangeText={setPassphrase}
      />
      <PassphraseField
        {...field}
        label="Confirm Passphrase"
        placeholder="Re-enter passphrase"
        value={confirmation}
        onChangeText={setConfirmation}
      />
      <KeySheetError>{error}</KeySheetError>
      <KeySheetButton title={isLoading ? 'Setting Up...' : 'Enable Backup'} onPress={submit} disabled={isLoading} />
      <KeySheetButton title="Back" onPress={() => setStep('info')} disabled={isLoading} secondary />
    </>
  );

  return (
    <KeySheet visible={visible} height={step === 'info' ? 580 : 600} onClose={onSkip}>
      {step === 'info' ? info : form}
    </KeySheet>
  );
}

const styles = StyleSheet.create({ promise: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8 } });
