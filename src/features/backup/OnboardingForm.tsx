/*
 * Leads through setting up a backup in two steps: an explanation that can be skipped, then a new
 * passphrase typed twice. Both steps live in one draft, which is held in state for drawing and
 * written at the same time to the `kept` object of the caller. Mounted again with the same object,
 * the form therefore goes on where it was. Only a passphrase that passes both checks reaches
 * onComplete.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { SPACING_8, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { KeySheetHead, KeySheetWarning, NewPassphrase, passphraseError, SHIELD } from './KeySheet';

const CHECK =
  'M128,24A104,104,0,1,0,232,128,104.11,104.11,0,0,0,128,24Zm45.66,85.66-56,56a8,8,0,0,1-11.32,0l-24-24a8,8,0,0,1,11.32-11.32L112,148.69l50.34-50.35a8,8,0,0,1,11.32,11.32Z';
const PROMISES = ['Encrypted with your passphrase', 'Stored securely in cloud', 'Only you can decrypt'];

/**
 * The error belongs to the draft too, so it comes back with the text it is about.
 */
export type Draft = { step: 'info' | 'passphrase'; passphrase: string; confirmation: string; error: string };
export type OnboardingProps = { onComplete: (passphrase: string) => void; onSkip: () => void; isLoading?: boolean };

/** Holds what is typed itself: what comes into a sheet from outside comes later, and quick letters would be lost. */
export function OnboardingForm({ kept, onComplete, onSkip, isLoading = false }: OnboardingProps & { kept: { current: Draft } }) {
  const { colors } = useTheme();
  // `kept.current` is read as the starting value only. A later write to it from outside doesn't
  // show until the form is mounted again.
  const [{ step, passphrase, confirmation, error }, setDraft] = useState(kept.current);
  // Merges into `kept.current` and not into the values of this render, so two changes before the
  // next render both survive: a passphrase followed by a confirmation leaves both in the draft.
  const change = (part: Partial<Draft>) => {
    kept.current = { ...kept.current, ...part };
    setDraft(kept.current);
  };

  const submit = () => {
    // Length comes first, so a short passphrase that also differs from its confirmation is
    // reported as short. With 'abcdefgh' and 'abcdefgx' the length passes and the mismatch is
    // reported.
    const problem = passphraseError(passphrase) || (confirmation === passphrase ? '' : 'Passphrases do not match');
    // Also runs when there is no problem, which clears the complaint of an earlier try.
    change({ error: problem });
    if (!problem) onComplete(passphrase);
  };

  // Going back changes `step` alone; what was typed is still there on the return to the second
  // step.
  if (step === 'info')
    return (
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
        <ActionButton title="Set Up Backup" onPress={() => change({ step: 'passphrase' })} style={styles.begin} />
        <ActionButton title="Skip for now" onPress={onSkip} look="plain" />
      </>
    );

  return (
    <NewPassphrase
      description="This passphrase encrypts your backup. You will need it to restore your messages on a new device."
      warning="Store this passphrase securely. It cannot be recovered if lost."
      error={error}
      placeholder="Enter passphrase (min 8 characters)"
      passphrase={passphrase}
      confirmation={confirmation}
      onPassphrase={(text) => change({ passphrase: text })}
      onConfirmation={(text) => change({ confirmation: text })}
      action={isLoading ? 'Setting Up...' : 'Enable Backup'}
      onSubmit={submit}
      wayBack="Back"
      onLeave={() => change({ step: 'info' })}
      isBusy={isLoading}
    />
  );
}

const styles = StyleSheet.create({
  promise: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8 },
  begin: { marginTop: SPACING_8 },
});
