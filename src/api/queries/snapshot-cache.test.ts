/*
 * Checks which conversation snapshots survive capacity, age and a restart, with the clock mocked
 * where time matters. The tests build their caches over one shared store, emptied after each test,
 * so a second cache finds only what was written there.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { ChatConversation } from '@/chat/chat-message';
import { clock } from '@/platform/basics/clock';
import { openFastStore } from '@/platform/storage/fast-store';
import { createSnapshotCache } from './snapshot-cache';

const KEY = 'conversation-snapshot-cache-v1';
const WEEK = 604_800_000;
const NOW = 1_800_000_000_000;
const conversation = (id: string) => ({ id, name: `Chat ${id}` }) as ChatConversation;
const store = openFastStore('snapshot-test');
const restart = () => createSnapshotCache(() => store);

afterEach(() => {
  vi.restoreAllMocks();
  store.clear();
});

it('keeps the 64 conversations used last, also over a restart', () => {
  const now = vi.spyOn(clock, 'now');
  const cache = restart();
  for (let n = 0; n < 64; n++) {
    // Distinct times give c0 the oldest stamp and c63 the newest.
    now.mockReturnValue(NOW + n);
    cache.setConversationSnapshot(`c${n}`, conversation(`c${n}`));
  }
  // Reading c0 leaves c1 as the least recently used, so the 65th entry pushes out c1. The read
  // itself doesn't call write; the set that follows stores the new order too.
  cache.getConversationSnapshot('c0');
  cache.setConversationSnapshot('new', conversation('new'));
  for (const after of [cache, restart()]) {
    expect(after.getConversationSnapshot('c1')).toBeNull();
    expect(after.getConversationSnapshot('c0')).toEqual(conversation('c0'));
    expect(after.getConversationSnapshot('new')).toEqual(conversation('new'));
  }
});

it('hands out copies', () => {
  const cache = restart();
  const mine = conversation('c');
  cache.setConversationSnapshot('c', mine);
  // Neither a change to the object after storing it nor one to the object handed out may reach the
  // cache.
  mine.name = 'changed';
  const first = cache.getConversationSnapshot('c');
  if (first) first.name = 'changed too';
  expect(cache.getConversationSnapshot('c')?.name).toBe('Chat c');
});

// The age limit is inclusive: exactly 604,800,000 ms still counts, one more doesn't.
it.each([
  ['a week old', { version: 1, entries: [['c', { conversation: conversation('c'), updatedAt: NOW - WEEK }]] }, true],
  ['older', { version: 1, entries: [['c', { conversation: conversation('c'), updatedAt: NOW - WEEK - 1 }]] }, false],
  ['of another version', { version: 2, entries: [['c', { conversation: conversation('c'), updatedAt: NOW }]] }, false],
  ['without a conversation', { version: 1, entries: [['c', { updatedAt: NOW }], 'c', null] }, false],
  ['something else altogether', 'not json', false],
])('reads what it stored: %s', (_, stored, isFound) => {
  vi.spyOn(clock, 'now').mockReturnValue(NOW);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  store.write(KEY, typeof stored === 'string' ? stored : JSON.stringify(stored));
  const cache = restart();
  expect(cache.getConversationSnapshot('c') !== null).toBe(isFound);
  // Whatever the store held before, a new entry must still be stored and found after a restart.
  cache.setConversationSnapshot('d', conversation('d'));
  expect(restart().getConversationSnapshot('d')).toEqual(conversation('d'));
});
