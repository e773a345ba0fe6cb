/*
 * Pins down how aliases are brought into one form and compared.
 */
import { expect, it } from 'vitest';
import { isSameAlias, normalizeAlias } from './user-search';

it('aliases are the same with and without "@", in any case; two missing ones are not', () => {
  // Only one "@" is taken off, after the outer spaces; the second and the space behind it stay.
  expect(normalizeAlias(' @@ Mara ')).toBe('@ mara');
  expect(isSameAlias('@Mara', ' mara')).toBe(true);
  expect(isSameAlias('', undefined)).toBe(false);
});
