import type { UserSession } from '@/chat/user-data';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { getDeviceId } from './device-id';

export const UNREACHABLE = "Couldn't reach the server. Check your connection and try again.";

/**
 * Its message is shown to people as it stands. The status is 0 when no answer came. Networks answer in the server's place too, with a page
 * of their own: that says nothing about the session.
 */
export class AuthRequestError extends Error {
  readonly name = 'AuthRequestError';
  constructor(
    message: string,
    readonly status: number,
    readonly isFromServer = false,
  ) {
    super(message);
  }
}

export const publicApiUrl = () => apiUrl().replace(/\/api\/?$/, '/api/public');

async function post<Answer extends { token: string }>(path: string, body: object): Promise<Answer> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), 15000);
  try {
    const response = await fetch(`${publicApiUrl()}${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', accept: 'application/json' },
      body: JSON.stringify(body),
      signal: abort.signal,
    });
    const answer = await response.json().catch((failure) => {
      // The time may run out, or the connection break, while the body is read.
      if (abort.signal.aborted || !(failure instanceof SyntaxError)) throw failure;
      return undefined;
    });
    if (response.ok) {
      // A network that wants its own sign-in first answers everything with a page of its own.
      if (typeof answer?.token !== 'string' || !answer.token) throw new Error('The answer carries no token.');
      return answer;
    }
    const { error } = isRecord(answer) ? answer : {};
    const message = typeof error === 'string' ? error : `Request failed (${response.status})`;
    throw new AuthRequestError(message, response.status, isRecord(answer));
  } catch (failure) {
    if (failure instanceof AuthRequestError) throw failure;
    log.warn(`The request to ${path} failed:`, failure);
    throw new AuthRequestError(UNREACHABLE, 0);
  } finally {
    clearTimeout(timer);
  }
}

export const signInWithPassword = async (email: string, password: string) =>
  post<UserSession>('/auth/login', { email: email.trim(), password, deviceId: await getDeviceId() });

export const signInAsGuest = async () => post<UserSession>('/auth/guest', { deviceId: await getDeviceId() });

/** Ends a session that nobody goes on with. The server may never hear of it: then it expires. */
export async function closeSession(token: string) {
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` };
  await fetch(`${apiUrl()}/auth/logout`, { method: 'POST', headers, body: '{}' }).catch((failure) =>
    log.warn('An unused session stays open at the server:', failure),
  );
}

export const refreshAccessToken = async (refreshToken: string) => (await post<{ token: string }>('/auth/refresh', { refreshToken })).token;
