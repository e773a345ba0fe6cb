import { exportBackup, importBackup } from '@/backup/local-backup';
import { alerts } from '@/platform/alerts';
import { log } from '@/platform/log';

export const exportAfterAsking = () =>
  alerts.show(
    'Export Backup',
    'This will create a backup of your chat data. Continue?\n\nThe file is not encrypted: whoever has it can read your messages.',
    [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Export', onPress: () => void exportBackup() },
    ],
  );

export const importAfterAsking = () =>
  alerts.show('Import Backup', 'This will restore your chat data from a backup file. This action cannot be undone. Continue?', [
    { text: 'Cancel', style: 'cancel' },
    {
      text: 'Import',
      onPress: () =>
        importBackup().catch((failure) => {
          log.error('Import failed:', failure);
          alerts.show('Import Failed', 'There was an error restoring the backup.');
        }),
    },
  ]);
