/*
 * Draws text in the faces that the nearest FontProvider names, so a provider must stand above it.
 * Flags among the props choose rows of the table, and the other props pass to Text. Each chosen
 * row becomes one layer of the style, laid over the props' own colour and spacing and under the
 * caller's style. A layer holds only what its row states, so an earlier one can show through.
 * Strings pass through drawable before they are drawn.
 */
import { memo, type Ref } from 'react';
import { type ColorValue, Text, type TextProps } from 'react-native';
import { useTheme } from '../theme/theme-context';
import { drawable } from './drawable';
import { type FontConfig, useFontConfig } from './font-config';
import { ONE_LINE } from './one-line';
import { chosenVariants, useFontDivisor } from './variants';

/**
 * The face is a key of the font map, not a family name. A missing spacing or slant adds no key to
 * the style, so FootnoteRegular, HeadlineItalic and BodyRegular together give size 13 from
 * Footnote, spacing -0.1 from Body and the slant from Headline. With fixedLine the line height
 * skips the division: at scale 1 outside iOS, Title1_Strong has a size of about 25.5 but keeps its
 * line of 34.
 */
type Variant = { face: keyof FontConfig; size: number; line: number; fixedLine?: true; spacing?: number; slanted?: true };

/** In the order in which they are laid over one another. */
// biome-ignore format: one variant a line
const variants = {
  LargeTitle_Regular: { face: 'regular', size: 34, line: 41, spacing: 0.4 },
  LargeTitle_Emphasized: { face: 'medium', size: 34, line: 41, spacing: 0.4 },
  LargeTitle_Condensed: { face: 'SemiCondensedExtraBold', size: 34, line: 41, spacing: 0.4 },
  Title1_Emphasized: { face: 'medium', size: 28, line: 34, fixedLine: true, spacing: -0.38 },
  Title1_Condensed: { face: 'SemiCondensedExtraBold', size: 28, line: 34, spacing: -0.6 },
  Title1_Regular: { face: 'regular', size: 28, line: 34, spacing: 0.37 },
  Title1_Strong: { face: 'bold', size: 28, line: 34, fixedLine: true, spacing: -0.37 },
  Title2_Regular: { face: 'regular', size: 22, line: 28, spacing: -0.25 },
  Title2_Emphasized: { face: 'medium', size: 22, line: 28, spacing: -0.25 },
  Title2_Strong: { face: 'bold', size: 22, line: 28, spacing: -0.25 },
  Title2_Condensed: { face: 'SemiCondensedExtraBold', size: 22, line: 28, spacing: -0.25 },
  Title3_Regular: { face: 'regular', size: 20, line: 25, spacing: -0.44 },
  Title3_Emphasized: { face: 'medium', size: 20, line: 25, spacing: -0.44 },
  Title3_Condensed: { face: 'SemiCondensedExtraBold', size: 20, line: 25, spacing: -0.44 },
  HeadlineRegular: { face: 'medium', size: 17, line: 22, spacing: -0.23 },
  HeadlineItalic: { face: 'medium', size: 17, line: 22, spacing: -0.23, slanted: true },
  BodyRegular: { face: 'regular', size: 17, line: 22, spacing: -0.1 },
  BodyEmphasized: { face: 'medium', size: 17, line: 22, spacing: -0.1 },
  BodyStrong: { face: 'medium', size: 17, line: 24 },
  BodyItalic: { face: 'regularItalic', size: 17, line: 22, spacing: -0.1, slanted: true },
  BodyEmphasizedItalic: { face: 'medium', size: 17, line: 22, spacing: -0.1, slanted: true },
  CalloutRegular: { face: 'regular', size: 16, line: 21, spacing: -0.07 },
  CalloutEmphasized: { face: 'medium', size: 16, line: 21, spacing: -0.15 },
  CalloutItalic: { face: 'regularItalic', size: 16, line: 21, spacing: 0.07 },
  CalloutEmphasizedItalic: { face: 'medium', size: 16, line: 21, spacing: 0.07, slanted: true },
  SubheadRegular: { face: 'regular', size: 15, line: 20, spacing: -0.039 },
  SubheadEmphasized: { face: 'medium', size: 15, line: 20, spacing: -0.039 },
  SubheadItalic: { face: 'regularItalic', size: 15, line: 20, spacing: -0.05 },
  SubheadEmphasizedItalic: { face: 'medium', size: 15, line: 20, spacing: -0.05, slanted: true },
  FootnoteRegular: { face: 'regular', size: 13, line: 18 },
  FootnoteEmphasized: { face: 'medium', size: 13, line: 18 },
  FootnoteStrong: { face: 'bold', size: 13, line: 18 },
  FootnoteItalic: { face: 'regularItalic', size: 13, line: 18 },
  FootnoteEmphasizedItalic: { face: 'medium', size: 13, line: 18, slanted: true },
  Caption1Regular: { face: 'regular', size: 12, line: 16 },
  Caption1Emphasized: { face: 'medium', size: 12, line: 16 },
  Caption1Italic: { face: 'regularItalic', size: 12, line: 16 },
  Caption1EmphasizedItalic: { face: 'medium', size: 12, line: 16, slanted: true },
  Caption2Regular: { face: 'regular', size: 11, line: 13, spacing: -0.059 },
  Caption2Emphasized: { face: 'medium', size: 11, line: 13, spacing: -0.059 },
  Caption2Italic: { face: 'regularItalic', size: 11, line: 13, spacing: -0.059 },
  Caption2EmphasizedItalic: { face: 'medium', size: 11, line: 13, spacing: -0.059, slanted: true },
  HeadlineEmphasized: { face: 'medium', size: 17, line: 22, spacing: -0.23 },
} as const satisfies Record<string, Variant>;

