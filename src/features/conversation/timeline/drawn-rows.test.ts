/*
 * Drives the list's own render stack manager without rendering anything; importing `./drawn-rows`
 * for its side effect replaces `sync` on the prototype first. Each `sync` stands for one drawing
 * pass, and the tests look at which views remain.
 */
import { ConsecutiveNumbers } from '@shopify/flash-list/dist/recyclerview/helpers/ConsecutiveNumbers';
import { RenderStackManager } from '@shopify/flash-list/dist/recyclerview/RenderStackManager';
import { expect, it } from 'vitest';
import './drawn-rows';

// In the first case e, f and g are drawn at 1 to 3, then only indexes 0 and 1 exist.
it.each([
  { what: 'whose place is gone', before: { rows: 'defg', drawn: [1, 3] }, after: { rows: 'eg', drawn: [0, 0] } },
  { what: 'whose place is another one’s', before: { rows: 'abc', drawn: [0, 2] }, after: { rows: 'cg', drawn: [1, 1] } },
])('nothing drawn is kept for a row $what', ({ before, after }) => {
  const table = new RenderStackManager(20);
  for (const { rows, drawn } of [before, after]) {
    const [first = 0, last = 0] = drawn;
    table.sync(
      (index) => rows[index] as string,
      () => 'message',
      new ConsecutiveNumbers(first, last),
      rows.length,
    );
  }
  const kept = [...table.getRenderStack().values()];
  expect(kept.map(({ stableId }) => stableId)).toEqual(kept.map(({ index }) => after.rows[index]));
});

it('of the rows that have left the drawn part the nearest stay', () => {
  const table = new RenderStackManager(2);
  // After the last pass 15 to 19 are drawn. The pool holds two more, so 14 and 13, at distances 1
  // and 2, stay while 10 to 12 go.
  for (const [first, last] of [
    [0, 3],
    [10, 19],
    [15, 19],
  ] as const)
    table.sync(String, () => 'message', new ConsecutiveNumbers(first, last), 20);
  const drawn = [...table.getRenderStack().values()].map(({ index }) => index);
  expect(drawn.sort((one, other) => one - other)).toEqual([13, 14, 15, 16, 17, 18, 19]);
});
