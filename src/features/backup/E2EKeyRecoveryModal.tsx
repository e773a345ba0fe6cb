import { useEffect, useRef, useState } from 'react';
import { getCloudProviderName } from '@/backup/cloud-storage';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { network } from '@/platform/network/network';
import { alerts } from '@/platform/system/alerts';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { useTheme } from '@/ui/design';
import { KeySheet, KeySheetError, KeySheetHead, KeySheetWarning, PassphraseField, passphraseError, WARNING_SIGN } from './KeySheet';

type Props = {
  visible: boolean;
  /** The keys can come back from the cloud; without a copy there only new ones help. */
  hasCloudBackup: boolean;
  /** Whether there is a copy isn't known: the drive doesn't answer. */
  isCloudSilent?: boolean;
  onLookAgain: () => void;
  /** Answers whether the keys are back. Whoever owns the sheet then hides it. */
  onRecoverWithPassphrase: (passphrase: string) => Promise<boolean>;
  /** With new keys in place the owner hides the sheet; while it stays, making them has failed. */
  onSkipAndRegenerate: () => Promise<void>;
  isLoading?: boolean;
};

/** Comes up when this device's encryption keys are missing or don't fit, and lets the person say where they are to come from. */
export function E2EKeyRecoveryModal({ visible, ...form }: Props) {
  const now = useRef({ visible, ...form });
  useEffect(() => {
    now.current = { visible, ...form };
  });
  // Whoever has closed it learns here why nothing leaves.
  const sheet = useRef<{ present(): void; dismiss(): void }>(null);
  useEffect(() => (visible ? events.on('messageFailed', () => sheet.current?.present()) : undefined), [visible]);
  // Somebody may have closed it before it was known that the keys are there.
  useEffect(() => {
    if (visible && form.hasCloudBackup) sheet.current?.present();
  }, [visible, form.hasCloudBackup]);
  return (
    <KeySheet ref={sheet} visible={visible} height={form.hasCloudBackup ? 480 : 420}>
      <RecoveryForm {...form} now={() => now.current} />
    </KeySheet>
  );
}

const NO_LINE = 'There is no connection just now, so your keys can’t be fetched. Try again when there is one.';

type FormProps = Omit<Props, 'visible'> & { /** what holds once an attempt has ended */ now: () => Props };

function RecoveryForm({ hasCloudBackup, isCloudSilent, onLookAgain, isLoading = false, now, ...choice }: FormProps) {
  const { colors } = useTheme();
  const [passphrase, setPassphrase] = useState('');
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  const disabled = isLoading || isBusy;

  const attempt = async (run: () => Promise<string | undefined>, complaint: string) => {
    setError('');
    setBusy(true);
    const problem = await run().catch((failure) => {
      log.error('[E2E] Key recovery failed:', failure);
      return complaint;
    });
    // On success the buttons stay disabled until the owner hides the sheet.
    if (problem === undefined) return;
    setError(problem);
    setBusy(false);
  };

  const recover = () => {
    const tooShort = passphraseError(passphrase);
    if (tooShort) return setError(tooShort);
    void attempt(async () => {
      if (await choice.onRecoverWithPassphrase(passphrase)) return undefined;
      // The sheet says so itself; the passphrase may be right.
      if (now().isCloudSilent) return '';
      // Whoever starts afresh for want of a line would lose the keys for good.
      return network.isReachable() ? 'Failed to restore keys. Check your passphrase and try again.' : NO_LINE;
    }, 'Recovery failed. Please try again.');
  };

  const regenerate = () => {
    const failed = 'Failed to regenerate keys. Please try again.';
    void attempt(async () => {
      await choice.onSkipAndRegenerate();
      return now().visible ? failed : undefined;
    }, failed);
  };

  const startFresh = () =>
    alerts.show(
      'Start with new keys?',
      'What others have written for your old keys, and you haven’t read on this device yet, can’t be read here any more. Your contacts may need to verify your new identity.',
      [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Start Fresh', style: 'destructive', onPress: regenerate },
      ],
    );

  if (isCloudSilent)
    return (
      <>
        <KeySheetHead
          icon={WARNING_SIGN}
          badge={colors.primary_yellow}
          title="Looking for Your Keys"
          description={`${getCloudProviderName()} doesn’t answer just now. If you have backed up your encryption keys, they are there.`}
        />
        <KeySheetError>{error}</KeySheetError>
        <ActionButton title={disabled ? 'Looking...' : 'Try Again'} onPress={onLookAgain} disabled={disabled} />
        <ActionButton title="Start Fresh Instead" onPress={startFresh} disabled={disabled} look="plain" />
      </>
    );

  if (!hasCloudBackup)
    return (
      <>
        <KeySheetHead
          icon={WARNING_SIGN}
          badge={colors.soft_red}
          title="Encryption Keys Missing"
          description="Your encryption keys could not be found and no cloud backup is available. You will need to generate new keys."
        />
        <KeySheetWarning>
          Previous message history encrypted with old keys cannot be recovered. Your contacts may need to verify your new identity.
        </KeySheetWarning>
        <KeySheetError>{error}</KeySheetError>
        <ActionButton title={disabled ? 'Generating...' : 'Generate New Keys'} onPress={regenerate} disabled={disabled} />
      </>
    );

  return (
    <>
      <KeySheetHead
        icon={WARNING_SIGN}
        badge={colors.primary_yellow}
        title="Encryption Keys Out of Sync"
        description="Your encryption keys need to be restored. Enter your backup passphrase to recover your keys and message history."
      />
      <PassphraseField
        isFirst
        label="Backup Passphrase"
        placeholder="Enter your backup passphrase"
        value={passphrase}
        onChangeText={setPassphrase}
        editable={!disabled}
        isWrong={error !== ''}
        onSubmitEditing={recover}
      />
      <KeySheetError>{error}</KeySheetError>
      <ActionButton title={disabled ? 'Recovering...' : 'Restore Keys'} onPress={recover} disabled={disabled} />
      <ActionButton title="Start Fresh Instead" onPress={startFresh} disabled={disabled} look="plain" />
    </>
  );
}
