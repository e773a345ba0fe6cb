import { createHmac, timingSafeEqual } from 'node:crypto';

export type TokenUse = 'api' | 'sync';
export type Claims = { sub: string; sid: string; device: string; aud: TokenUse; iat: number; exp: number };
export type TokenState = { state: 'valid' | 'expired'; claims: Claims } | { state: 'invalid' };

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
const HEADER = encode({ alg: 'HS256', typ: 'JWT' });

export class Tokens {
  private readonly expiredUpTo = { api: 0, sync: 0 };

  constructor(private readonly secret: string) {}

  private sign(text: string) {
    return createHmac('sha256', this.secret).update(text).digest('base64url');
  }

  issue(use: TokenUse, seconds: number, owner: { userId: string; sessionId: string; deviceId: string }) {
    const iat = Date.now() / 1000;
    const claims: Claims = {
      sub: owner.userId,
      sid: owner.sessionId,
      device: owner.deviceId,
      aud: use,
      iat,
      exp: Math.floor(iat + seconds),
    };
    const text = `${HEADER}.${encode(claims)}`;
    return `${text}.${this.sign(text)}`;
  }

  read(use: TokenUse, token: string): TokenState {
    const [header, payload, signature, ...rest] = token.split('.');
    if (header !== HEADER || !payload || !signature || rest.length) return { state: 'invalid' };
    const expected = Buffer.from(this.sign(`${header}.${payload}`));
    const given = Buffer.from(signature);
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return { state: 'invalid' };
    const claims = JSON.parse(Buffer.from(payload, 'base64url').toString()) as Claims;
    if (claims.aud !== use) return { state: 'invalid' };
    const expired = claims.exp <= Date.now() / 1000 || claims.iat <= this.expiredUpTo[use];
    return { state: expired ? 'expired' : 'valid', claims };
  }

  /** Every token given out so far counts as expired from now on. */
  expireAll(use: TokenUse) {
    this.expiredUpTo[use] = Date.now() / 1000;
  }
}
