/*
 * Checks the Markdown parser and the functions that measure and cut a text. Parsed runs are
 * written back as small tags, so that a whole result can be compared as one string. The last test
 * feeds in long, repetitive texts, where the time limit matters as much as the results.
 */
import { expect, test } from 'vitest';
import { cutText, parseMarkdown, shownLength } from './markdown';

const looks = { isStrong: 'b', isEmphasized: 'i', isStruck: 's', isCode: 'code', isMention: 'at', link: 'a' } as const;
/** Such as "plain <b>strong</b>". */
const shown = (text: string) =>
  parseMarkdown(text)
    .runs.map(({ text, ...run }) => {
      const tags = Object.entries(looks).flatMap(([look, tag]) => (run[look as keyof typeof looks] ? [tag] : []));
      // The first look in `looks` ends up innermost, so the order of that table is part of the
      // expected strings: a soft mention reads `<at><i>…</i></at>`. Each run is wrapped by itself,
      // which is why `**both *of* them**` gives three separate `<b>`.
      return tags.reduce((inner, tag) => `<${tag}>${inner}</${tag}>`, text);
    })
    .join('');

test.each([
  ['a **strong** and *soft* word', 'a <b>strong</b> and <i>soft</i> word'],
  ['**both *of* them**', '<b>both </b><i><b>of</b></i><b> them</b>'],
  ['~~no~~ __yes__', '<s>no</s> <b>yes</b>'],
  ['2 * 3 * 4, a*b, **open', '2 * 3 * 4, a*b, **open'],
  ['snake_case_name _and_ \\*stars\\*', 'snake_case_name <i>and</i> *stars*'],
  ['`a *b*` and ` left', '<code>a *b*</code> and ` left'],
  ['``a ` b`` and `` `c` `` and ```d``', '<code>a ` b</code> and <code>`c`</code> and ```d``'],
  ['*Ask @[Ida *](u1) now*', '<i>Ask </i><at><i>@Ida *</i></at><i> now</i>'],
  ['one<br/>two <b>tag</b> 1 < 2', 'one\ntwo tag 1 < 2'],
  ['See https://mivra.example/a_b_c.', 'See <a>https://mivra.example/a_b_c</a>.'],
  ['(a map: https://a.example/Lake_(North)).', '(a map: <a>https://a.example/Lake_(North)</a>).'],
  ['www.lake.example, or *ida_b@lake.example*.', '<a>www.lake.example</a>, or <a><i>ida_b@lake.example</i></a>.'],
  ['https://[ leads nowhere', 'https://[ leads nowhere'],
  ['[a](https://x.example) # > ---', '[a](<a>https://x.example</a>) # > —'],
  ['"So..." she said -- it\'s (c)', '“So…” she said – it’s ©'],
  ['    code *here*', '<code>code *here*</code>'],
])('%j', (text, expected) => expect(shown(text)).toBe(expected));

test('a text that begins as an entry of a list is one', () => {
  // The blank after the sign is what makes an entry: `-5` has none and stays ordinary text.
  expect([parseMarkdown('- milk').marker, parseMarkdown('12) eggs').marker, parseMarkdown('-5 degrees').marker]).toEqual([
    '•',
    '12)',
    undefined,
  ]);
});

// A line break counts as 4. In the third row 140 letters and the first break reach 144, so the
// second break is dropped. In the last row the limit falls inside the mention, which is then kept
// whole.
test.each([
  ['a'.repeat(150), 'a'.repeat(144)],
  ['short', 'short'],
  [`${'a'.repeat(140)}\n\nbbbb`, `${'a'.repeat(140)}\n`],
  // What isn't shown of a mention doesn't count, and none is cut through.
  [`@[Ida](${'u'.repeat(36)}) ${'a'.repeat(150)}`, `@[Ida](${'u'.repeat(36)}) ${'a'.repeat(137)}`],
  [`${'a'.repeat(140)} @[Ida Berg](u1) and more`, `${'a'.repeat(140)} @[Ida Berg](u1)`],
])('%j is cut to 144 letters', (text, cut) => expect(cutText(text, 144)).toBe(cut));

// The raw text has 15 characters. The break adds 3, and the mention loses its id of 2 and its 4
// brackets, which leaves 12.
test('a mention is as long as its name', () => expect(shownLength('Hi @[Ida](u1)!\n')).toBe('Hi @Ida!'.length + 4));

test('a text made to be slow takes no longer than its length', () => {
  // Each text has roughly 100,000 characters. The 440 backtick runs all differ in length, so none
  // finds its end and remembering a failed length never spares a search.
  const hostile = [
    '*a '.repeat(33_000),
    '*a'.repeat(50_000),
    '**a*'.repeat(25_000),
    '<a'.repeat(50_000),
    '`'.repeat(100_001),
    '` `` '.repeat(20_000),
    Array.from({ length: 440 }, (_, at) => '`'.repeat(at + 1)).join(' '),
    'a.'.repeat(50_000),
    'a@'.repeat(50_000),
    '@['.repeat(50_000),
    '["'.repeat(50_000),
  ];
  // Quadratic work on these takes minutes.
  for (const text of hostile) {
    // The parser folds what follows its first few hundred runs into plain text, so the count stays
    // low for any input.
    expect(parseMarkdown(text).runs.length).toBeLessThan(1000);
    expect([shownLength(text) > 0, cutText(text, 144).length < 500]).toEqual([true, true]);
  }
}, 20_000);
