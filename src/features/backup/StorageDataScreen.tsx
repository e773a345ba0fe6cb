/*
 * Draws the settings for backups and connects them with the code that carries them out. What is
 * shown comes from the backup settings store, while the actions and the props of the three sheets
 * come from useStorageData. The cloud card appears only when the feature is on and the user isn't
 * a guest; the card for local files is there regardless. Choices with consequences go through an
 * alert first, and the action runs from the button pressed there.
 */
import { StyleSheet, View } from 'react-native';
import { useGlobalState } from '@/api/session/global-state';
import { BACKUP_PERIOD_MS, type BackupFrequency } from '@/backup/backup-constants';
import { useBackupSettingsStore } from '@/backup/backup-settings';
import { momentText, sizeText } from '@/backup/backup-texts';
import { getCloudProviderName } from '@/backup/cloud-storage';
import { isGuest } from '@/chat/user-data';
import { features } from '@/platform/basics/features';
import { alerts } from '@/platform/system/alerts';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { ButtonPair, long } from '@/ui/components/buttons/ButtonPair';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { ProfileCard } from '@/ui/components/rows/ProfileCard';
import { RowSwitch } from '@/ui/components/rows/RowSwitch';
import { RowEnd } from '@/ui/components/rows/SettingsCard';
import { QueltText, useTheme } from '@/ui/design';
import { BackupProgressModal } from './BackupProgressModal';
import { BackupSelectionModal } from './BackupSelectionModal';
import { askToExport, askToImport } from './local-backup-questions';
import { PassphraseModal } from './PassphraseModal';
import { useStorageData } from './use-storage-data';

/**
 * Changes the first character only; an empty text stays empty.
 */
const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/**
 * Builds the choices from the keys of BACKUP_PERIOD_MS, so a period added there turns up here too.
 * Each key is both the value that is stored and, with a capital, the label. Object.keys is typed
 * as plain strings, hence the cast.
 */
function chooseFrequency() {
  // Read with getState and not through the hook, since this runs on a press, outside any
  // rendering. It gets the value of that moment, which decides the option marked as chosen.
  const { frequency: chosen, setFrequency } = useBackupSettingsStore.getState();
  alerts.show('Backup Frequency', 'Select how often you want to automatically back up your data to the cloud.', [
    ...(Object.keys(BACKUP_PERIOD_MS) as BackupFrequency[]).map((frequency) => ({
      text: capitalised(frequency),
      isChosen: frequency === chosen,
      onPress: () => setFrequency(frequency),
    })),
    { text: 'Cancel', style: 'cancel' as const },
  ]);
}

/**
 * `change` runs only from the second button; Cancel carries no handler, so nothing happens to the
 * passphrase.
 */
const askToChange = (change: () => void) =>
  alerts.show(
    'Change Passphrase',
    'Changing your passphrase will require the new passphrase to restore future backups. Existing backups will still need the old passphrase.\n\nContinue?',
    [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Change', onPress: change },
    ],
  );

