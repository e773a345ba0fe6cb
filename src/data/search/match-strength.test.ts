import { expect, it } from 'vitest';
import { computeMatchStrength, getOrderedSectionsByRelevance } from './match-strength';

const text = 'Team standup notes';
it.each([
  ['team', text, [4, 1, 0]],
  ['tea', text, [3, 1, 0]],
  ['notes team', text, [2, 1, 0]],
  ['eam', text, [1, 1, 1]],
  ['stand xyz', text, [2, 0.5, 5]],
  ['xyz', text, [0, 0, Number.MAX_SAFE_INTEGER]],
  ['élan', 'élan vital', [4, 1, 0]],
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
