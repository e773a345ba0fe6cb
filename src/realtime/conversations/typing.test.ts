/*
 * Runs showTyping against a real chat store with fake timers, so the twenty seconds of silence
 * pass at once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createChatStore } from '@/chat/store/chat-store';
import { showTyping } from './typing';

afterEach(() => vi.useRealTimers());

test('who writes is shown until they stop, or are not heard of any more', () => {
  vi.useFakeTimers();
  const store = createChatStore();
  const typing = () => Object.keys(store.getState().typingUsers.chat ?? {});
  const hear = (userId: string, isTyping: boolean) => showTyping(store, 'chat', userId, { typing: isTyping });
  hear('mara', true);
  hear('jonas', true);
  hear('jonas', false);
  expect(typing()).toEqual(['mara']);
  // Mara's second event at 15 s replaces her timer, so she is still shown at 30 s and goes at 35
  // s.
  vi.advanceTimersByTime(15_000);
  hear('mara', true);
  vi.advanceTimersByTime(15_000);
  expect(typing()).toEqual(['mara']);
  vi.advanceTimersByTime(5000);
  expect(typing()).toEqual([]);
});
