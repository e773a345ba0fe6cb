/*
 * Drives the chat store through its own actions and reads the resulting state back. Before each
 * test a new store gets twenty messages in conversation "c", which the tests of the window, of
 * reactions and of single changes build on. The reaction tests go further, to the database rows
 * and the events sent for others, and the remaining ones cover composers, search hits and changes
 * that must not notify subscribers.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { messageReactions } from '@/data/schema/messages';
import { events } from '@/platform/basics/events';
import type { ChatMessage } from '../chat-message';
import type { ChatState } from './chat-state';
import { type ChatStoreApi, createChatStore } from './chat-store';

/**
 * The minute decides the place in the window. Left out, it is 0, which makes the message older
 * than all twenty that beforeEach adds.
 */
const message = (id: string, minute = 0) =>
  ({ id, conversationId: 'c', senderId: 's', createdAt: `2026-01-01T00:${String(minute).padStart(2, '0')}:00.000Z` }) as ChatMessage;

let store: ChatStoreApi;
/**
 * Read anew at each call, because getState returns a snapshot that later changes don't touch.
 */
const state = () => store.getState();
const ids = () => (state().messages.c ?? []).map(({ id }) => id);

// Added from oldest to newest, minutes 1 to 20, so m20 ends up first and m1 last.
beforeEach(() => {
  store = createChatStore();
  for (let n = 1; n <= 20; n++) state().addMessage('c', message(`m${n}`, n));
});

describe('the window of a conversation', () => {
  // "late" is older than m1 and finds no room in a full window, while "new" pushes m1 out. Once
  // history is loaded the limit rests: h1 makes 21, m20 is already there and isn't doubled,
  // "newer" makes 22. Trimming goes back to 20 and marks the history as not loaded.
  it('keeps the 20 newest, and everything while its reader is further up', () => {
    expect(ids()[0]).toBe('m20');
    state().addMessage('c', message('late'));
    expect(ids()).not.toContain('late');
    state().addMessage('c', message('new', 30));
    expect(ids()).toHaveLength(20);
    expect(ids()).not.toContain('m1');
    state().setHasLoadedHistory('c', true);
    state().setHistoryMessages('c', [message('h1'), message('m20', 20)]);
    state().addMessage('c', message('newer', 31));
    expect(ids()).toHaveLength(22);
    state().trimToRecentMessages('c');
    expect(ids()).toHaveLength(20);
    expect(ids()[0]).toBe('newer');
    expect(state().hasLoadedHistory.c).toBe(false);
  });

  it('stays in order when the server dates a message anew, and takes no other', () => {
    // The helper serves only for its timestamp here. Minute 30 is later than m20, so m3 has to
    // move to the front.
    state().setMessage('c', 'm3', { createdAt: message('', 30).createdAt });
    expect(ids()[0]).toBe('m3');
    const [newest, next] = state().messages.c ?? [];
    if (!newest || !next) throw new Error('the window is empty');
    // Three lists are refused: one in the wrong order, one with the same message twice, one with a
    // message of another conversation. The window must survive each attempt.
    for (const wrong of [[next, newest], [newest, newest], [{ ...newest, conversationId: 'd' }]])
      expect(() => state().setMessages('c', wrong)).toThrow('newest first');
    expect(ids()).toHaveLength(20);
  });

  it('survives an updater that returns nothing', () => {
    const before = ids();
    state().setMessages('c', () => undefined);
    expect(ids()).toEqual(before);
  });
});

it.each<[string, () => void]>([
  ['a message that is there', () => state().addMessage('c', message('m3', 3))],
  ['a history page that is there', () => state().setHistoryMessages('c', [message('m3', 3)])],
  ['the channel that is held', () => state().setChannel(null)],
  ['somebody who is typing already', () => state().addTypingUser('c', 'u', 'Other name')],
  ['a reaction to an unknown message', () => state().addReaction('x', { userId: 'u', emoji: '👍' } as never)],
  ['a step without hits', () => state().nextSearchResult()],
])('%s wakes nobody', (_, act) => {
  // Done before subscribing, so that "u" is already typing for the row that needs it and this
  // change isn't counted. The channel row relies on the initial channel being null.
  state().addTypingUser('c', 'u');
  const woken = vi.fn();
  store.subscribe(woken);
  act();
  expect(woken).not.toHaveBeenCalled();
});

