/*
 * Holds the app's colours as pairs, light first and dark second, and flattens them into one string
 * per name for a requested scheme. The table is the single source: the token type takes its names
 * from the keys, so a new entry shows up in the type and in the result without further edits.
 */
import type { Shade } from './palette';

/** The colours in which the app's own components differ from the kit. Offered as a whole, also those without a reader. @public */
const tokens = {
  color: ['#FFFFFF', '#000000'],
  fill_primary: ['#FFFFFFFF', '#000000FF'],
  fill_secondary: ['#FBFBFDFF', '#161617FF'],
  fill_secondary_b: ['#FBFBFDB2', '#161617B2'],
  fill_secondary_alt: ['#FBFBFDFF', '#141414FF'],
  fill_tertiary: ['#F6F6F6', '#1D1D1FFF'],
  fill_tertiary_alt: ['#F5F5F7B2', '#1D1D1FB2'],
  fill_quaternary: ['#E8E8EDFF', '#333436FF'],
  fill_quaternary_alt: ['#E8E8EDB2', '#333436B2'],
  fill_surface: ['#EFF0F0', '#070708'],
  figure_gray: ['#1D1D1FFF', '#F5F5F7FF'],
  border_primary: ['#D2D2D729', '#42424529'],
  border_secondary: ['#D2D2D7FF', '#424245FF'],
  card_background: ['#FFFFFF', '#1C1C1E'],
  figure_secondary: ['#86878BFF', '#6E6F73FF'],
  figure_tertiary: ['#D2D3D7FF', '#424345FF'],
  figure_quaternary: ['#E8E9EDFF', '#333436FF'],
  primary_white: ['#FFFFFF', '#FFFFFFFF'],
  soft_red: ['#FF6969FF', '#FF6E6EFF'],
  soft_green: ['#6DDE8DFF', '#70E08EFF'],
  soft_blue: ['#64B5F6FF', '#7FC7FFFF'],
  primary_black: ['#000000FF', '#000000FF'],
  primary_red: ['#FF0000FF', '#FF453AFF'],
  primary_green: ['#34C759FF', '#32D74BFF'],
  primary_blue: ['#007AFFFF', '#0A84FFFF'],
  primary_orange: ['#FF9500FF', '#FF9F0AFF'],
  accents_purple: ['#AF52DEFF', '#BF5AF2FF'],
  accents_pink: ['#FF2D55FF', '#FF375FFF'],
  accents_teal: ['#30D0B0FF', '#40C8B0FF'],
  primary_accent: ['#FF4500FF', '#FF4500CC'],
  primary_accent_2: ['#F94E57FF', '#F94E57E5'],
  primary_accent_blue: ['#1078EF', '#2786F1'],
  overlay_modal: ['rgba(0, 0,0, 0.24)', 'rgba(0, 0,0, 0.7)'],
  fill_message_bubble: ['#DEDFE3', '#252528'],
  fill_message_bubble_accent: ['#D9EBFF', '#2277D8'],
  button_primary: ['#007AFF', '#1190FF'],
  white: ['#FFFFFF', '#FFFFFF'],
} satisfies Record<string, Shade>;

/**
 * `satisfies` on the table checks that each entry is a pair yet keeps the literal key names, which
 * this type needs; a plain Record annotation would widen them to string.
 */
export type AppColorTokens = Record<keyof typeof tokens, string>;

/** The app's own colours in a scheme: dark values for "dark", light ones for anything else. */
export function useAppThemeColors(scheme?: string): AppColorTokens {
  // The index follows the order within a pair. For "dark" it is 1, so `fill_primary` becomes
  // "#000000FF"; undefined or "Dark" gives 0 and "#FFFFFFFF".
  const side = scheme === 'dark' ? 1 : 0;
  // Despite its name this function calls no React hook, so it may run inside a memo or outside a
  // component. It builds a new object on each call, so a caller that needs a stable identity has
  // to keep the result.
  return Object.fromEntries(Object.entries(tokens).map(([name, shade]) => [name, shade[side]])) as AppColorTokens;
}
