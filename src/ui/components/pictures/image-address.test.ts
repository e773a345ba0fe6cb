/*
 * Checks how file paths and picture names become addresses.
 */
import { expect, test } from 'vitest';
import { avatarAddress, formatImageAddress } from './image-address';

test('local files are addressed as the image view loads them', () => {
  expect(formatImageAddress('/storage/a b.jpg')).toBe('file:///storage/a b.jpg');
  expect(formatImageAddress('file:///data/a é.jpg')).toBe('file:///data/a%20%C3%A9.jpg');
  expect(formatImageAddress('https://example.org/a b.jpg')).toBe('https://example.org/a b.jpg');
});

test("a picture's name never names another host", () => {
  expect(avatarAddress('people/ada.png', 86)).toBe('/people/ada.png?width=172&optimizer=image');
  // Browsers read a backslash as a slash and drop tabs, so each of these would become
  // "//evil.example/a" if its leading signs were kept.
  for (const name of ['//evil.example/a', '/\\evil.example/a', '\t//evil.example/a', '/\t/evil.example/a'])
    expect(new URL(avatarAddress(name, 32), 'https://mivra.example').host).toBe('mivra.example');
});
