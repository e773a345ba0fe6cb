/*
 * Turns a permission status into the two answers callers need: may it be used, and may it be asked
 * for again.
 */
import { log } from '../basics/log';
import type { PermissionStatus } from './permissions.types';

export type PermissionResult = { status: PermissionStatus; canAskAgain: boolean; isGranted: boolean };

/**
 * "limited" counts as granted; "blocked" and "unavailable" are neither granted nor open to another
 * question.
 */
export const parsePermissionResult = (status: PermissionStatus): PermissionResult => ({
  status,
  canAskAgain: status === 'denied',
  isGranted: status === 'granted' || status === 'limited',
});

/** What the system answers. Who can't be asked now may be asked later. */
export async function permissionResult(answer: Promise<PermissionStatus>, complaint: string): Promise<PermissionResult> {
  try {
    return parsePermissionResult(await answer);
  } catch (failure) {
    log.error(complaint, failure);
    return parsePermissionResult('denied');
  }
}
