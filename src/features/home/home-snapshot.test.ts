import { expect, test, vi } from 'vitest';
import type { ConversationWithNotifications } from './home-conversations';
import { keepHomeSnapshot, readHomeSnapshot } from './home-snapshot';

vi.mock('@/platform/storage/fast-store', () => {
  const kept = new Map<string, string>();
  return { openFastStore: () => ({ write: (key: string, text: string) => kept.set(key, text), read: (key: string) => kept.get(key) }) };
});

test('a chat that opens from the kept list can be left: its people have their places’ ids', () => {
  const chat = { id: 'c', type: 'group', participants: [{ id: 'place', userId: 'me', status: 'active' }] };
  keepHomeSnapshot('me', [chat as unknown as ConversationWithNotifications], new Map(), {});
  expect(readHomeSnapshot('me')?.items[0]?.participants).toMatchObject([{ id: 'place', userId: 'me', status: 'active' }]);
});
