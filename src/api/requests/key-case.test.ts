/*
 * Pins down how keys are renamed in both directions, with the uneven cases included.
 */
import { expect, it } from 'vitest';
import { convertRequestToSnakeCase, convertResponseToCamelCase } from './key-case';

// Each capital gets its own underscore, so userID becomes user_i_d. The Date passes through whole.
it('renames the keys of what goes to the server, at every depth, and leaves values alone', () => {
  const startedAt = new Date(0);
  const request = { signedPreKey: [{ keyId: 1 }], mutedUntil: 'isMuted', startedAt, userID: null, plain: true };
  expect(convertRequestToSnakeCase(request)).toEqual({
    signed_pre_key: [{ key_id: 1 }],
    muted_until: 'isMuted',
    started_at: startedAt,
    user_i_d: null,
    plain: true,
  });
  expect(request.signedPreKey).toEqual([{ keyId: 1 }]);
});

it('renames the keys of what comes from the server', () => {
  // Keys are lower-cased first, so mutedUntil loses its capital. The underscore in size_2x stays
  // because a digit follows it.
  const answer = [{ device_id: 'a', HAS_MORE: [[{ group_epoch: 2 }]], _id: 1, size_2x: 3, mutedUntil: 4 }];
  expect(convertResponseToCamelCase(answer)).toEqual([{ deviceId: 'a', hasMore: [[{ groupEpoch: 2 }]], Id: 1, size_2x: 3, muteduntil: 4 }]);
});
