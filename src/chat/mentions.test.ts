/*
 * Checks how a text with mentions written as @[name](id) is split into segments, and that hostile
 * input doesn't slow it down.
 */
import { expect, test } from 'vitest';
import { parseMentionsFromText, parseText } from './mentions';

const text = (content: string) => ({ type: 'text', content });
const mention = (name: string, id: string) => ({ type: 'mention', name, id });

// A name runs to the first "](" and may hold brackets, but no line feed; an id runs to the first
// ")". Whatever doesn't complete the pattern stays text, joined to what surrounds it.
test.each([
  ['Hi @[ann ](u1)!', [text('Hi '), mention('ann ', 'u1'), text('!')]],
  ['@[](x)', [mention('', 'x')]],
  ['@[a](b', [text('@[a](b')]],
  ['@[a\nb](c) @[d](e)', [text('@[a\nb](c) '), mention('d', 'e')]],
  ['@[bob] and @[ann](7)', [mention('bob] and @[ann', '7')]],
  ['@[a](b @[c](d)', [mention('a', 'b @[c](d')]],
  ['@[a](1)@[b](2)\u2028@[c', [mention('a', '1'), mention('b', '2'), text('\u2028@[c')]],
  ['', []],
])('%j', (input, segments) => {
  expect(parseText(input)).toEqual(segments);
  for (const { fullMatch, index } of parseMentionsFromText(input).mentions) expect(input.startsWith(fullMatch, index)).toBe(true);
});

test('a text made to be slow takes no longer than its length', () => {
  // About 100,000 characters each, full of openings but without a single ")", so nothing may
  // become a mention.
  const hostile = ['@['.repeat(50_000), '@[\n'.repeat(33_000), '@[a]('.repeat(20_000), `${'@['.repeat(25_000)}${']('.repeat(25_000)}`];
  // Quadratic work on these takes minutes.
  for (const input of hostile) expect(parseText(input)).toEqual([text(input)]);
}, 5_000);
