/*
 * Checks under which filters isListed shows a conversation, for combinations of type, the member's
 * status and the archive mark. Each row is tried against all five filters at once, so a filter
 * that wrongly matches fails it too.
 */
import { expect, it } from 'vitest';
import type { ChatConversation } from './chat-message';
import { isListed } from './is-listed';

/**
 * joinedAt is left undefined, not null, so the 'left' rows count as once joined and stay in the
 * archive.
 */
const conversation = (type: string, status: string, isArchived?: boolean) =>
  ({
    id: 'c',
    type,
    participants: [
      { userId: 'me', status, isArchived },
      { userId: 'bo', userAlias: 'Bo' },
    ],
  }) as unknown as ChatConversation;

it.each([
  ['group', 'active', undefined, 'active all with-archive'],
  ['group', 'active', true, 'archived all with-archive'],
  ['direct', 'pending', undefined, 'active pending all with-archive'],
  ['group', 'pending', undefined, 'active pending all with-archive'],
  ['group', 'left', undefined, 'archived with-archive'],
  ['direct', 'left', undefined, 'archived with-archive'],
])('a %s whose member is %s (archived: %s) is listed under "%s"', (type, status, isArchived, filters) => {
  // The filters that match keep this array's order, so the expected texts must list them in the
  // same one.
  const found = ['active', 'archived', 'pending', 'all', 'with-archive'].filter((filter) =>
    isListed(conversation(type, status, isArchived), 'me', filter),
  );
  expect(found.join(' ')).toBe(filters);
  expect(isListed(conversation(type, status, isArchived), 'stranger', 'all')).toBe(false);
});
