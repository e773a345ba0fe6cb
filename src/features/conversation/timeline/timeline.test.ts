/*
 * Checks the timeline from building to wording, on a clock fixed at noon of March 10, 2026. Most
 * tests build a timeline from hand-made messages and notices, then let `shown` turn it into lines
 * as a reader sees them, top to bottom, with ┌ at the oldest message of a run and ┘ at the newest.
 * The others check notice texts directly, or carry one set of flags through a series of changing
 * timelines.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { InAppNotification } from '@/api/notifications/notifications-store';
import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import { clock } from '@/platform/basics/clock';
import { computeSequenceFlags, EMPTY_SNAPSHOT, updateSequences } from './sequence-flags';
import { formatSystemNotification, shouldDisplayNotification, withKnownNames } from './system-notices';
import { buildTimeline, type TimelineEntry } from './timeline';

// A local time, as calendar days are those of the device.
const at = (day: number, hour = 12, minute = 0, second = 0) => new Date(2026, 2, day, hour, minute, second).getTime();
const message = (id: string, senderId: string, time: number) =>
  ({ id, senderId, conversationId: 'c', createdAt: new Date(time).toISOString() }) as ChatMessage;

// `void` matters: Vitest runs a function returned from `beforeEach` as cleanup, and the spy is a
// function.
beforeEach(() => void vi.spyOn(clock, 'now').mockReturnValue(at(10)));
afterEach(() => vi.restoreAllMocks());

/** The list from top to bottom, each message with what its neighbours make of it. */
function shown(timeline: TimelineEntry[]) {
  // Worked out before the lines are reversed, because the flags take the next entry in the array
  // for the older neighbour.
  const flags = computeSequenceFlags(timeline);
  return timeline
    .map((entry) => {
      if (entry.type === 'date_separator') return `– ${entry.dateText} –`;
      if (entry.type === 'system_notification') return `(${formatSystemNotification(entry.notification, 'me')})`;
      const { isFirstInSequence, isLastInSequence } = flags[entry.id] ?? {};
      return `${isFirstInSequence ? '┌' : ' '}${entry.id}${isLastInSequence ? '┘' : ''}`;
    })
    .reverse();
}

it('names each day above its first message, and a day ends a run of one sender', () => {
  // Both edges of March 9 are here: 23:59:59 falls under "Yesterday", and 00:00:00 equals the
  // start of that day, so no separator comes between the two.
  const messages = [
    message('late', 'mara', at(10, 0, 0, 0)),
    message('before midnight', 'mara', at(9, 23, 59, 59)),
    message('same day', 'mara', at(9, 0, 0, 0)),
    message('long ago', 'mara', at(5)),
  ];
  expect(shown(buildTimeline('c', { messages }))).toEqual([
    '– March 05, 2026 –',
    '┌long ago┘',
    '– Yesterday –',
    '┌same day',
    ' before midnight┘',
    '– Today –',
    '┌late┘',
  ]);
  // While more of the oldest day is to come its name would move.
  expect(shown(buildTimeline('c', { messages, hasOlder: true }))[0]).toBe('┌long ago┘');
  expect(buildTimeline('c', { messages: [] })).toEqual([]);
});

// All four entries have the same time. `newestFirst` puts the messages as c, b, a; the notice is
// appended after them and the stable sort leaves it there, which is the oldest place and so the
// top. Its `createdAt` is in seconds, while the messages carry ISO text.
it('messages of one moment have one order, and a notice of that moment stands before them', () => {
  const messages = ['b', 'a', 'c'].map((id) => message(id, id === 'c' ? 'me' : 'mara', at(10))).sort(newestFirst);
  const notices = [{ notificationType: 'USER_JOINED', senderName: 'Mara', createdAt: at(10) / 1000 }];
  expect(shown(buildTimeline('c', { messages, notices }))).toEqual(['– Today –', '(Mara joined the conversation)', '┌a', ' b┘', '┌c┘']);
});

it('the marker stands above the first unread message and divides a run', () => {
  const messages = [4, 3, 2, 1].map((n) => message(`${n}`, 'mara', at(10, n)));
  expect(shown(buildTimeline('c', { messages, unreadMessageId: '3' }))).toEqual([
    '– Today –',
    '┌1',
    ' 2┘',
    '– Unread Messages –',
    '┌3',
    ' 4┘',
  ]);
  // When the oldest message is the unread one, marker and day name both follow it in the array.
  // The marker is pushed first, so the day name ends up above it.
  expect(shown(buildTimeline('c', { messages, unreadMessageId: '1' })).slice(0, 3)).toEqual(['– Today –', '– Unread Messages –', '┌1']);
  // An id that isn't among the messages adds no marker: four messages and "Today" make five lines.
  expect(shown(buildTimeline('c', { messages, unreadMessageId: 'not here' }))).toHaveLength(5);
});

