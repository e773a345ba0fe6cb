/*
 * Checks the calendar's day arithmetic on plain strings, with the cases where months differ in
 * length or a year ends.
 */
import { expect, test } from 'vitest';
import { addMonths, formatDay, weeksOf } from './calendar';

// The first two rows cut the date to the shorter month; the next two cross a year in either
// direction.
test.each([
  ['2024-03-31', -1, '2024-02-29'],
  ['2023-01-31', 1, '2023-02-28'],
  ['2024-12-15', 1, '2025-01-15'],
  ['2024-01-15', -1, '2023-12-15'],
  ['2024-02-29', -1200, '1924-02-29'],
])('%s and %i months is %s', (day, months, expected) => {
  expect(addMonths(day, months)).toBe(expected);
});

test('a month lies in whole weeks from Sunday on', () => {
  // September 2024 begins on a Sunday, so no empty places come before the 1st.
  const weeks = weeksOf('2024-09');
  expect(weeks.every((week) => week.length === 7)).toBe(true);
  expect(weeks[0]?.[0]).toBe('2024-09-01');
  expect(weeks.at(-1)).toEqual(['2024-09-29', '2024-09-30', null, null, null, null, null]);
  expect(weeksOf('2024-02').flat().filter(Boolean)).toHaveLength(29);
});

// Characters that are no part of the pattern, such as the comma and the dots, stay as they are.
test('a day is written by a pattern', () => {
  expect(formatDay('2024-03-05', 'MMMM YYYY, DD.MM.')).toBe('March 2024, 05.03.');
});
