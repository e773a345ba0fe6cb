import type { UserSession } from '@/chat/user-data';
import { clock } from '@/platform/clock';
import { events } from '@/platform/events';
import { log } from '@/platform/log';
import { singleFlight } from '@/platform/single-flight';
import { AuthRequestError, refreshAccessToken, UNREACHABLE } from './auth-requests';
import { readSession, replaceToken, retrieveUserSessionWithStatus } from './session';

/** 'refused' is the server's final no. 'unreachable' says nothing about the session: the client goes on with local data. */
export type TokenState = 'valid' | 'refused' | 'unreachable';

const MARGIN_S = 300;

function expiry(token: string): number {
  const [, payload, ...rest] = token.split('.');
  if (!payload || rest.length !== 1) return 0;
  const { exp } = JSON.parse(atob(payload.replace(/-/g, '+').replace(/_/g, '/')));
  return typeof exp === 'number' ? exp : 0;
}

export async function isTokenValid(): Promise<boolean> {
  try {
    const session = await readSession();
    if (!session?.token) return false;
    return expiry(session.token) - MARGIN_S > Math.floor(clock.now() / 1000);
  } catch (failure) {
    log.error('[Auth] Token check failed:', failure);
    return false;
  }
}

const isFinal = (status: number) => status >= 400 && status < 500 && ![408, 425, 429].includes(status);

async function refresh(): Promise<TokenState> {
  const { session: text, error } = await retrieveUserSessionWithStatus();
  // A store that can't be read just now doesn't say that nobody is signed in.
  if (error) return 'unreachable';
  const session: UserSession | null = text ? JSON.parse(text) : null;
  if (!session?.refreshToken) return 'refused';
  let token: string;
  try {
    token = await refreshAccessToken(session.refreshToken);
  } catch (failure) {
    log.error('[Auth] Token refresh failed', failure);
    return failure instanceof AuthRequestError && isFinal(failure.status) ? 'refused' : 'unreachable';
  }
  const refreshed = await replaceToken(session.refreshToken, token);
  // Somebody signed out, or in anew, while the request was under way: that stands.
  if (!refreshed) return (await readSession()) ? 'valid' : 'refused';
  events.emit('tokenRefreshed', { token, user: refreshed.user });
  return 'valid';
}

let refreshing = false;
export const isTokenRefreshing = () => refreshing;

const run = singleFlight(async (force: boolean): Promise<TokenState> => {
  if (!force && (await isTokenValid())) return 'valid';
  refreshing = true;
  try {
    return await refresh();
  } catch (failure) {
    log.error('[Auth] Token refresh failed', failure);
    return 'unreachable';
  } finally {
    refreshing = false;
  }
});

/** Signs nobody out: each caller decides what a false means. */
export const triggerTokenRefresh = async (force = false) => (await run(force)) === 'valid';

/** Like `ensureValidTokenForNavigation`, with the reason beside the no. */
export const ensureToken = async (): Promise<TokenState> => ((await isTokenValid()) ? 'valid' : run(true));

export const ensureValidTokenForNavigation = async () => (await ensureToken()) === 'valid';

/** Comes before a call that must not go out with an expired token. */
export async function requireValidToken() {
  const state = await ensureToken();
  if (state === 'valid') return;
  log.error(`Token validation and refresh failed: ${state}`);
  throw new Error(state === 'refused' ? 'Authentication failed. Please log in again.' : UNREACHABLE);
}
