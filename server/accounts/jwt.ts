/*
 * Writes and checks signed tokens of three base64url parts: header, claims and an HMAC over both.
 * Dates and purposes within the claims are left to the caller of readJwt.
 */
import { createHmac, timingSafeEqual } from 'node:crypto';

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
const HEADER = encode({ alg: 'HS256', typ: 'JWT' });
const sign = (text: string, secret: string) => createHmac('sha256', secret).update(text).digest('base64url');

export function writeJwt(claims: object, secret: string) {
  const text = `${HEADER}.${encode(claims)}`;
  return `${text}.${sign(text, secret)}`;
}

/** The claims of a token that was signed with this secret; of any other, nothing. */
export function readJwt(token: string, secret: string): unknown {
  const [header, payload, signature, ...rest] = token.split('.');
  // The header must equal our own, letter for letter, so a token can't choose another algorithm.
  if (header !== HEADER || !payload || !signature || rest.length) return undefined;
  const expected = Buffer.from(sign(`${header}.${payload}`, secret));
  const given = Buffer.from(signature);
  // timingSafeEqual throws on unequal lengths, hence the comparison before it.
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return undefined;
  return JSON.parse(Buffer.from(payload, 'base64url').toString());
}
