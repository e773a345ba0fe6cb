/*
 * Turns whatever was thrown into a BackupError with a code to branch on and a sentence to show.
 * The words of the failure's reason choose both from an ordered table, and the thrown value goes
 * along as the third argument.
 */
import { reasonOf } from '@/platform/basics/log';
import { BackupError, type BackupErrorCode } from '../backup-error';

/** What a failure's own words say about it; the first that fits counts. */
const CAUSES: [words: RegExp, code: BackupErrorCode, told: string, advice?: string][] = [
  [/network|connection|timeout/i, 'NETWORK_ERROR', 'Network error'],
  [/auth|sign|permission|unauthorized/i, 'CLOUD_AUTH_FAILED', 'Authentication failed'],
  [/storage|quota|space|disk full/i, 'INSUFFICIENT_STORAGE', 'Insufficient storage'],
  [/corrupt|integrity|malformed/i, 'DATABASE_CORRUPTED', 'Database corruption detected'],
  [/decrypt|encryption|cipher/i, 'DECRYPTION_FAILED', 'Decryption failed', '. Check passphrase if used.'],
  [/file not found|enoent|does not exist/i, 'FILE_NOT_FOUND', 'File not found'],
  [/zip|archive|compress/i, 'ARCHIVE_CORRUPTED', 'Archive error'],
];

/** Makes any failure one that people can be told. */
export function wrapError(failure: unknown, operation: string): BackupError {
  if (failure instanceof BackupError) return failure;
  const message = reasonOf(failure);
  // The order of the rows decides: "connection lost while decrypting" fits the first row and the
  // fifth, and becomes NETWORK_ERROR. When no row fits, the empty array leaves `code` undefined.
  const [, code, told, advice = ''] = CAUSES.find(([words]) => words.test(message)) ?? [];
  if (!code) return new BackupError(`${operation} failed: ${message}`, 'UNKNOWN', failure);
  return new BackupError(`${told} during ${operation}: ${message}${advice}`, code, failure);
}
