import { useRef, useState } from 'react';
import { BackupError } from '@/backup/backup-error';
import type { BackupProgress } from '@/backup/history/backup-progress';
import { loadBackupService } from '@/backup/history/load-backup-service';
import { useUser } from '@/chat/store/chat-store';
import { log } from '@/platform/basics/log';

/** Brings the newest backup to a new device, with the passphrase that has just opened the keys, or the one that it has of its own. */
export function useHistoryReturn() {
  const userId = useUser()?.id;
  const [progress, setProgress] = useState<BackupProgress>();
  const [sheet, setSheet] = useState<'progress' | 'passphrase'>();
  const [wanted, setWanted] = useState({ path: '', note: '', isRetry: false });
  const running = useRef<AbortController>(undefined);

  const close = (closed: typeof sheet) => setSheet((shown) => (shown === closed ? undefined : shown));

  const restore = async (passphrase: string, chosen?: string) => {
    if (!userId) return;
    const run = new AbortController();
    running.current = run;
    const { signal } = run;
    let path = chosen;
    let failed: BackupProgress | undefined;
    const onProgress = (report: BackupProgress) => {
      if (report.status === 'failed') failed = report;
      else setProgress(report);
    };
    try {
      const backupService = await loadBackupService();
      path ??= (await backupService.listBackups())[0]?.path;
      if (!path || signal.aborted) return;
      setSheet('progress');
      await backupService.restore(path, userId, { passphrase, signal, onProgress });
    } catch (failure) {
      log.error('[E2E] The message history did not come back:', failure);
      if (!path || !(failure instanceof BackupError) || failure.code !== 'WRONG_PASSPHRASE') return setProgress(failed);
      // The first one was the keys' own, which the backup may not have.
      setWanted({ path, note: failure.message, isRetry: chosen !== undefined });
      setSheet('passphrase');
    }
  };

  return {
    bringBack: (passphrase: string) => restore(passphrase),
    progressSheet: {
      visible: sheet === 'progress',
      progress,
      mode: 'restore' as const,
      onCancel: () => {
        if (sheet === 'progress') running.current?.abort();
        close('progress');
      },
    },
    passphraseSheet: {
      visible: sheet === 'passphrase',
      mode: 'enter' as const,
      note: wanted.note,
      isRetry: wanted.isRetry,
      onSubmit: (passphrase: string) => void restore(passphrase, wanted.path),
      onCancel: () => close('passphrase'),
    },
  };
}
