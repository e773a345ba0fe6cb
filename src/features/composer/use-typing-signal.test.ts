/*
 * Drives the typing signal with fake timers and records each push with the name of its channel.
 * The store, the signal and the record are shared by all steps, so each check empties the record
 * for the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createChatStore } from '@/chat/store/chat-store';
import { typingSignal } from './use-typing-signal';

const store = createChatStore();
const signal = typingSignal(store);
const told: [string, boolean][] = [];
const open = (name: string | null) =>
  store.getState().setChannel(name ? ({ push: (_: string, { typing }: { typing: boolean }) => told.push([name, typing]) } as never) : null);

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('says once that somebody writes and once that they pause, also after the connection was gone', () => {
  open('first');
  for (let n = 0; n < 4; n++) {
    signal.start();
    vi.advanceTimersByTime(2900);
  }
  // Starts come 2900 ms apart, within the 3000 ms of idling, so no end is told until the 100 ms
  // below complete the pause.
  expect(told.splice(0)).toEqual([['first', true]]);
  vi.advanceTimersByTime(100);
  signal.stop();
  expect(told.splice(0)).toEqual([['first', false]]);

  // Whoever writes a long letter is not forgotten.
  for (let n = 0; n < 10; n++) {
    // Starts fall at 0, 2000 and so on up to 18000 ms. The one at 14000 is the first more than
    // 12000 after the last telling, hence the second true.
    signal.start();
    vi.advanceTimersByTime(2000);
  }
  signal.stop();
  expect(told.splice(0)).toEqual([
    ['first', true],
    ['first', true],
    ['first', false],
  ]);

  signal.start();
  open(null);
  vi.advanceTimersByTime(3000);
  open('second');
  signal.start();
  signal.stop();
  expect(told).toEqual([
    ['first', true],
    ['second', true],
    ['second', false],
  ]);
});
