import { useEffect, useRef, useState } from 'react';
import { BackupError } from '@/backup/backup-error';
import { useBackupSettingsStore } from '@/backup/backup-settings';
import { momentText } from '@/backup/backup-texts';
import { ensureCloudAuth } from '@/backup/cloud-storage';
import type { BackupProgress } from '@/backup/history/backup-progress';
import { loadBackupService } from '@/backup/history/load-backup-service';
import { isHistoryOwed, noteHistory, settleHistory } from '@/backup/history/owed-history';
import { startBackups } from '@/backup/keys/passphrase-setup';
import { useUser } from '@/chat/store/chat-store';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { claim } from '@/platform/tabs/claim';

/** how long one tab may take to bring the history back before another tries */
const LONGEST_MS = 6 * 3_600_000;

/**
 * Brings the newest backup to a device that has none of the person's messages, with the passphrase that has just opened the keys, or the
 * one that it has of its own. What was interrupted goes on at the next start.
 */
export function useHistoryReturn() {
  const userId = useUser()?.id;
  const [progress, setProgress] = useState<BackupProgress>();
  const [sheet, setSheet] = useState<'progress' | 'passphrase'>();
  const [wanted, setWanted] = useState({ path: '', note: '', isRetry: false });
  const running = useRef<AbortController>(undefined);
  const known = useRef('');
  const giveBack = useRef<() => void>(undefined);
  useEffect(() => () => giveBack.current?.(), []);
  const [isOver, setOver] = useState(false);
  const end = () => setOver(true);

  const close = (closed: typeof sheet) => setSheet((shown) => (shown === closed ? undefined : shown));

  /** Once the keys are there. */
  const begin = async () => {
    if (!features.cloudBackup || !userId || giveBack.current) return;
    if (!(await isHistoryOwed(userId))) return end();
    giveBack.current = await claim('history return', LONGEST_MS);
    if (!giveBack.current) return;
    if (known.current) return restore(known.current);
    try {
      // Whoever has declined to open their drive isn't asked at every start.
      await ensureCloudAuth({ isQuiet: true });
      const [newest] = await (await loadBackupService()).listBackups();
      if (!newest) return await settleHistory(userId).then(end);
      await noteHistory(userId, 'found');
      setWanted({ path: newest.path, note: `It holds your messages up to ${momentText(newest.createdAt)}.`, isRetry: false });
      setSheet('passphrase');
    } catch (failure) {
      log.warn('[E2E] Whether there is a backup of the messages is asked again at the next start:', failure);
      end();
    }
  };

  /** A device without its messages makes no backups, lest they pass for the latest. The person may want it to. */
  const leave = async () => {
    if (!userId || !(await isHistoryOwed(userId))) return end();
    alerts.show(
      'Your messages are still in the backup',
      'Mivra offers them again at its next start. Until they are back, this device makes no backups by itself.',
      [
        { text: 'Go on without them', onPress: () => void noteHistory(userId, 'left').then(end) },
        { text: 'Later', style: 'cancel', onPress: end },
      ],
    );
  };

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
      if (!path) return await settleHistory(userId).then(end);
      await noteHistory(userId, 'found');
      if (signal.aborted) return;
      setSheet('progress');
      await backupService.restore(path, userId, { passphrase, signal, onProgress });
      if (useBackupSettingsStore.getState().passphraseConfigured) return;
      await startBackups(passphrase).catch((failure) => log.warn('[E2E] The passphrase could not be kept:', failure));
    } catch (failure) {
      log.error('[E2E] The message history did not come back:', failure);
      if (!path) return end();
      if (!(failure instanceof BackupError) || failure.code !== 'WRONG_PASSPHRASE') return setProgress(failed);
      // The first try took the passphrase of the keys; the backup may have another one.
      setWanted({ path, note: failure.message, isRetry: chosen !== undefined });
      setSheet('passphrase');
    }
  };

  return {
    begin,
    /** Nothing is offered any more. */
    isOver,
    /** Tries the history with the passphrase that opens the keys. */
    tryWith: (passphrase: string) => {
      known.current = passphrase;
    },
    progressSheet: {
      visible: sheet === 'progress',
      progress,
      mode: 'restore' as const,
      onCancel: () => {
        // A sheet reports late that it was hidden from here; by then it may be shown again.
        if (sheet !== 'progress') return;
        running.current?.abort();
        void leave();
        close('progress');
      },
    },
    passphraseSheet: {
      visible: sheet === 'passphrase',
      mode: 'enter' as const,
      note: wanted.note,
      isRetry: wanted.isRetry,
      onSubmit: (passphrase: string) => void restore(passphrase, wanted.path),
      onCancel: () => {
        if (sheet !== 'passphrase') return;
        void leave();
        close('passphrase');
      },
    },
  };
}
