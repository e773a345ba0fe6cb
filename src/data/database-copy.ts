import type { CommonPowerSyncDatabase, LockContext } from '@powersync/common';
import { wait } from '@/platform/basics/clock';
import { fileSystem } from '@/platform/disk/file-system';
import { databaseCopies } from '@/platform/storage/database-copies';
import { addHistory, type ReadOpen, replaceHistory } from './copied-history';
import { checkHeader, checkRows, OWNER, UnfitCopy } from './copy-check';
import { hiddenChats } from './messages/cleared-chats';
import { rowsOf } from './search/search-index';

export type TakingIn = {
  userId: string;
  /** Missing for a file that was encrypted: nobody but the person can have written that. */
  clean?: ReadOpen;
  /** A later copy has come in before: what it knows to be removed stays away. */
  isOlder?: boolean;
  onStep?(step: 'checking' | 'closing' | 'replacing' | 'replaced', fraction: number): void;
  /** Throws when the person no longer wants it. Not asked any more once the copy is in force. */
  proceed?(): void;
};

/** Using one of these twice would use message keys twice: the other side drops what it takes for old, and secrecy is gone. */
const NEVER_USED_AGAIN = ['signal_sessions', 'signal_sender_keys'];

/** A million messages are gone after a minute. */
const [CLEARING_TRIES, CLEARING_PAUSE_MS] = [600, 200];

const detached = async <Result>(tx: LockContext, use: () => Promise<Result>) => {
  try {
    return await use();
  } finally {
    await tx.execute('DETACH DATABASE copy');
  }
};

/**
 * Writes a compact copy of one moment of the whole database, without the states of encrypted conversations. People go on chatting
 * meanwhile: what they write then is in the next copy.
 */
export async function writeCopy(powerSync: CommonPowerSyncDatabase, path: string, userId: string) {
  const name = databaseCopies.nameOf(path);
  try {
    // SQLite fills an empty file, but makes no folder for it.
    await (await fileSystem.create(path)).close();
    await powerSync.readLock((tx) => tx.getAll('VACUUM INTO ?', [name]));
    await powerSync.writeLock(async (tx) => {
      await attach(tx, name);
      await detached(tx, async () => {
        // Overwrites deleted rows, which could still be read from the file's free pages.
        await tx.getAll('PRAGMA copy.secure_delete = ON');
        for (const table of NEVER_USED_AGAIN) await tx.execute(`DELETE FROM copy.${rowsOf(table)}`);
        await tx.execute(`CREATE TABLE copy.${OWNER} (user_id TEXT NOT NULL)`);
        await tx.execute(`INSERT INTO copy.${OWNER} VALUES (?)`, [userId]);
      });
    });
    await databaseCopies.takeOut(path);
  } catch (failure) {
    await databaseCopies.forget(path).catch(() => {});
    throw failure;
  }
}

/**
 * Puts the history of a copy in force, in one transaction of the open database. Until that has ended the former state holds, whatever
 * happens, and afterwards the new one; writers wait so long, in every window, and every handle stays good.
 *
 * What the server fills is left to the server, whose word is newer than the copy's. So are changes that wait to be sent: those of a copy
 * would undo what has happened since. This device's keys and sessions are those of now. Messages that only this device has stay.
 */
export async function takeInCopy(powerSync: CommonPowerSyncDatabase, path: string, options: TakingIn) {
  const { onStep = () => {}, proceed = () => {} } = options;
  const name = databaseCopies.nameOf(path);
  await checkHeader(path);
  await databaseCopies.bringIn(path);
  try {
    onStep('checking', 0);
    await powerSync.readLock(async (tx) => {
      await attach(tx, name);
      await detached(tx, () => checkRows(tx, options.userId));
    });
    proceed();
    onStep('closing', 0);
    // What the copy brings back of a chat that is still being cleared would go with the rest of it.
    for (let tries = 0; tries < CLEARING_TRIES && (await hiddenChats(powerSync)).length; tries++) {
      await wait(CLEARING_PAUSE_MS);
      proceed();
    }
    await powerSync.writeLock(async (tx) => {
      await attach(tx, name);
      await detached(tx, async () => {
        await tx.execute('BEGIN IMMEDIATE');
        try {
          proceed();
          // Whoever was to go on with it is gone.
          await tx.execute('DELETE FROM cleared_chats');
          const { userId, clean, isOlder } = options;
          for await (const fraction of clean ? addHistory(tx, userId, clean) : replaceHistory(tx, userId, isOlder)) {
            onStep('replacing', fraction);
            proceed();
          }
          await tx.execute('COMMIT');
        } catch (failure) {
          await tx.execute('ROLLBACK');
          throw failure;
        }
      });
    });
    onStep('replaced', 1);
  } finally {
    await databaseCopies.forget(path).catch(() => {});
  }
}

async function attach(tx: LockContext, name: string) {
  // Tabs share the connection: one that was closed in the middle has left its copy attached.
  const attached = await tx.getAll<{ name: string }>('PRAGMA database_list');
  if (attached.some((database) => database.name === 'copy')) await tx.execute('DETACH DATABASE copy');
  try {
    await tx.execute('ATTACH DATABASE ? AS copy', [name]);
    await tx.getAll('SELECT count(*) FROM copy.sqlite_master');
  } catch (failure) {
    await tx.execute('DETACH DATABASE copy').catch(() => {});
    throw /not a database|malformed|NOTADB|CORRUPT/i.test(String(failure)) ? new UnfitCopy('damaged') : failure;
  }
}