/**
 * A new row in the table becomes a boolean prop here by itself. Its name must differ from Text's
 * own props, since chosenVariants would take such a prop away.
 */
export type QueltTextProps = TextProps & {
  /**
   * Not picked out below, so it reaches Text with the remaining props.
   */
  ref?: Ref<Text>;
  color?: ColorValue | null;
  /**
   * Holds only where no chosen variant has a spacing: a value of 1 survives FootnoteRegular but
   * gives way to the -0.1 of BodyRegular.
   */
  letterSpacing?: number;
  marginLeft?: number;
} & { [flag in keyof typeof variants]?: boolean };

/** A single character of the private use area is an icon. Screen readers can't read it out, so it is hidden unless it has a label. */
const isGlyph = (text: unknown) => typeof text === 'string' && text.length === 1 && text >= '\uE000' && text <= '\uF8FF';

/** The kit's text. A flag such as `BodyRegular` chooses face, size and spacing. */
export const QueltText = memo(function QueltText({ color, letterSpacing, marginLeft, style, ...others }: QueltTextProps) {
  const { colors } = useTheme();
  // Throws without a provider, even if no flag is set, because it runs before the flags are looked
  // at.
  const fonts = useFontConfig();
  const divisor = useFontDivisor();
  const [chosen, rest] = chosenVariants<Variant, TextProps>(variants, others);
  // The hiding comes before the spread props, so a caller's own aria-hidden wins. It looks at the
  // children as given: a plain string of one icon character counts, the same character in an array
  // doesn't.
  return (
    <Text
      aria-hidden={(isGlyph(rest.children) && !rest['aria-label'] && !rest.accessibilityLabel) || undefined}
      {...rest}
      style={[
        { color: color ?? colors.text_primary, letterSpacing, marginLeft },
        rest.numberOfLines === 1 && ONE_LINE,
        ...chosen.map(({ face, size, line, fixedLine, spacing, slanted }) => ({
          fontFamily: fonts[face],
          fontSize: size / divisor,
          lineHeight: fixedLine ? line : line / divisor,
          ...(spacing !== undefined && { letterSpacing: spacing }),
          ...(slanted && { fontStyle: 'italic' as const }),
        })),
        style,
      ]}
    >
      {drawable(rest.children, rest.numberOfLines)}
    </Text>
  );
});
