import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { settings } from '@/platform/basics/settings';
import { secrets } from '@/platform/storage/secrets';

const SERVICE = `${settings.applicationId}.auth.prod`;

let isSignedOut = false;
/** After a sign-out nobody is told that their session has ended, though its record may still be there. */
export const hasSignedOut = () => isSignedOut;

/** The key store's copy of the access token. Requests take theirs from the session record. */
export async function saveAuthToken(token: string) {
  isSignedOut = false;
  try {
    await secrets.write(SERVICE, 'auth_token', token, 'first-unlock');
  } catch (failure) {
    log.error('Failed to save the auth token:', failure);
    throw failure;
  }
}

export async function getAuthToken(): Promise<string | null> {
  try {
    return (await secrets.read(SERVICE)) || null;
  } catch (failure) {
    log.error('Failed to read the auth token:', failure);
    return null;
  }
}

export async function deleteAuthToken() {
  try {
    await secrets.remove(SERVICE);
  } catch (failure) {
    log.error('Failed to delete the auth token:', failure);
    throw failure;
  }
}

async function saveToken(token: string) {
  events.emit('token', token);
  try {
    await saveAuthToken(token);
  } catch (failure) {
    log.warn('The key store keeps no copy of the token:', failure);
  }
}

/** Leads to the sign-in screens. The session record stays: the next start asks the server about it once more. */
async function removeToken() {
  isSignedOut = true;
  events.emit('token', null);
  await deleteAuthToken().catch((failure) => log.warn('The key store still holds a copy of the token:', failure));
}

/** Holds no screen state and may be called anywhere. */
export const useToken = () => ({ saveToken, removeToken });
