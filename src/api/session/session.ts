import type { UserSession } from '@/chat/user-data';
import { clock } from '@/platform/basics/clock';
import { log, reasonOf } from '@/platform/basics/log';
import { vault } from '@/platform/storage/vault';
import { exclusively } from '@/platform/tabs/exclusively';
import { deleteAuthToken, getAuthToken, saveAuthToken } from './auth-token';

const KEY = 'user_session_prod';
const RECEIPT = 'token_receipt_prod';

// Changes of the record follow one another, so that none is laid over a sign-out which came while it was under way.
const inTurn = <Result>(change: () => Promise<Result>) => exclusively(KEY, change);

const LOCKED = [
  'user not authenticated',
  'user interaction is not allowed',
  'authentication',
  'locked',
  'keychain',
  'keystore',
  'secure storage',
  'osstatus',
  '-25308',
  '-25293',
];

/** A locked store can't be read yet, typically before the first unlock since the device started. It is not an empty one. */
export function isLockedStorageError(failure: unknown): boolean {
  if (!failure) return false;
  const text = reasonOf(failure).toLowerCase();
  return LOCKED.some((word) => text.includes(word));
}

function isUsable(user: Partial<UserSession['user']> & { id?: unknown }) {
  const isPlaceholder = user.firstName === 'User' && !user.id && !user._id;
  return !isPlaceholder && Boolean(user.firstName || user.lastName || user.alias);
}

type StoredSession = { session: string | null; error?: unknown; isLocked?: boolean };

/** Gives the stored text. A record without a usable user is removed, not repaired. */
export async function retrieveUserSessionWithStatus(): Promise<StoredSession> {
  try {
    const text = await vault.read(KEY);
    if (text) {
      try {
        const { user } = JSON.parse(text) as Partial<UserSession>;
        if (user && isUsable(user)) return { session: text };
      } catch {
        // The parser's own message would quote a piece of the record.
        log.warn('The stored session is unreadable.');
      }
      await removeUserSession();
    }
    await dropTokenCopy();
    return { session: null };
  } catch (error) {
    log.error('The encrypted store failed:', error);
    const isLocked = isLockedStorageError(error);
    if (!isLocked) await dropTokenCopy();
    return { session: null, error, isLocked };
  }
}

async function dropTokenCopy() {
  if (!(await getAuthToken())) return;
  await deleteAuthToken().catch((failure) => log.warn('A token copy without a session stays behind:', failure));
}

export const retrieveUserSession = async () => (await retrieveUserSessionWithStatus()).session;

/** The stored session as a record, or nothing. */
export async function readSession(): Promise<UserSession | null> {
  const text = await retrieveUserSession();
  return text ? (JSON.parse(text) as UserSession) : null;
}

/** The end of its signature tells a token from the next. */
const nameOf = (token = '') => token.slice(-16);

/** The device's clock may be hours off, so a token's age is measured from its receipt, which is noted beside the record. */
async function write(session: UserSession) {
  await vault.write(RECEIPT, JSON.stringify({ name: nameOf(session.token), receivedAt: clock.now() }));
  await vault.write(KEY, JSON.stringify(session));
}

/** When the token came to this device, by its own clock; nothing when that isn't known. */
export async function receiptOf(token: string): Promise<number | undefined> {
  const receipt = JSON.parse((await vault.read(RECEIPT)) ?? 'null') as { name: string; receivedAt: number } | null;
  return receipt?.name === nameOf(token) ? receipt.receivedAt : undefined;
}

const keepTokenCopy = (token: string) =>
  saveAuthToken(token).catch((failure) => log.warn('The key store keeps no copy of the token:', failure));

/** Never fails; false says that the device keeps nothing, so that requests would go out without a session. */
export const storeUserSession = (session: UserSession) =>
  inTurn(async (): Promise<boolean> => {
    try {
      await write(session);
    } catch (failure) {
      log.error('Failed to store the session:', failure);
      return false;
    }
    if (session.token) await keepTokenCopy(session.token);
    return true;
  });

/** Puts a refreshed token into the record that it was refreshed for. Gives nothing when somebody signed out, or in anew, meanwhile. */
export const replaceToken = (refreshToken: string, token: string) =>
  inTurn(async (): Promise<UserSession | null> => {
    const text = await vault.read(KEY);
    const session: UserSession | null = text ? JSON.parse(text) : null;
    if (session?.refreshToken !== refreshToken) return null;
    const refreshed = { ...session, token };
    await write(refreshed);
    await keepTokenCopy(token);
    return refreshed;
  });

export const removeUserSession = () =>
  inTurn(async () => {
    try {
      await vault.remove(KEY);
    } catch {
      return;
    }
    await deleteAuthToken().catch((failure) => log.warn('The key store still holds a copy of the token:', failure));
  });

/** Empties the whole encrypted store. */
export const clearVault = () => inTurn(() => vault.clear());
