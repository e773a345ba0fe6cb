import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { HomeSearch } from './home-search';
import type { MessageWithRelations } from './messages/message-reader';
import type { ConversationHit } from './search/conversation-search';
import { computeMatchStrength, getOrderedSectionsByRelevance } from './search/match-strength';
import type { MessageHit } from './search/message-search';

const text = 'Team standup notes';
it.each([
  ['team', text, [4, 1, 0]],
  ['tea', text, [3, 1, 0]],
  ['notes team', text, [2, 1, 0]],
  ['eam', text, [1, 1, 1]],
  ['stand xyz', text, [2, 0.5, 5]],
  ['xyz', text, [0, 0, Number.MAX_SAFE_INTEGER]],
  ['élan', 'élan vital', [3, 1, 0]],
  ['a.b (', 'see a.b (', [2, 0.5, 4]],
] as const)('grades %s in %s', (query, given, [tier, tokenCoverage, firstIndex]) =>
  expect(computeMatchStrength(query, given)).toEqual({ tier, tokenCoverage, firstIndex }),
);

it('shows the section with the better match first, conversations when both are as good', () => {
  expect(getOrderedSectionsByRelevance('team', ['teamwork'], ['the team'])).toEqual(['messages', 'conversations']);
  expect(getOrderedSectionsByRelevance('team', ['team'], ['team'])).toEqual(['conversations', 'messages']);
  expect(getOrderedSectionsByRelevance('team', [], ['x'])).toEqual(['messages']);
  expect(getOrderedSectionsByRelevance('team', [], [])).toEqual([]);
});

describe('the search field', () => {
  /** how long each question takes to be answered */
  const times: Record<string, number> = { slow: 1000 };
  const answered = async (query: string) => new Promise((done) => setTimeout(done, times[query] ?? 0));
  const asked: string[] = [];
  const conversationsRepo = {
    async searchConversations(query: string) {
      asked.push(query);
      await answered(query);
      return ['c1', 'c2'].map((id) => ({ id, name: query })) as ConversationHit[];
    },
  };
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
    expect(shown()).toEqual([false, [], []]);
    await vi.advanceTimersByTimeAsync(200);
    expect([asked, ...shown()]).toEqual([['abc'], true, ['abc', 'abc'], ['m2', 'm1']]);
    search.scope = { ...search.scope, allowedConversationIds: ['c1'] };
    search.handleSearch('d');
    await vi.advanceTimersByTimeAsync(400);
    expect(shown()).toEqual([true, ['d'], ['m1']]);
  });

  it.each([
    ['a newer question', () => search.handleSearch('quick'), [true, ['quick', 'quick'], ['m2', 'm1']]],
    ['emptying the field', () => search.handleSearch(' '), [false, [], []]],
    ['leaving the search', () => search.clearSearch(), [false, [], []]],
  ])('never shows a late answer after %s', async (_, next, expected) => {
    search.handleSearch('slow');
    await vi.advanceTimersByTimeAsync(400);
    next();
    await vi.advanceTimersByTimeAsync(5000);
    expect(shown()).toEqual(expected);
  });
});
