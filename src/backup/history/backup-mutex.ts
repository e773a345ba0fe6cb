/*
 * A lock in memory with a queue. acquire takes it at once or waits for a limited time; whoever
 * gets it receives a function that passes it to the first in the queue, or frees it when nobody
 * waits. The time limit applies to waiting, not to holding, so a holder has to call its function
 * even when its work fails.
 */
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { BACKUP_CONSTANTS } from '../backup-constants';
import { BackupError } from '../backup-error';

export type Release = () => void;
type Waiting = { operationId: string; resolve(release: Release): void; reject(failure: BackupError): void };

/** Keeps backup and restore apart. Whoever waits is served in the order of asking; the lock is never free in between. */
export class BackupMutex {
  private locked = false;
  private lockOwner: string | null = null;
  private lockTimestamp: number | null = null;
  private waitQueue: Waiting[] = [];
  /** A forced release begins a new one; release functions of an earlier era do nothing. */
  private era = {};

  acquire(operationId: string, timeoutMs: number = BACKUP_CONSTANTS.MUTEX_TIMEOUT_MS): Promise<Release> {
    const release = this.tryAcquire(operationId);
    if (release) return Promise.resolve(release);
    return new Promise((resolve, reject) => {
      const waiting: Waiting = {
        operationId,
        // `timer` is declared further down, but this runs only once the request is in the queue,
        // and by then the timer is set.
        resolve(granted) {
          clearTimeout(timer);
          resolve(granted);
        },
        reject(failure) {
          clearTimeout(timer);
          reject(failure);
        },
      };
      const timer = setTimeout(() => {
        // Whoever gives up must leave the queue; otherwise the lock would later be granted to a
        // request that nobody follows up, and stay held.
        this.waitQueue = this.waitQueue.filter((other) => other !== waiting);
        const message = `Mutex acquisition timed out after ${timeoutMs}ms. Current lock holder: ${this.lockOwner}`;
        reject(new BackupError(message, 'MUTEX_TIMEOUT'));
      }, timeoutMs);
      this.waitQueue.push(waiting);
    });
  }

  tryAcquire(operationId: string): Release | null {
    return this.locked ? null : this.grant(operationId);
  }

  /**
   * An arrow function, so that it can be handed over without its object, as the scheduler does.
   */
  isLocked = () => this.locked;

  /** @public */
  getLockInfo = () => ({ owner: this.lockOwner, lockedSince: this.lockTimestamp });

  /** @public */
  forceRelease() {
    if (!this.locked) return;
    log.warn(`[BackupMutex] Force releasing lock held by: ${this.lockOwner}`);
    const waiting = this.waitQueue;
    this.waitQueue = [];
    // This cuts off the former holder's release function but doesn't stop its work, which may
    // still be running when the next one takes the lock.
    this.era = {};
    this.free();
    for (const { reject } of waiting) reject(new BackupError('Mutex force released', 'CANCELLED'));
  }

  private grant(operationId: string): Release {
    this.locked = true;
    this.lockOwner = operationId;
    this.lockTimestamp = clock.now();
    const { era } = this;
    let isUsed = false;
    return () => {
      if (era !== this.era) return;
      if (isUsed) return log.warn(`[BackupMutex] Lock already released for: ${operationId}`);
      isUsed = true;
      const next = this.waitQueue.shift();
      // grant runs first, so the new owner is already in place when the waiting promise resolves.
      if (next) next.resolve(this.grant(next.operationId));
      else this.free();
    };
  }

  private free() {
    this.locked = false;
    this.lockOwner = null;
    this.lockTimestamp = null;
  }
}

export const backupMutex = new BackupMutex();
