/*
 * Checks the window of messages held while somebody scrolls through a conversation. A thousand
 * numbered messages stand in for the stored rows, and the tests cut pages out of them by number.
 * The first test carries one window through a whole journey, so each of its steps starts from what
 * the one before has left; the others try single operations.
 */
import { expect, it } from 'vitest';
import type { ChatMessage } from './chat-message';
import { addArrivals, addNewer, addNewest, type MessageWindow, MOST_HELD, placeAround, shorten, shownMessages } from './message-window';

// Three at a time are written at the same moment.
const all = Array.from(
  { length: 1000 },
  (_, n) =>
    ({
      id: `m${String(n).padStart(4, '0')}`,
      senderId: 'mara',
      conversationId: 'c',
      createdAt: new Date(1_700_000_000_000 + Math.floor(n / 3) * 1000).toISOString(),
    }) as ChatMessage,
).reverse();
/**
 * The list is newest first, so number 999 is at index 0 and number 970 at index 29.
 */
const at = (n: number) => all.length - 1 - n;
/** From the newer message to the older one. */
const between = (newer: number, older: number) => all.slice(at(newer), at(older) + 1);
const numbers = ({ messages, end }: MessageWindow) => shownMessages(messages, end).map(({ id }) => Number(id.slice(1)));
/**
 * Each number must be one below its newer neighbour, as in 990, 989, 988.
 */
const isUnbroken = (window: MessageWindow) => numbers(window).every((n, index, list) => !index || list[index - 1] === n + 1);

it('a reader goes far back, to a message and forth again without a gap, and what comes in waits out of sight', () => {
  let window: MessageWindow = { messages: between(989, 970), end: null };
  for (let oldest = 970; oldest > 300; oldest -= 40) {
    window = shorten(window, 'atOldest');
    window = { ...window, messages: [...window.messages, ...between(oldest - 1, oldest - 40)] };
    // The window is shortened before a page is added, so it may exceed the limit by that one page
    // of 40.
    expect(window.messages.length).toBeLessThanOrEqual(MOST_HELD + 40);
  }
  // Two are received meanwhile, and the reader stays where they are.
  const before = numbers(window);
  // The window has an end by now, and what is newer than it stays hidden.
  window = { ...window, messages: [...between(999, 998), ...window.messages] };
  expect(numbers(window)).toEqual(before);

  // The page runs from 120 to 80, so m0100 is at index 20. That isn't below half of 40, so newer
  // messages may exist and the window gets an end at 120.
  window = placeAround(window, between(120, 80), 'm0100', 40);
  expect([numbers(window)[0], isUnbroken(window)]).toEqual([120, true]);

  // Goes from 120 in steps of 40 up to 960. The next page has just 39 messages, which marks it as
  // the last and clears the end.
  while (window.end) {
    window = shorten(window, 'atNewest');
    const newest = numbers(window)[0] ?? 0;
    const last = Math.min(newest + 40, 999);
    window = addNewer(window, between(last, newest + 1), last - newest < 40);
    expect(isUnbroken(window)).toBe(true);
  }
  expect(numbers(window)[0]).toBe(999);
});

it('the newest messages take the place of older ones, between which some may be missing', () => {
  const newest = between(999, 980);
  const open = (messages: ChatMessage[], end: MessageWindow['end'] = null) => addNewest({ messages, end }, newest);
  expect(open([]).messages).toEqual(newest);
  expect(open(between(999, 970)).messages).toEqual(newest);
  expect(open([...between(999, 990), ...between(500, 490)]).messages).toEqual(newest);
  // Number 979 is missing between the held messages and the page, so all the held ones are dropped
  // rather than shown beside a gap.
  expect(open(between(978, 960)).messages).toEqual(newest);
  expect(open(between(999, 960), all[at(990)])).toEqual({ messages: newest, end: null });
  expect(addNewest({ messages: between(5, 0), end: null }, []).messages).toEqual(between(5, 0));
});

it('a message among the newest is reached without leaving them', () => {
  // Here m0990 is at index 8, below 20, so the page counts as reaching the newest. The held 999 is
  // newer than the page and stays.
  const window = placeAround({ messages: between(999, 999), end: null }, between(998, 970), 'm0990', 40);
  expect([window.end, numbers(window)[0], isUnbroken(window)]).toEqual([null, 999, true]);
});

it('what comes late stands in its place, and never below a gap', () => {
  const held = between(999, 980).filter((message) => message !== all[at(990)]);
  const late = [all[at(990)], all[at(500)]] as ChatMessage[];
  // Number 990 fills its hole, while 500 is older than 980, the oldest held, and stays out.
  expect(addArrivals(held, late, true)).toEqual(between(999, 980));
  const whole = between(10, 5);
  expect(addArrivals(whole, between(4, 0), false)).toEqual(between(10, 0));
  expect(addArrivals([], late, true)).toEqual(late);
});
