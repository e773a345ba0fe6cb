import { log } from '@/platform/basics/log';
import { BackupError } from '../backup-error';
import type { BackupListEntry, BackupProgress } from './backup-progress';
import { loadBackupService } from './load-backup-service';
import { deviceMark, owedHistory, settleHistory } from './owed-history';

type Running = { signal: AbortSignal; onProgress: (progress: BackupProgress) => void };

export type Return =
  /** Everything is here, if there was anything. */
  | { outcome: 'settled'; isEmpty: boolean }
  | { outcome: 'cancelled' }
  | { outcome: 'failed'; report: BackupProgress }
  | ({ outcome: 'locked' } & Locked);

/** None of the passphrases that the person has typed opens it. */
type Locked = { backup: BackupListEntry; note: string };

/**
 * Whether a backup may hold what those that came back lack: the newest of every device. Earlier versions didn't name the device: there, a
 * backup that is larger than all after it may be another one's.
 */
const isNeeded = ({ device, size, createdAt }: BackupListEntry, restored: BackupListEntry[]) =>
  !restored.some((other) => other.device === device && other.createdAt >= createdAt && (device !== undefined || other.size >= size));

/** What a device that lacks its history can get. It has what it has backed up itself since then. */
async function findBackups(userId: string): Promise<BackupListEntry[]> {
  const own = await deviceMark(userId);
  return (await (await loadBackupService()).listBackups(userId, true)).filter(({ device }) => device !== own);
}

/** After somebody has restored one by hand: whoever has several devices may lack what another one has backed up. */
export async function settleAfter(path: string, userId: string) {
  if (!(await owedHistory(userId))) return;
  const all = await findBackups(userId);
  const restored = all.filter((backup) => backup.path === path);
  if (!all.some((backup) => !restored.includes(backup) && isNeeded(backup, restored))) await settleHistory(userId);
}

/** Brings back what the person's devices have backed up. A device that has come late has only the newest part of it, and may have the newest backup. */
export class WholeHistory {
  private readonly passphrases = new Set<string>();
  private listed: BackupListEntry[] | undefined;
  private readonly restored: BackupListEntry[] = [];
  /** those of other accounts that use the drive */
  private readonly foreign = new Set<string>();

  constructor(private readonly userId: string) {}

  addPassphrase = (passphrase: string) => void this.passphrases.add(passphrase);

  /** Asked once: some drives take long for each answer. */
  private async list() {
    this.listed ??= await findBackups(this.userId);
    return this.listed;
  }

  newest = async (): Promise<BackupListEntry | undefined> => (await this.list())[0];

  /** Goes on where it was when another passphrase was needed. */
  async bringBack({ signal, onProgress }: Running): Promise<Return> {
    const service = await loadBackupService();
    const locked: Locked[] = [];
    let completed: BackupProgress | undefined;
    let failed: BackupProgress | undefined;
    for (const backup of await this.list()) {
      if (this.foreign.has(backup.path) || !isNeeded(backup, [...this.restored, ...locked.map((other) => other.backup)])) continue;
      let end: BackupProgress | undefined;
      const report = (progress: BackupProgress) => {
        // Others may follow.
        if (progress.status === 'failed' || progress.status === 'completed') end = progress;
        else onProgress(progress);
      };
      const options = { passphrase: [...this.passphrases], signal, onProgress: report, isOlder: this.restored.length > 0 };
      try {
        await service.restore(backup.path, this.userId, options);
        this.restored.push(backup);
        completed = end;
      } catch (failure) {
        const { code, cause, message } = failure as BackupError;
        // Also by a sign-out: the next one would come to whoever signs in now.
        if (signal.aborted || code === 'CANCELLED') return { outcome: 'cancelled' };
        log.error('[E2E] A backup of the message history did not come back:', failure);
        if (code === 'WRONG_PASSPHRASE') locked.push({ backup, note: message });
        else if (cause instanceof BackupError && cause.code === 'USER_MISMATCH') this.foreign.add(backup.path);
        else failed ??= end;
      }
    }
    const [first] = locked;
    if (first) return { outcome: 'locked', ...first };
    if (failed) return { outcome: 'failed', report: failed };
    await settleHistory(this.userId);
    if (completed) onProgress(completed);
    return { outcome: 'settled', isEmpty: !this.restored.length };
  }
}
