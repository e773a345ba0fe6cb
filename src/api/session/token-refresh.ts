import type { UserSession } from '@/chat/user-data';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { AuthRequestError, refreshAccessToken } from './auth-requests';
import { readSession, receiptOf, replaceToken, retrieveUserSessionWithStatus } from './session';

/** 'refused' is the server's final no. 'unreachable' says nothing about the session: the client goes on with local data. */
export type TokenState = 'valid' | 'refused' | 'unreachable';

const MARGIN_S = 300;
/** A token counts as valid for this long after its receipt, whatever the clocks say: a newer one would do no better. */
const FRESH_S = 60;

function claimsOf(token: string): { exp: number; iat?: number } {
  const [, payload, ...rest] = token.split('.');
  if (!payload || rest.length !== 1) return { exp: 0 };
  const { exp, iat } = JSON.parse(atob(payload.replace(/-/g, '+').replace(/_/g, '/')));
  return { exp: typeof exp === 'number' ? exp : 0, iat: typeof iat === 'number' ? iat : undefined };
}

function aheadOfServer(iat: number, exp: number, receivedAt: number): number {
  const [issuedAt, age] = [iat * 1000, clock.now() - receivedAt];
  // Set back since: at least it isn't earlier than when the token was made.
  if (age < 0) return Math.min(0, clock.now() - issuedAt);
  // By a slow clock that was put right since, the token has outlived itself.
  return receivedAt < issuedAt && age > exp * 1000 - issuedAt ? 0 : receivedAt - issuedAt;
}

/**
 * Its times are the server's, and this device's clock may be an hour off. So what counts is how long the token was made to live, and how
 * much of that has passed since it came. A clock that was set back since then measures nothing.
 */
async function secondsLeft(token: string): Promise<number> {
  const { exp, iat } = claimsOf(token);
  if (!exp) return 0;
  const now = Math.floor(clock.now() / 1000);
  const receivedAt = await receiptOf(token);
  const age = receivedAt === undefined ? -1 : now - Math.floor(receivedAt / 1000);
  clock.ahead = iat && receivedAt ? aheadOfServer(iat, exp, receivedAt) : 0;
  if (age < 0) return exp - now;
  if (age < FRESH_S) return Number.POSITIVE_INFINITY;
  return exp - (iat === undefined ? now : iat + age);
}

export async function isTokenValid(): Promise<boolean> {
  try {
    const session = await readSession();
    return Boolean(session?.token) && (await secondsLeft(session?.token ?? '')) > MARGIN_S;
  } catch (failure) {
    log.error('[Auth] Token check failed:', failure);
    return false;
  }
}

const isFinal = ({ status, isFromServer }: AuthRequestError) =>
  isFromServer && status >= 400 && status < 500 && ![408, 425, 429].includes(status);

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
    return failure instanceof AuthRequestError && isFinal(failure) ? 'refused' : 'unreachable';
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

const REFUSAL_PAUSE_MS = 60_000;
let renewal: { token: string | undefined; time: number } | undefined;

/**
 * The server takes a token no more that counts as good here. One that came of such a renewal itself stays for a minute: its refusal has
 * another reason, and every new token means new connections.
 */
export async function renewRefusedToken(refused?: string): Promise<TokenState> {
  const token = (await readSession())?.token;
  if (!token) return 'refused';
  const isRenewed = refused !== undefined && refused !== token;
  if (isRenewed || (renewal?.token === token && clock.now() - renewal.time < REFUSAL_PAUSE_MS)) return 'valid';
  const hasChanged = async () => (await readSession())?.token !== token;
  let state = await run(true);
  // `run` may have joined a check that looked at the token's age alone.
  if (state === 'valid' && !(await hasChanged())) state = await run(true);
  if (state === 'valid' && (await hasChanged())) renewal = { token: (await readSession())?.token, time: clock.now() };
  return state;
}
