/*
 * Runs `takeInCopy` inside the manager's `takeIn`, so that a checked database file becomes the
 * present history. On the way it turns each step into a progress report, and an `UnfitCopy` into a
 * `BackupError` whose code tells callers why the file was refused.
 */
import { UnfitCopy } from '@/data/copy-check';
import { type TakingIn, takeInCopy } from '@/data/database-copy';
import { PowerSyncManager } from '@/data/power-sync-manager';
import { BackupError } from '../backup-error';
import { type BackupProgress, RestoreStatus } from './backup-progress';

export type Report = (status: BackupProgress['status'], progress: number, currentStep: string, more?: Partial<BackupProgress>) => void;
type Options = Pick<TakingIn, 'userId' | 'clean' | 'isOlder' | 'proceed'> & { report: Report };

/**
 * Functions, so that an error is made only when it is thrown. `importBackup` shows the person the
 * message of 'USER_MISMATCH' and replaces the others with a general one.
 */
const unfit: Record<UnfitCopy['reason'], () => BackupError> = {
  damaged: () => new BackupError('Restored database failed integrity check', 'INTEGRITY_CHECK_FAILED'),
  unknown: () => new BackupError('The backup holds no message history', 'DATABASE_CORRUPTED'),
  foreign: () => new BackupError('This backup belongs to somebody else.', 'USER_MISMATCH'),
};

/** Puts the history of a plain database file in force and says how far it is. */
export async function takeInHistory(path: string, { report, ...options }: Options) {
  const steps: Record<Parameters<NonNullable<TakingIn['onStep']>>[0], (fraction: number) => void> = {
    checking: () => report(RestoreStatus.VERIFYING_INTEGRITY, 60, 'Verifying database integrity...'),
    closing: () => report(RestoreStatus.CLOSING_DATABASE, 70, 'Closing database...'),
    // Half way through this gives 85, and at the end 95, where 'replaced' goes on.
    replacing: (fraction) => report(RestoreStatus.REPLACING_DATABASE, 75 + 20 * fraction, 'Replacing database...'),
    replaced: () => report(RestoreStatus.RECONNECTING, 95, 'Reconnecting database...', { isFinal: true }),
  };
  try {
    await PowerSyncManager.getInstance().takeIn((powerSync, proceed) =>
      takeInCopy(powerSync, path, {
        ...options,
        onStep: (step, fraction) => steps[step](fraction),
        // Standing after the spread, this replaces the caller's `proceed` and runs the manager's
        // check before it.
        proceed() {
          proceed();
          options.proceed?.();
        },
      }),
    );
  } catch (failure) {
    // Other failures pass unchanged, so a cancellation keeps its own code.
    throw failure instanceof UnfitCopy ? unfit[failure.reason]() : failure;
  }
}
