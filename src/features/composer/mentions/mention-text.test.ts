import { expect, test } from 'vitest';
import { deleteBefore, insertAt, keywordAt, mention, mentionByName, piecesOf, readable, typed, type Written } from './mention-text';

const anna = { id: 'u1', name: 'anna' };
const HI = 'hi @[anna](u1) you';

test('a text reads with the names of those it mentions, and its links are found', () => {
  const marked = (value: string) => piecesOf(value).flatMap(({ text, mark }) => (mark ? [[mark, text]] : []));
  expect(readable(HI)).toBe('hi @anna you');
  expect(marked(`${HI}, see www.mivra.test/@anna, or https://a.b-c.org.`)).toEqual([
    ['mention', '@anna'],
    ['link', 'www.mivra.test/@anna'],
    ['link', 'https://a.b-c.org'],
  ]);
  expect(marked('mivra.test and anna@mivra.test')).toEqual([]);
});

test('whatever happens at a mention, it is whole or gone', () => {
  const cases: [what: string, result: Written, value: string, cursor: number][] = [
    ['typing behind it', typed(HI, 'hi @anna! you', 8), 'hi @[anna](u1)! you', 9],
    ['typing before it, the same sign', typed(HI, 'hi @@anna you', 3), 'hi @@[anna](u1) you', 4],
    ['the delete key at its end', typed(HI, 'hi @ann you', 8), 'hi  you', 3],
    ['typing into it', typed(HI, 'hi @anXna you', 6), 'hi @anXna you', 7],
    ['cutting from before it into it', typed(HI, 'hinna you', 2), 'hi you', 2],
    ['a long paste over everything', typed(HI, 'x'.repeat(5000), 0), 'x'.repeat(5000), 5000],
    ['an emoji into it', insertAt(HI, 5, '🎉'), 'hi @[anna](u1)🎉 you', 10],
    ['an emoji right before it', insertAt(HI, 3, '🎉'), 'hi 🎉@[anna](u1) you', 5],
    ['the delete button behind it', deleteBefore(HI, 8), 'hi  you', 3],
    ...['👨‍👩‍👧', '👩🏽‍❤️‍💋‍👨🏿', '🏴󠁧󠁢󠁥󠁮󠁧󠁿', '1️⃣', '🇩🇪', 'é', 'क्षि'].map((sign): [string, Written, string, number] => [
      `the delete button behind ${sign}`,
      deleteBefore(`a🇫🇷${sign}`, 5 + sign.length),
      'a🇫🇷',
      5,
    ]),
    ['the delete button at the start', deleteBefore(HI, 0), HI, 0],
  ];
  for (const [what, result, value, cursor] of cases) expect(result, what).toEqual({ value, cursor });
});

test('the letters after an "@" become the person who is picked', () => {
  for (const [text, keyword] of [
    ['@an', 'an'],
    ['hi @anna li', 'anna li'],
    ['hi @anna li x', ''],
    ['mail@an', ''],
    [`${HI} @b`, 'b'],
    ['@', ''],
  ] as const)
    expect(keywordAt(text, readable(text).length), text).toBe(keyword);
  expect(mention(`${HI} @an, or`, 16, anna)).toEqual({ value: `${HI} @[anna](u1) , or`, cursor: 19 });
});

test('whole names become mentions, but for those in links and in another case', () => {
  const text = `@anna, @Anna, @annabel, ${HI}, https://mivra.test/@anna`;
  const people = [
    { userId: 'u1', userAlias: 'anna' },
    { userId: 'u9', userAlias: 'anna' },
  ];
  expect(mentionByName(text, people)).toBe(`@[anna](u1), @Anna, @annabel, ${HI}, https://mivra.test/@anna`);
});