/** Everything about copies of the message history: in the cloud, and as a file. */
export function StorageDataScreen() {
  const { colors } = useTheme();
  // The switch depends on two of these. When on, it turns off without asking for anything. When
  // off with a passphrase configured, it turns on. When off without one, it calls askForPassphrase
  // and leaves `enabled` alone. A `lastBackupAt` of null hides the lines about the last backup,
  // while a missing or zero size shows a dash.
  const { enabled, frequency, lastBackupAt, lastBackupSize, passphraseConfigured, setEnabled } = useBackupSettingsStore();
  const { userData } = useGlobalState();
  // Setting the first passphrase and changing it later use the same askForPassphrase; only the
  // change is preceded by a question. The sheets are placed beside the ScreenFrame, not in its
  // scrolling content, and take their props from here unchanged.
  const data = useStorageData();
  const provider = getCloudProviderName();

  return (
    <>
      <ScreenFrame title="Storage and Data" scrolls>
        {features.cloudBackup && !isGuest(userData) && (
          <ProfileCard heading={`Cloud Backup (${provider})`}>
            <ConversationBaseButton
              role="switch"
              aria-label="Auto Backup"
              aria-checked={enabled}
              onPress={() => (enabled || passphraseConfigured ? setEnabled(!enabled) : data.askForPassphrase())}
              rightContent={<RowSwitch isOn={enabled} />}
            >
              <Named
                name="Auto Backup"
                note={passphraseConfigured ? `Encrypted backups to ${provider}` : 'Set up passphrase to enable encrypted backups'}
              />
            </ConversationBaseButton>
            {enabled && (
              <ConversationBaseButton role="button" onPress={chooseFrequency} rightContent={<RowEnd />}>
                <Named name="Frequency" note={`Currently: ${capitalised(frequency)}`} />
              </ConversationBaseButton>
            )}
            {passphraseConfigured && (
              <QueltText FootnoteRegular color={colors.figure_secondary} style={styles.line}>
                🔒 All backups are encrypted and can be restored on any device
              </QueltText>
            )}
            {lastBackupAt !== null && (
              <View style={styles.line}>
                <Pair name="Last Backup" value={momentText(new Date(lastBackupAt))} />
                <Pair name="Size" value={lastBackupSize ? sizeText(lastBackupSize) : '—'} />
              </View>
            )}
            <View style={styles.buttons}>
              <ButtonPair>
                <ActionButton title="Back Up Now" onPress={data.backUpNow} style={long} />
                <ActionButton title="Restore from Cloud" look="outlined" onPress={data.restoreFromCloud} style={long} />
              </ButtonPair>
              {passphraseConfigured && (
                <ActionButton title="Change Passphrase" look="outlined" onPress={() => askToChange(data.askForPassphrase)} />
              )}
            </View>
          </ProfileCard>
        )}
        <ProfileCard heading="Local Backup">
          <FileRow name="Export backup" onPress={() => askToExport(data.exportFile)} />
          <FileRow name="Import backup" onPress={() => askToImport(data.importFile)} />
        </ProfileCard>
      </ScreenFrame>
      <BackupProgressModal {...data.progressSheet} />
      <PassphraseModal {...data.passphraseSheet} />
      <BackupSelectionModal {...data.selectionSheet} />
    </>
  );
}

/**
 * Two lines for the inside of a row. It returns a fragment, so the row that holds it decides how
 * they are laid out.
 */
function Named({ name, note }: { name: string; note: string }) {
  const { colors } = useTheme();
  return (
    <>
      <QueltText BodyRegular>{name}</QueltText>
      <QueltText FootnoteRegular color={colors.figure_secondary}>
        {note}
      </QueltText>
    </>
  );
}

/**
 * Name at the left edge, value at the right; the gap keeps them apart when both are long.
 */
function Pair({ name, value }: { name: string; value: string }) {
  const { colors } = useTheme();
  return (
    <View style={styles.pair}>
      <QueltText SubheadRegular color={colors.figure_secondary}>
        {name}
      </QueltText>
      <QueltText SubheadRegular>{value}</QueltText>
    </View>
  );
}

/**
 * Opens a question and starts no file work itself: both uses pass a handler that goes through
 * askToExport or askToImport.
 */
function FileRow({ name, onPress }: { name: string; onPress: () => void }) {
  return (
    <ConversationBaseButton
      role="button"
      onPress={onPress}
      leftContent={<AppIconComponent name="storage" size={24} />}
      rightContent={<RowEnd />}
    >
      <QueltText BodyRegular>{name}</QueltText>
    </ConversationBaseButton>
  );
}

/**
 * `line` and `buttons` share the same vertical padding, so the blocks of the cloud card keep an
 * even distance whichever of them are shown.
 */
const styles = StyleSheet.create({
  line: { paddingVertical: 12, gap: 4 },
  pair: { flexDirection: 'row', justifyContent: 'space-between', gap: 16 },
  buttons: { paddingVertical: 12, gap: 12 },
});
