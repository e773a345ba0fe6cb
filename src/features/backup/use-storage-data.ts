/*
 * Turns presses on the backup screen into backups, restores, deletions and file transfers, and
 * hands back the props of its sheets. A single `sheet` value decides which one is up, so opening
 * one replaces another. Work in the progress sheet starts with `begin`, which makes a fresh
 * `AbortController` the current run; late reports and failures are checked against that run or its
 * signal. A restore goes from the list through validation, perhaps the passphrase sheet, to
 * `startRestore`. `purpose` remembers meanwhile what the passphrase is for.
 */
import { useEffect, useRef, useState } from 'react';
import { BackupError } from '@/backup/backup-error';
import { updateLastBackupInfo, useBackupSettingsStore } from '@/backup/backup-settings';
import { momentText, sizeText } from '@/backup/backup-texts';
import type { BackupListEntry, BackupProgress } from '@/backup/history/backup-progress';
import { loadBackupService } from '@/backup/history/load-backup-service';
import { exportBackup, importBackup } from '@/backup/history/local-backup';
import { settleAfter } from '@/backup/history/whole-history';
import { KeyRecoveryService } from '@/backup/keys/key-recovery-service';
import { setUpPassphrase } from '@/backup/keys/passphrase-setup';
import { useUser } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { log, reasonOf } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import type { BackupMode } from './BackupProgressModal';
import type { PassphraseMode } from './PassphraseModal';

type Sheet = 'progress' | 'passphrase' | 'selection' | null;
/** what a passphrase is asked for */
type Purpose = { for: 'backup' | 'setup' } | { for: 'restore'; path: string; note?: string; isRetry?: boolean };

/**
 * Fills the sheet before the service has sent its first report; the status follows from the
 * direction, `preparing` for a backup and `downloading` for a restore.
 */
const starting = (mode: BackupMode, currentStep: string): BackupProgress => ({
  status: mode === 'backup' ? 'preparing' : 'downloading',
  progress: 0,
  currentStep,
});

