/*
 * Issues tokens for one of two uses and reads them back as valid, expired or invalid. Whether the
 * session still exists is not known here.
 */
import { readJwt, writeJwt } from './jwt';

export type TokenUse = 'api' | 'sync';
export type Claims = { sub: string; sid: string; device: string; aud: TokenUse; iat: number; exp: number };
export type TokenState = { state: 'valid' | 'expired'; claims: Claims } | { state: 'invalid' };

export class Tokens {
  private readonly expiredUpTo = { api: 0, sync: 0 };

  constructor(private readonly secret: string) {}

  issue(use: TokenUse, seconds: number, owner: { userId: string; sessionId: string; deviceId: string }) {
    // Fractions are kept, so a token issued just after expireAll, within the same second, is newer
    // than that mark and stays valid.
    const iat = Date.now() / 1000;
    const claims: Claims = {
      sub: owner.userId,
      sid: owner.sessionId,
      device: owner.deviceId,
      aud: use,
      iat,
      exp: Math.floor(iat + seconds),
    };
    return writeJwt(claims, this.secret);
  }

  read(use: TokenUse, token: string): TokenState {
    const claims = readJwt(token, this.secret) as Claims | undefined;
    // This also catches a token that readJwt refused, as undefined has no aud.
    if (claims?.aud !== use) return { state: 'invalid' };
    const expired = claims.exp <= Date.now() / 1000 || claims.iat <= this.expiredUpTo[use];
    return { state: expired ? 'expired' : 'valid', claims };
  }

  /** Every token given out so far counts as expired from now on. */
  expireAll(use: TokenUse) {
    this.expiredUpTo[use] = Date.now() / 1000;
  }
}
