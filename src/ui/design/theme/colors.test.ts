/*
 * Checks the colour vocabulary as plain data, without rendering. Both schemes are built once and
 * shared by the tests: the first looks at completeness and notation, the second measures the
 * contrast of chosen pairs of text and ground.
 */
import { expect, test } from 'vitest';
import { useAppThemeColors } from './app-colors';
import useThemeColors, { type ThemeColorTokens } from './colors';

const light = useThemeColors('light');
const dark = useThemeColors('dark');

/**
 * Picks the numbers out of an "rgba(...)" text, so "rgba(15, 15, 16, 1)" gives 15, 15, 16 and 1.
 * Hex colours don't fit this reading, so the measured pairs have to be in rgba form.
 */
const channels = (color: string) => (color.match(/[\d.]+/g) ?? []).map(Number) as [number, number, number, number];

/** The contrast between two colours as WCAG counts it, the upper one with what shines through. */
function contrast(upper: string, lower: string) {
  const [under, over] = [channels(lower), channels(upper)];
  const luminance = (color: number[]) =>
    color
      .slice(0, 3)
      .map((value) => value / 255)
      .map((value) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4))
      .reduce((sum, value, at) => sum + value * ([0.2126, 0.7152, 0.0722][at] ?? 0), 0);
  // Mixes the upper colour into the lower by its alpha: black at 0.5 over white gives 127.5 per
  // channel. The lower colour's own alpha is ignored, so it has to be opaque.
  const mixed = over.slice(0, 3).map((value, at) => value * over[3] + (under[at] ?? 0) * (1 - over[3]));
  // Sorting makes the ratio independent of which colour is lighter; white and black give 1.05 /
  // 0.05 = 21 either way.
  const [darker, lighter] = [luminance(mixed), luminance(under)].sort((a, b) => a - b) as [number, number];
  return (lighter + 0.05) / (darker + 0.05);
}

test('each scheme has all 258 colours in a form that every platform reads', () => {
  expect(Object.keys(light)).toHaveLength(258);
  expect(Object.keys(light).filter((name) => light[name as keyof ThemeColorTokens] === dark[name as keyof ThemeColorTokens])).toHaveLength(
    36,
  );
  const form = /^(rgba\((\d{1,3}, ){3}(0|1|0\.\d+)\)|#[0-9A-F]{6})$/;
  expect([...Object.entries(light), ...Object.entries(dark)].filter(([, color]) => !form.test(color))).toEqual([]);
  expect(useThemeColors('Dark')).toEqual(light);
  expect(useAppThemeColors('dark').fill_primary).toBe('#000000FF');
});

test.each([
  ['light', light],
  ['dark', dark],
])('texts can be read in the %s scheme', (_, colors) => {
  const pairs: [keyof ThemeColorTokens, keyof ThemeColorTokens][] = [
    ['text_primary', 'background_primary'],
    ['labels_primary', 'background_grouped_secondary'],
    ['figure_secondary', 'background_primary'],
    ['text_tertiary', 'surface_elevated'],
    ['text_cool', 'surface_cool'],
    ['link', 'surface_elevated'],
    ['labels_primary', 'fill_message_bubble_accent'],
    ['labels_primary', 'bubble_gray'],
  ];
  // This pair is held to the limit in the dark scheme only.
  if (colors === dark) pairs.push(['white', 'bubble_accent']);
  expect(pairs.filter(([text, ground]) => contrast(colors[text], colors[ground]) < 4.5)).toEqual([]);
});
