/*
 * Checks that every place inside a joined sign leads back to where it begins, while the text's
 * start, its last letter and its end stay put.
 */
import { expect, it } from 'vitest';
import { signStart } from './sign-start';

it.each([
  ['a family', 'ab👨‍👩‍👧c', 2],
  ['a skin tone', 'ab👍🏽c', 2],
  ['an accent', 'abe\u0301c', 2],
  ['a flag', '🇩🇪🇫🇷c', 4],
])('cuts nowhere in %s', (_, text, begin) => {
  const end = text.length - 1;
  const places = Array.from({ length: end - begin }, (__, at) => signStart(text, begin + at));
  expect(new Set(places)).toEqual(new Set([begin]));
  expect([signStart(text, 0), signStart(text, end), signStart(text, text.length)]).toEqual([0, end, text.length]);
});
