/*
 * Both questions hand `start` to their second button, so nothing begins until that is pressed;
 * Cancel has no handler and just leaves things as they are.
 */
import { alerts } from '@/platform/system/alerts';

export const askToExport = (start: () => void) =>
  alerts.show(
    'Export Backup',
    'This will create a backup of your chat data. Continue?\n\nThe file is not encrypted: whoever has it can read your messages.',
    [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Export', onPress: start },
    ],
  );

export const askToImport = (start: () => void) =>
  alerts.show('Import Backup', 'This will restore your chat data from a backup file. This action cannot be undone. Continue?', [
    { text: 'Cancel', style: 'cancel' },
    { text: 'Import', onPress: start },
  ]);
