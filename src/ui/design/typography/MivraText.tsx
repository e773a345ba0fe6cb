/*
 * Draws text in the app theme's colours, with font families named outright in a table of variants.
 * Boolean props pick variants: chosenVariants takes them out of the props, and what remains goes
 * to Text. The style is a stack in which later entries win: colour and spacing from the props, the
 * one-line rule, the chosen variants, then the caller's style.
 */
import { memo } from 'react';
import { type ColorValue, Text, type TextProps } from 'react-native';
import { useAppTheme } from '../theme/app-theme';
import { drawable } from './drawable';
import { ONE_LINE } from './one-line';
import { chosenVariants, useFontDivisor } from './variants';

/**
 * Nominal numbers, divided by the font divisor before use. With a font scale of 1, Body's 17 over
 * 24 stays so on iOS and becomes about 15.5 over 21.8 elsewhere.
 */
type Variant = { fontFamily: string; size: number; line: number };

/** In the order in which they are laid over one another. */
const variants = {
  LargeTitle: { fontFamily: 'Quelt-Regular', size: 34, line: 41 },
  LargeTitle_medium: { fontFamily: 'Quelt-Medium', size: 34, line: 41 },
  LargeTitle_strong: { fontFamily: 'Quelt-Bold', size: 34, line: 41 },
  Title1: { fontFamily: 'Quelt-Regular', size: 28, line: 34 },
  Title1_medium: { fontFamily: 'Quelt-Medium', size: 28, line: 34 },
  Title1_strong: { fontFamily: 'Quelt-Bold', size: 28, line: 34 },
  Title2: { fontFamily: 'Quelt-Regular', size: 22, line: 28 },
  Title2_medium: { fontFamily: 'Quelt-Medium', size: 22, line: 28 },
  Title2_strong: { fontFamily: 'Quelt-Bold', size: 22, line: 25 },
  Title3: { fontFamily: 'Quelt-Regular', size: 19, line: 24 },
  Title3_medium: { fontFamily: 'Quelt-Medium', size: 19, line: 24 },
  Title3_strong: { fontFamily: 'Quelt-Bold', size: 19, line: 24 },
  Headline: { fontFamily: 'Quelt-Regular', size: 18, line: 22 },
  Headline_medium: { fontFamily: 'Quelt-Medium', size: 18, line: 22 },
  Headline_strong: { fontFamily: 'Quelt-Bold', size: 18, line: 22 },
  Body: { fontFamily: 'Quelt-Regular', size: 17, line: 24 },
  Body_strong: { fontFamily: 'Quelt-Medium', size: 17, line: 24 },
  Callout: { fontFamily: 'Quelt-Regular', size: 15, line: 21 },
  Callout_strong: { fontFamily: 'Quelt-Medium', size: 15, line: 21 },
  Subhead: { fontFamily: 'Quelt-Regular', size: 14, line: 19 },
  Subhead_strong: { fontFamily: 'Quelt-Medium', size: 14, line: 19 },
  Footnote: { fontFamily: 'Quelt-Regular', size: 12, line: 16 },
  Footnote_strong: { fontFamily: 'Quelt-Medium', size: 12, line: 16 },
  Caption1: { fontFamily: 'Quelt-Regular', size: 11, line: 14 },
  Caption1_strong: { fontFamily: 'Quelt-Medium', size: 11, line: 14 },
  Caption2: { fontFamily: 'Quelt-Regular', size: 10, line: 12 },
  Caption2_strong: { fontFamily: 'Quelt-Medium', size: 10, line: 12 },
} as const satisfies Record<string, Variant>;

/**
 * Several flags may be set at once, and the table's order decides between them, not the order of
 * the props: Body with Headline_strong gives Body, which stands further down.
 */
export type MivraTextProps = TextProps & {
  /**
   * Null and undefined both mean the theme's colour.
   */
  color?: ColorValue | null;
  letterSpacing?: number;
  marginLeft?: number;
} & { [flag in keyof typeof variants]?: boolean };

/** The app's own text, with a smaller scale than the kit's. It needs no font map. */
export const MivraText = memo(function MivraText({ color, letterSpacing, marginLeft, style, ...others }: MivraTextProps) {
  const { colors: appColors } = useAppTheme();
  // Subscribes to the font scale, so a change of it redraws the text although memo sees the same
  // props.
  const divisor = useFontDivisor();
  // A flag set to false chooses nothing but is still kept from Text.
  const [chosen, rest] = chosenVariants<Variant, TextProps>(variants, others);
  return (
    <Text
      {...rest}
      style={[
        { color: color ?? appColors.figure_secondary, letterSpacing, marginLeft },
        rest.numberOfLines === 1 && ONE_LINE,
        ...chosen.map(({ fontFamily, size, line }) => ({
          fontFamily,
          fontSize: size / divisor,
          lineHeight: line / divisor,
          fontStyle: 'normal' as const,
        })),
        style,
      ]}
    >
      {drawable(rest.children, rest.numberOfLines)}
    </Text>
  );
});