/** What the screen of backups does, and which of its sheets is up. */
export function useStorageData() {
  const { db } = useDatabase();
  const userId = useUser()?.id;
  const [sheet, setSheet] = useState<Sheet>(null);
  const [mode, setMode] = useState<BackupMode>('backup');
  const [progress, setProgress] = useState<BackupProgress>();
  const [purpose, setPurpose] = useState<Purpose>({ for: 'backup' });
  const [backups, setBackups] = useState<BackupListEntry[]>([]);
  /** the same list, for callbacks that finish after a redraw */
  const listed = useRef(backups);
  const [isLoading, setLoading] = useState(false);
  /** what was started in the progress sheet and can be called off there */
  const running = useRef<AbortController>(undefined);

  useEffect(() => {
    if (userId) void useBackupSettingsStore.getState().initializeForUser(userId);
  }, [userId]);

  /** The newest comes first. */
  const show = (found: BackupListEntry[]) => {
    // The ref changes at once, the state with the next redraw; both have to be set together or
    // `remove` would filter an outdated list.
    listed.current = found;
    setBackups(found);
    return found;
  };

  // Closes a sheet only if it is still the one shown. When a listing fails after the person has
  // moved on to the progress sheet, `close('selection')` leaves that one up.
  const close = (closed: Sheet) => setSheet((shown) => (shown === closed ? null : shown));
  /** A sheet also reports late that it was hidden from here, when it may be shown again: that cancels nothing. */
  const leave = (left: Sheet) => () => {
    // `sheet` is the value of the redraw that made this handler. Once choosing a backup has put up
    // `progress`, the late report of the selection sheet finds another value and stops here.
    if (sheet !== left) return;
    if (left === 'progress') running.current?.abort();
    close(left);
  };

  // Makes a new run the current one without aborting the one before. Reports of the earlier run
  // are dropped from then on, because its controller is no longer the one in `running`.
  const begin = (next: BackupMode, step: string) => {
    const run = new AbortController();
    running.current = run;
    setMode(next);
    setProgress(starting(next, step));
    setSheet('progress');
    return { signal: run.signal, onProgress: (report: BackupProgress) => running.current === run && setProgress(report) };
  };

  const ask = (next: Purpose) => {
    setPurpose(next);
    setSheet('passphrase');
  };

  /** The service reports its own end; what fails before it runs has to be told here. */
  const tellFailure = (failure: unknown) =>
    setProgress((shown) => {
      // A failure or cancellation that the service has already reported stays, so its own wording
      // isn't replaced by that of the thrown error.
      if (shown?.status === 'failed' || shown?.status === 'cancelled') return shown;
      return { status: 'failed', progress: 0, currentStep: '', error: reasonOf(failure) };
    });

  const startBackup = async () => {
    if (!userId) return;
    const run = begin('backup', 'Initializing...');
    try {
      const { timestamp, size } = await (await loadBackupService()).backup(userId, run);
      updateLastBackupInfo(timestamp, size);
    } catch (failure) {
      log.error('[StorageDataScreen] Backup failed:', failure);
      // `run` carries the signal but not the controller, so signals are compared. A backup that
      // fails after something else has begun is logged, and the newer progress stays as it is.
      if (running.current?.signal === run.signal) tellFailure(failure);
    }
  };

  // Used without a passphrase right after validation, and with one from the passphrase sheet. A
  // wrong passphrase leads back to that sheet with the same path, so this can go round several
  // times.
  const startRestore = async (path: string, passphrase?: string) => {
    if (!userId) return;
    const run = begin('restore', 'Starting restore...');
    try {
      // Failed reports are held back: the `catch` below first has to tell a wrong passphrase,
      // which is asked for again, from a failure to show. This `onProgress` stands after `...run`
      // so that it replaces the one in there.
      const onProgress = (report: BackupProgress) => report.status !== 'failed' && run.onProgress(report);
      await (await loadBackupService()).restore(path, userId, { passphrase, ...run, onProgress });
      // Isn't awaited: the messages are restored by now, and a failure here is logged without
      // turning the restore into a failed one.
      settleAfter(path, userId).catch((failure) => log.warn('[StorageDataScreen] Whether that was all is asked again later:', failure));
    } catch (failure) {
      log.error('[StorageDataScreen] Restore failed:', failure);
      if (running.current?.signal !== run.signal) return;
      // The passphrase is asked for again in the same sheet.
      if (failure instanceof BackupError && failure.code === 'WRONG_PASSPHRASE')
        ask({ for: 'restore', path, note: failure.message, isRetry: true });
      else tellFailure(failure);
    }
  };

  // Validation is a run of its own; `startRestore` begins another, with a new signal, once it is
  // known that no passphrase is needed.
  const validateAndRestore = async ({ path }: BackupListEntry) => {
    if (!userId) return;
    const { signal } = begin('restore', 'Validating backup...');
    try {
      const { requiresPassphrase, passphraseNote: note } = await (await loadBackupService()).validateBackup(path, userId);
      // Calling it off in the progress sheet aborts this signal, but the validation isn't given it
      // and still finishes. Without this check its answer would open a sheet or start a restore
      // after the person had left.
      if (signal.aborted) return;
      if (requiresPassphrase) ask({ for: 'restore', path, note });
      else await startRestore(path);
    } catch (failure) {
      if (signal.aborted) return;
      close('progress');
      alerts.show('Validation Failed', reasonOf(failure));
    }
  };

  const submitPassphrase = async (passphrase: string) => {
    // Goes first, so that the sheet is gone while the passphrase is being set up and an alert or
    // the progress sheet can follow.
    close('passphrase');
    if (purpose.for === 'restore') return startRestore(purpose.path, passphrase);
    try {
      await setUpPassphrase(new KeyRecoveryService(db), passphrase);
    } catch (failure) {
      return alerts.show('Error', `Failed to set passphrase: ${reasonOf(failure)}`);
    }
    // A passphrase asked for by "back up now" leads straight into that backup; one for `setup`
    // switches backups on and says so.
    if (purpose.for === 'backup') return startBackup();
    useBackupSettingsStore.getState().setEnabled(true);
    alerts.show(
      'Backup Enabled',
      'Your encryption passphrase has been saved. Backups will be encrypted and can be restored on any device.',
    );
  };

  const restoreFromCloud = async () => {
    if (!userId) return;
    // Empties the list of the last visit, so that the sheet opens with its loading state and not
    // with entries that may be gone.
    show([]);
    setLoading(true);
    setSheet('selection');
    try {
      show(await (await loadBackupService()).listBackups(userId));
    } catch (failure) {
      close('selection');
      alerts.show('Error', `Failed to list backups: ${reasonOf(failure)}`);
    } finally {
      setLoading(false);
    }
  };

  const remove = async ({ path }: BackupListEntry) => {
    try {
      await (await loadBackupService()).deleteBackup(path);
      // Filters the ref, not `backups`, which is fixed at the redraw the press came from. Of three
      // backups C, B, A, removing C and then B in quick succession leaves A; with the old list the
      // second removal would bring C back. When none is left, `newest` is undefined and both
      // values become null.
      const [newest] = show(listed.current.filter((backup) => backup.path !== path));
      // The schedule counts from the newest backup that is left.
      updateLastBackupInfo(newest?.createdAt.getTime() ?? null, newest?.size ?? null);
      alerts.show('Success', 'Backup deleted successfully');
    } catch (failure) {
      alerts.show('Error', `Failed to delete backup: ${reasonOf(failure)}`);
    }
  };

  const askToRemove = (backup: BackupListEntry) =>
    alerts.show(
      'Delete Backup',
      `Are you sure you want to delete this backup?\n\n${momentText(backup.createdAt)}\n${sizeText(backup.size)}`,
      [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Delete', style: 'destructive', onPress: () => void remove(backup) },
      ],
    );

  /** The sheet comes up with the first step: until then the person is still choosing a file. */
  const withFile = (next: BackupMode, work: typeof exportBackup) => async () => {
    // Stays undefined until the first report. If the person picks no file and nothing is reported,
    // no sheet was opened and there is none to close.
    let run: ReturnType<typeof begin> | undefined;
    // The work needs a signal before `begin` has made one, so it gets this one, and an abort in
    // the sheet is passed on to it.
    const abort = new AbortController();
    const onProgress = (report: BackupProgress) => {
      if (!run) {
        run = begin(next, report.currentStep);
        run.signal.addEventListener('abort', () => abort.abort());
      }
      if (report.status === 'completed') close('progress');
      else run.onProgress(report);
    };
    // The run is compared afterwards because another one may have taken over the progress sheet by
    // then; closing it would hide work that still goes on.
    await work({ onProgress, signal: abort.signal });
    // A browser reads an exported file for a while longer, and a backup may show its progress by then.
    if (run && running.current?.signal === run.signal) close('progress');
  };

  /** Between two sheets the focus is on the screen for a moment, and a second press on Enter would put another one in their place. */
  const onScreen = (act: () => void) => () => sheet || act();

  // A restore needs the passphrase the backup already has; the other purposes choose a new one.
  const passphraseMode: PassphraseMode = purpose.for === 'restore' ? 'enter' : 'set';
  return {
    askForPassphrase: onScreen(() => ask({ for: 'setup' })),
    backUpNow: onScreen(() => (useBackupSettingsStore.getState().passphraseConfigured ? void startBackup() : ask({ for: 'backup' }))),
    restoreFromCloud: onScreen(() => void restoreFromCloud()),
    exportFile: onScreen(() => void withFile('backup', exportBackup)()),
    importFile: onScreen(() => void withFile('restore', importBackup)()),
    progressSheet: { visible: sheet === 'progress', progress, mode, onCancel: leave('progress') },
    passphraseSheet: {
      visible: sheet === 'passphrase',
      mode: passphraseMode,
      ...(purpose.for === 'restore' && { note: purpose.note, isRetry: purpose.isRetry }),
      onSubmit: (passphrase: string) => void submitPassphrase(passphrase),
      onCancel: leave('passphrase'),
    },
    selectionSheet: {
      visible: sheet === 'selection',
      backups,
      isLoading,
      onSelect: (backup: BackupListEntry) => void validateAndRestore(backup),
      onDelete: askToRemove,
      onCancel: leave('selection'),
    },
  };
}