it('a change of one conversation leaves the others as they are', () => {
  state().addMessage('d', message('d1'));
  const { d } = state().messages;
  // Everything but m20, kept to compare by identity afterwards: an edit may replace only the
  // message it concerns.
  const [, ...rest] = state().messages.c ?? [];
  state().setMessage('c', 'm20', { content: 'edited' });
  expect(state().messages.d).toBe(d);
  const [first, ...others] = state().messages.c ?? [];
  expect(first?.content).toBe('edited');
  expect(others.every((one, n) => one === rest[n])).toBe(true);
});

it('steps through hits in a circle and scrolls to each', () => {
  state().setMessageSearchResults([message('a'), message('b'), message('c')]);
  // The index starts at 0, so one step back wraps round to the last hit, "c". The next step wraps
  // forward to "a", and the third reaches "b".
  const visited = [state().previousSearchResult, state().nextSearchResult, state().nextSearchResult].map((step) => {
    step();
    return state().scrollToMessage;
  });
  expect(visited).toEqual(['c', 'a', 'b']);
});

describe('composers', () => {
  it('each composer has a text and attachments of its own; clearing one leaves the others', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const media = [{ id: '1' }, { id: '2' }] as never[];
    for (const key of ['c1', 'c2', 'new_share']) {
      state().setComposerText(key, key);
      state().addComposerMedia(key, media);
    }
    // The malformed key is refused, so no text may appear under it below.
    state().setComposerText('no key!', 'x');
    state().clearComposerState('c2');
    state().removeComposerMediaItem('c1', '1');
    expect(state().composerTexts).toEqual({ c1: 'c1', new_share: 'new_share' });
    expect(state().getComposerMedia('c1')).toEqual([{ id: '2' }]);
    // Compared by identity: a cleared composer and an empty key must both give the one shared
    // empty array, or readers would be drawn anew for nothing.
    expect(state().getComposerMedia('c2')).toBe(state().getComposerMedia(''));
  });
});

describe('reactions', () => {
  it('the second tap takes back the first, however fast, on the device, on screen and for the others', async () => {
    const { db } = getPowerSyncInstance();
    const told = vi.fn<(reaction: { event: string; reaction: object; conversationId: string }) => void>();
    events.on('ownReaction', told);
    state().setUser({ id: 'me', alias: 'mara' } as ChatState['user']);
    const shown = () => state().messages.c?.[0]?.reactions?.map(({ userName, emoji }) => `${userName} ${emoji}`);

    await state().toggleReaction('m20', '👍', 'c');
    expect(shown()).toEqual(['mara 👍']);
    const [row] = await db.select().from(messageReactions);
    expect(told).toHaveBeenLastCalledWith({ userId: 'me', conversationId: 'c', event: 'reaction:add', reaction: row });

    // Three taps without waiting for one another. The reaction is there already, so they remove,
    // add and remove it; with the first tap that makes four events and leaves no row.
    await Promise.all([1, 2, 3].map(() => state().toggleReaction('m20', '👍', 'c')));
    expect(shown()).toEqual([]);
    expect(await db.select().from(messageReactions)).toEqual([]);
    expect(told.mock.calls.map(([{ event }]) => event)).toEqual(['reaction:add', 'reaction:remove', 'reaction:add', 'reaction:remove']);

    // After a restart, while the rows of the conversation are still to be read.
    await state().toggleReaction('m20', '👍', 'c');
    // The screen no longer knows of the reaction, but its row is still stored. The next tap has to
    // find that row and delete it rather than add a second one.
    state().setMessages('c', []);
    await state().toggleReaction('m20', '👍', 'c');
    expect(await db.select().from(messageReactions)).toEqual([]);
  });
});

it('a search goes on with what is left of its hits, and a newer one keeps all of its own', () => {
  const place = () => [state().messageSearchResults?.map(({ id }) => id), state().messageSearchIndex];
  const hits = ['a', 'b', 'c'].map((id) => ({ id }));
  state().setMessageSearchResults(hits);
  // Two steps from index 0 lead to "c".
  for (let step = 0; step < 2; step++) state().nextSearchResult();
  // Nothing to drop, so the very same array has to stay.
  state().dropSearchResults(hits, new Set());
  expect(state().messageSearchResults).toBe(hits);
  // With "a" and "c" gone only "b" is left, and the index 2 has to come back to 0.
  state().dropSearchResults(hits, new Set(['a', 'c']));
  expect(place()).toEqual([['b'], 0]);
  // The store now holds a different list than hits, so a drop meant for the old search changes
  // nothing.
  state().dropSearchResults(hits, new Set(['b']));
  expect(place()).toEqual([['b'], 0]);
  // Dropping the last hit ends the search: the results become null, which place shows as
  // undefined.
  state().dropSearchResults(state().messageSearchResults, new Set(['b']));
  expect(place()).toEqual([undefined, 0]);
});
