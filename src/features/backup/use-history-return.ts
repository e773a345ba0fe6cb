import { useEffect, useRef, useState } from 'react';
import { useBackupSettingsStore } from '@/backup/backup-settings';
import { momentText } from '@/backup/backup-texts';
import { ensureCloudAuth } from '@/backup/cloud-storage';
import type { BackupProgress } from '@/backup/history/backup-progress';
import { isHistoryOwed, noteHistory, settleHistory } from '@/backup/history/owed-history';
import { WholeHistory } from '@/backup/history/whole-history';
import { KeyRecoveryService } from '@/backup/keys/key-recovery-service';
import { goOnWith } from '@/backup/keys/passphrase-setup';
import { useUser } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { appState } from '@/platform/app/app-state';
import { features } from '@/platform/basics/features';
import { log, reasonOf } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { claim } from '@/platform/tabs/claim';

/** how long one tab may take to bring the history back before another tries */
const LONGEST_MS = 6 * 3_600_000;

/**
 * Brings the newest backup of every device to one that has none of the person's messages, with the passphrase that has just opened the keys, or
 * the one that it has of its own. What was interrupted goes on at the next start.
 */
export function useHistoryReturn() {
  const userId = useUser()?.id;
  const { db } = useDatabase();
  const [progress, setProgress] = useState<BackupProgress>();
  const [sheet, setSheet] = useState<'progress' | 'passphrase'>();
  const [wanted, setWanted] = useState({ note: '', isRetry: false });
  const running = useRef<AbortController>(undefined);
  const known = useRef('');
  const history = useRef<WholeHistory>(undefined);
  const giveBack = useRef<() => void>(undefined);
  /** The drive has yet to say whether it holds anything. */
  const isUnanswered = useRef(false);
  const stop = () => {
    running.current?.abort();
    giveBack.current?.();
  };
  useEffect(() => stop, []);
  const [isOver, setOver] = useState(false);
  const end = () => setOver(true);

  const close = (closed: typeof sheet) => setSheet((shown) => (shown === closed ? undefined : shown));

  /** Once the keys are there. */
  const begin = async () => {
    isUnanswered.current = false;
    if (!features.cloudBackup || !userId || giveBack.current) return;
    if (!(await isHistoryOwed(userId))) return end();
    const free = await claim('history return', LONGEST_MS);
    if (!free) return;
    giveBack.current = free;
    try {
      // Whoever has declined to open their drive isn't asked at every start.
      await ensureCloudAuth({ isQuiet: true });
      history.current = new WholeHistory(userId);
      const newest = await history.current.newest();
      if (!newest) return await settleHistory(userId).then(end);
      await noteHistory(userId, 'found');
      setOver(false);
      if (known.current) return await restore(known.current, false);
      setWanted({ note: `It holds your messages up to ${momentText(newest.createdAt)}.`, isRetry: false });
      setSheet('passphrase');
    } catch (failure) {
      log.warn('[E2E] Whether there is a backup of the messages is asked again when the person comes back to the app:', failure);
      free();
      giveBack.current = undefined;
      isUnanswered.current = true;
      end();
    }
  };

  useEffect(() => appState.onChange((app) => void (app === 'active' && isUnanswered.current && begin())), [userId]);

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

  const restore = async (passphrase: string, isTyped: boolean) => {
    const run = new AbortController();
    running.current = run;
    setSheet('progress');
    history.current?.addPassphrase(passphrase);
    const returning = history.current?.bringBack({ signal: run.signal, onProgress: setProgress });
    const result = await returning?.catch((failure) => {
      log.error('[E2E] The message history did not come back:', failure);
      return { outcome: 'failed' as const, report: { status: 'failed' as const, progress: 0, currentStep: '', error: reasonOf(failure) } };
    });
    if (result?.outcome === 'failed') setProgress(result.report);
    if (result?.outcome === 'locked') {
      // The first try took the passphrase of the keys; the backup may have another one.
      setWanted({ note: result.note, isRetry: isTyped });
      setSheet('passphrase');
    }
    if (result?.outcome !== 'settled') return;
    if (result.isEmpty) {
      close('progress');
      return end();
    }
    if (useBackupSettingsStore.getState().passphraseConfigured) return;
    await goOnWith(new KeyRecoveryService(db), passphrase).catch((failure) => log.warn('[E2E] The passphrase could not be kept:', failure));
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
      onSubmit: (passphrase: string) => void restore(passphrase, true),
      onCancel: () => {
        if (sheet !== 'passphrase') return;
        void leave();
        close('passphrase');
      },
    },
  };
}
