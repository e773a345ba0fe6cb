/*
 * Hashes passwords with scrypt and checks them by deriving the key again from the stored salt.
 */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';

const derive = (password: string, salt: Buffer) =>
  new Promise<Buffer>((done, failed) => scrypt(password, salt, 32, (failure, key) => (failure ? failed(failure) : done(key))));

export async function hashPassword(password: string) {
  // A new salt each time gives equal passwords different hashes. Base64 has no colon, so the two
  // parts split cleanly.
  const salt = randomBytes(16);
  return `${salt.toString('base64')}:${(await derive(password, salt)).toString('base64')}`;
}

export async function isPassword(password: string, hash: string) {
  const [salt = '', key = ''] = hash.split(':');
  return timingSafeEqual(await derive(password, Buffer.from(salt, 'base64')), Buffer.from(key, 'base64'));
}
