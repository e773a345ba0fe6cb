import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MessageWithRelations } from '@/data/messages/message-reader';
import type { ConversationHit } from '@/data/search/conversation-search';
import type { MessageHit } from '@/data/search/message-search';
import { HomeSearch } from './use-home-search';

describe('the search field', () => {
  /** how long each question takes to be answered */
  const times: Record<string, number> = { slow: 1000 };
  const answered = async (query: string) => new Promise((done) => setTimeout(done, times[query] ?? 0));
  const asked: string[] = [];
  const conversationsRepo = {
    async searchConversations(query: string) {
      asked.push(query);
      await answered(query);
      // Both hits carry the question as their name, so the results tell which question they
      // answer.
      return ['c1', 'c2'].map((id) => ({ id, name: query })) as ConversationHit[];
    },
  };
  // The search ranks `m2` before `m1`, while the lookup returns them the other way round and
  // doesn't know `gone`. The expected `m2`, `m1` therefore proves that the ranking is kept and the
  // unknown id falls away.
  const messagesRepo = {
    searchMessages: async () => ['m2', 'm1', 'gone'].map((id) => ({ id })) as MessageHit[],
    getMessagesByIds: async () => ['m1', 'm2'].map((id) => ({ id, conversationId: id.replace('m', 'c') })) as MessageWithRelations[],
  };
  let search: HomeSearch;
  const shown = () => {
    const { conversationResults, messageResults, isSearchActive } = search.getState();
    return [isSearchActive, conversationResults.map(({ name }) => name), messageResults.map(({ id }) => id)];
  };

  beforeEach(() => {
    vi.useFakeTimers();
    asked.length = 0;
    search = new HomeSearch();
    search.scope = { conversationsRepo, messagesRepo, userId: 'ada' };
  });
  afterEach(() => void vi.useRealTimers());

  it('asks once the typing pauses and shows the hits in their order', async () => {
    for (const typed of ['a', 'ab', 'abc']) {
      search.handleSearch(typed);
      await vi.advanceTimersByTimeAsync(200);
    }
    // 200 ms after the last letter nothing has been asked; at 400 ms only `abc` has, not `a` or
    // `ab`.
    expect(shown()).toEqual([false, [], []]);
    await vi.advanceTimersByTimeAsync(200);
    expect([asked, ...shown()]).toEqual([['abc'], true, ['abc', 'abc'], ['m2', 'm1']]);
    search.scope = { ...search.scope, allowedConversationIds: ['c1'] };
    search.handleSearch('d');
    await vi.advanceTimersByTimeAsync(400);
    // With only `c1` allowed, its conversation and `m1` remain, as `m2` belongs to `c2`.
    expect(shown()).toEqual([true, ['d'], ['m1']]);
  });

  it('lets go of what was deleted since, and shows what was corrected as it is now', async () => {
    const texts: Record<string, string | null> = { m2: 'two', m1: 'one' };
    // Reads `texts` at each call, so changes made further down act as changes in the database.
    const getMessagesByIds = async (ids: string[]) =>
      ids.filter((id) => id in texts).map((id) => ({ id, content: texts[id] })) as MessageWithRelations[];
    search.scope = { ...search.scope, messagesRepo: { ...messagesRepo, getMessagesByIds } };
    search.handleSearch('word');
    await vi.advanceTimersByTimeAsync(400);
    const found = search.getState().messageResults;
    await search.refresh();
    // The very same array: a refresh that finds nothing new publishes nothing.
    expect(search.getState().messageResults).toBe(found);
    Object.assign(texts, { m2: null, m1: 'won' });
    await search.refresh();
    expect(search.getState().messageResults).toEqual([{ id: 'm1', content: 'won' }]);
    delete texts.m1;
    await search.refresh();
    // Only messages are refreshed; the conversations found stay.
    expect(shown()).toEqual([true, ['word', 'word'], []]);
  });

  it.each([
    ['a newer question', () => search.handleSearch('quick'), [true, ['quick', 'quick'], ['m2', 'm1']]],
    ['emptying the field', () => search.handleSearch(' '), [false, [], []]],
    ['leaving the search', () => search.clearSearch(), [false, [], []]],
  ])('never shows a late answer after %s', async (_, next, expected) => {
    // At 400 ms the slow question has been asked but needs 1000 ms for its answer, so the next
    // step falls while it is under way. The 5000 ms after that outlast both.
    search.handleSearch('slow');
    await vi.advanceTimersByTimeAsync(400);
    next();
    await vi.advanceTimersByTimeAsync(5000);
    expect(shown()).toEqual(expected);
  });
});
