/*
 * Pins which code callers get out of a thrown value, and which codes mean that a group message may
 * still open later.
 */
import { expect, test } from 'vitest';
import { E2EError, E2EErrorCode, getE2EErrorCode, isRecoverableGroupDecryptError } from './e2e-error';

test('codes are read from whatever was thrown, and only known ones', () => {
  const cause = new Error('lower');
  const failure = new E2EError('why', E2EErrorCode.DECRYPTION_FAILED, cause, { at: 1 });
  expect(failure).toBeInstanceOf(Error);
  expect(failure).toMatchObject({ name: 'E2EError', message: 'why', cause, details: { at: 1 } });
  expect([failure, { code: 'DECRYPTION_FAILED' }].map(getE2EErrorCode)).toEqual(['DECRYPTION_FAILED', 'DECRYPTION_FAILED']);
  // None of these gives a code: `ENOENT` and 5 are not on the list, and a bare string is no
  // object, even when it spells a code.
  const others = [
    new E2EError('why'),
    Object.assign(new Error(), { code: 'ENOENT' }),
    { code: 5 },
    'DECRYPTION_FAILED',
    7,
    null,
    undefined,
  ];
  expect(others.map(getE2EErrorCode)).toEqual(others.map(() => undefined));
  expect(Object.keys(E2EErrorCode)).toHaveLength(40);
});

test('a group message waits for its key after six failures and no other', () => {
  // The check goes by prefix, so a new code that starts with `GROUP_` would turn up here.
  const waiting = Object.values(E2EErrorCode).filter((code) => isRecoverableGroupDecryptError({ code }));
  expect(waiting).toEqual([
    'GROUP_SENDER_KEY_MISSING',
    'GROUP_SENDER_KEY_MISMATCH',
    'GROUP_INVALID_SIGNATURE',
    'GROUP_MESSAGE_KEY_EXPIRED',
    'GROUP_TOO_MANY_SKIPPED_MESSAGES',
    'GROUP_DECRYPT_AUTH_FAILED',
  ]);
});