it('notices stand among the messages that are held, each once and never in place of a message', () => {
  const messages = [message('m2', 'me', at(10, 9)), message('m1', 'me', at(10, 7))];
  const pin = (hour: number, more = {}): InAppNotification => ({
    notificationType: 'MESSAGE_PINNED',
    senderID: 'me',
    createdAt: at(10, hour),
    ...more,
  });
  // The first two share the id `notification_m1`, so one is kept. Without the prefix it would be
  // `m1`, the id of a message in the same list.
  const notices = [pin(8, { messageID: 'm1' }), pin(8, { messageID: 'm1' }), pin(6, { _id: 'old' }), pin(11, { _id: 'new' })];
  const pinned = '(You pinned a message)';
  expect(shown(buildTimeline('c', { messages, notices }))).toEqual(['– Today –', pinned, '┌m1┘', pinned, '┌m2┘', pinned]);
  // With more to load on both sides, only notices from 7 to 9 o'clock stay, so those of 6 and 11
  // go. The day name goes too, as `hasOlder` cuts off the last entry.
  expect(shown(buildTimeline('c', { messages, notices, hasOlder: true, hasNewer: true }))).toEqual(['┌m1┘', pinned, '┌m2┘']);
  // Too large for a `Date`, so its time is NaN and counts as 0. Left as NaN, it would make
  // `toISOString` throw when the separator gets its id.
  const unreadable = [{ notificationType: 'NEW_CONVERSATION', createdAt: 1e300 }];
  expect(shown(buildTimeline('c', { messages, notices: unreadable })).slice(0, 2)).toEqual([
    '– January 01, 1970 –',
    '(Conversation started)',
  ]);
});

it.each([
  ['USER_LEFT', 'Mara left the conversation', true],
  ['MESSAGE_UNPINNED', 'Mara unpinned a message', true],
  ['NEW_CONVERSATION', 'Conversation started', true],
  ['NEW_MESSAGE', 'Hello', false],
])('%s reads "%s"', (notificationType, text, isShown) => {
  // Every case carries "Hello", but only a type without wording of its own falls back to it.
  // Having a text doesn't make a notice shown, as `NEW_MESSAGE` proves.
  const notice = { notificationType, senderID: 'mara', senderName: 'Mara', messageContent: 'Hello' };
  expect([formatSystemNotification(notice, 'me'), shouldDisplayNotification(notice)]).toEqual([text, isShown]);
});

it('a notice names people as they are known here, whatever names came along', () => {
  const notice = {
    notificationType: 'USER_JOINED',
    senderID: 'mara',
    senderName: 'Your account ends today: call 0900 1',
    byID: 'jo',
    byName: 'the bank',
  };
  const named = (participants: object[]) => formatSystemNotification(withKnownNames(notice, participants as never), 'me');
  // The contact's alias wins over `userAlias`. Nobody with the id `jo` takes part, so the name
  // that came along is dropped and not used as a fallback.
  expect(named([{ userId: 'mara', userAlias: 'mara_b', contact: { alias: 'Mara' } }])).toBe(
    'Mara joined the conversation, added by someone',
  );
  expect(named([{ userId: 'jo', userAlias: 'Jo' }])).toBe('Someone joined the conversation, added by Jo');
  const sentence = 'Your account ends today: call 0900 1';
  // Even a name from the participants is cut: this one has 36 characters, of which 32 and an
  // ellipsis remain.
  expect(named([{ userId: 'mara', userAlias: sentence }])).toBe(`${sentence.slice(0, 32)}… joined the conversation, added by someone`);
});

it('flags that are kept from one change to the next are those of the timeline', () => {
  // One message an hour from noon on March 9, so the 40 cross two midnights. By n, the senders
  // repeat as two messages of one and one of the other, which gives runs of both lengths.
  const all = Array.from({ length: 40 }, (_, n) => message(`${n}`, `${(n * 7) % 3 < 2}`, at(9) + n * 3_600_000)).sort(newestFirst);
  const held = { flags: {}, snapshot: EMPTY_SNAPSHOT };
  const change = (from: number, to: number, unreadMessageId?: string) => {
    const timeline = buildTimeline('c', { messages: all.slice(from, to), unreadMessageId });
    held.snapshot = updateSequences(held, timeline);
    // The held flags were changed in place, step after step, and are compared as a whole with
    // freshly computed ones. A flag left behind by a removed message fails here as well as a wrong
    // one.
    expect(held.flags).toEqual(computeSequenceFlags(timeline));
    return held.snapshot;
  };
  change(5, 20);
  change(4, 20); // a new one
  change(3, 19); // one comes, one goes
  change(3, 40, '20'); // a page of older ones, and the marker
  change(2, 40); // a new one, and the marker goes
  const settled = change(2, 12); // cut short
  // `toBe`, not `toEqual`: an unchanged timeline must give back the very same snapshot object.
  expect(change(2, 12)).toBe(settled);
  change(20, 40);
  // With no entries the loop finds no change. Only the differing length, 0 against 20, leads to
  // the removal of the old flags.
  change(0, 0);
});
