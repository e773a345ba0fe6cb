/*
 * Opens, refreshes and ends sessions, and tells whose token a request carries. A session is a row
 * in the store; access tokens name it by its id and are checked against it each time, so deleting
 * the row ends them before they expire. The refresh token is handed out once, on opening, and only
 * its hash is kept.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import type { Caller } from '../rest/http';
import { Refusal } from '../rest/refusal';
import type { Store } from '../store/store';
import type { Tokens, TokenUse } from './tokens';

/**
 * Sixty days, counted anew from every refresh.
 */
const REFRESH_SECONDS = 60 * 86_400;

/**
 * These texts have one length and are in UTC, so comparing them as text in SQL compares the times.
 */
export const now = () => new Date().toISOString();
const fingerprint = (secret: string) => createHash('sha256').update(secret).digest('hex');

/** Signed-in devices, and the tokens by which they are known. */
export class Sessions {
  constructor(
    private readonly store: Store,
    private readonly tokens: Tokens,
    private readonly accessTokenSeconds: number,
  ) {}

  /** called with the person and their device */
  onOpen: (userId: string, deviceId: string) => void = () => {};

  /** A person has one session on a device: a new sign-in ends the former one. */
  open(userId: string, deviceId: string) {
    const refreshToken = randomBytes(32).toString('base64url');
    const sessionId = randomUUID();
    // The former row goes before the new one comes, and onOpen runs within the same step, when the
    // new session is already there.
    this.store.atomically(() => {
      this.store.run('DELETE FROM sessions WHERE user_id = ? AND device_id = ?', userId, deviceId);
      this.store.insert('sessions', {
        id: sessionId,
        user_id: userId,
        device_id: deviceId,
        refresh_hash: fingerprint(refreshToken),
        expires_at: Date.now() + REFRESH_SECONDS * 1000,
        created_at: now(),
      });
      this.onOpen(userId, deviceId);
    });
    return { token: this.token('api', { userId, deviceId, sessionId }), refreshToken };
  }

  token(use: TokenUse, caller: Caller) {
    return this.tokens.issue(use, this.accessTokenSeconds, caller);
  }

  refresh(refreshToken: string) {
    const session = this.store.get<{ id: string; user_id: string; device_id: string }>(
      'SELECT id, user_id, device_id FROM sessions WHERE refresh_hash = ? AND expires_at > ?',
      fingerprint(refreshToken),
      Date.now(),
    );
    if (!session) throw new Refusal(401, 'Your session has ended. Please sign in again.');
    // The refresh token stays the same; only its end moves.
    this.store.run('UPDATE sessions SET expires_at = ? WHERE id = ?', Date.now() + REFRESH_SECONDS * 1000, session.id);
    return this.token('api', { userId: session.user_id, deviceId: session.device_id, sessionId: session.id });
  }

  close(sessionId: string) {
    this.store.run('DELETE FROM sessions WHERE id = ?', sessionId);
  }

  isOpen = (sessionId: string) => this.store.get('SELECT 1 FROM sessions WHERE id = ?', sessionId) !== undefined;

  /** An expired token can be refreshed; an invalid one is forged, or its session has ended. */
  find(use: TokenUse, token: string): Caller | 'expired' | 'invalid' {
    const read = this.tokens.read(use, token);
    if (read.state === 'invalid') return 'invalid';
    const { sub: userId, device: deviceId, sid: sessionId } = read.claims;
    // The session is checked before the expiry, so that a device whose session has ended isn't
    // told to refresh.
    if (!this.isOpen(sessionId)) return 'invalid';
    return read.state === 'expired' ? 'expired' : { userId, deviceId, sessionId };
  }

  /** 0 when the token opens nothing any more. */
  secondsLeft(use: TokenUse, token: string) {
    const read = this.tokens.read(use, token);
    // The signature and date alone don't suffice, as the session may be closed. Rounding up keeps
    // 0 for dead tokens: 0.2 seconds left count as 1.
    return read.state === 'valid' && typeof this.find(use, token) !== 'string' ? Math.ceil(read.claims.exp - Date.now() / 1000) : 0;
  }
}
