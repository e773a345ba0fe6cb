import { useRef, useState } from 'react';
import type { BackupProgress } from '@/backup/backup-progress';
import { loadBackupService } from '@/backup/load-backup-service';
import { useUser } from '@/chat/chat-store';
import { log } from '@/platform/log';

/** Brings the newest backup to a new device, with the passphrase that has just opened the keys. */
export function useHistoryReturn() {
  const userId = useUser()?.id;
  const [progress, setProgress] = useState<BackupProgress>();
  const [visible, setVisible] = useState(false);
  const running = useRef<AbortController>(undefined);

  const bringBack = async (passphrase: string) => {
    if (!userId) return;
    const run = new AbortController();
    running.current = run;
    const { signal } = run;
    try {
      const backupService = await loadBackupService();
      const [newest] = await backupService.listBackups();
      if (!newest || signal.aborted) return;
      setVisible(true);
      await backupService.restore(newest.path, userId, { passphrase, signal, onProgress: setProgress });
    } catch (failure) {
      log.error('[E2E] The message history did not come back:', failure);
    }
  };

  const onCancel = () => {
    running.current?.abort();
    setVisible(false);
  };
  return { bringBack, sheet: { visible, progress, mode: 'restore' as const, onCancel } };
}
