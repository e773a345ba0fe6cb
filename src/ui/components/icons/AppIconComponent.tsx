/*
 * Turns an icon's name into a drawing by choosing its colour, its path and its size. The sets of
 * names below decide which of the caller's props count for which icon; the others are ignored
 * without notice. The two bubble tails bring their own paths and view box and are handled before
 * the lookup in `iconPaths`.
 */
import { memo } from 'react';
import type { ColorValue } from 'react-native';
import { type ThemeColorTokens, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { iconPaths } from './drawings';

export type AppIconName = keyof typeof iconPaths | keyof typeof tails;
type Props = { name: AppIconName; size?: number; color?: ColorValue; fill?: ColorValue };

// The tails stand at a bubble's lower corner, whose radius is 16.
const TAIL = 18;
const tails = {
  rightBubble: 'M9 0C9 8 11.6 13.4 17 16.8C11 18 5.4 16.8 1 13.9L0 12V0Z',
  leftBubble: 'M9 0C9 8 6.4 13.4 1 16.8C7 18 12.6 16.8 17 13.9L18 12V0Z',
};

/** Every other icon is drawn in `figure_gray`. */
const ownColors: { [Name in AppIconName]?: keyof ThemeColorTokens } = {
  available: 'colors_green',
  idle: 'colors_orange',
  donot_disturb: 'colors_red',
  invisible: 'gray',
  pdf: 'red',
  'message-sending': 'red',
};
/**
 * Drawn at 24 whatever `size` says.
 */
const withFixedSize = new Set<AppIconName>(['playlist', 'plusLarge']);
const withFixedColor = new Set<AppIconName>(['playlist', 'plusLarge', 'leftArrow', 'backArrow']);
/**
 * Only these heed `fill`; for other names it is dropped.
 */
const withFill = new Set<AppIconName>(['playlist', 'plusLarge', 'mute', 'unmute', 'menu']);

/** Draws one of the app's icons; a name without a drawing gives nothing. */
export const AppIconComponent = memo(function AppIconComponent({ name, size = 24, color, fill }: Props) {
  const { colors } = useTheme();
  const own = colors[ownColors[name] ?? 'figure_gray'];
  // An allowed `fill` goes first, then `color` unless the colour is fixed, then the icon's own.
  // Given a red `fill` and a blue `color`, `mute` is red, `check` is blue and `leftArrow` stays
  // `figure_gray`.
  const paint = (withFill.has(name) ? fill : undefined) ?? (withFixedColor.has(name) ? own : (color ?? own));
  if (name === 'rightBubble' || name === 'leftBubble')
    return <Drawing path={tails[name]} width={size} height={size} viewBox={`0 0 ${TAIL} ${TAIL}`} color={paint} />;
  if (!Object.hasOwn(iconPaths, name)) return null;
  const side = withFixedSize.has(name) ? 24 : size;
  return <Drawing path={iconPaths[name]} width={side} height={side} color={paint} />;
});
