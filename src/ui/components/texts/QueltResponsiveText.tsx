/*
 * Draws text in named type styles whose sizes follow the screen. Each style is switched on by a
 * boolean prop of the same name; `chosenVariants` separates those flags from the ordinary Text
 * props. The chosen entries become style objects with scaled font size and line height, laid
 * between the default colour and the caller's own style. The children go through `drawable`
 * together with the line limit before they are shown.
 */
import { type ColorValue, Text, type TextProps } from 'react-native';
import { useScreenSize } from '@/platform/screen/screen-size';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { drawable } from '@/ui/design/typography/drawable';
import { chosenVariants } from '@/ui/design/typography/variants';

/**
 * `size` and `line` are the values before scaling: Body hands 16 and 21 to `scaled` at each
 * render, so both change by the same function.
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
  Title2: { fontFamily: 'Quelt-Regular', size: 22, line: 25 },
  Title2_medium: { fontFamily: 'Quelt-Medium', size: 22, line: 25 },
  Title2_strong: { fontFamily: 'Quelt-Bold', size: 22, line: 25 },
  Title3: { fontFamily: 'Quelt-Regular', size: 18, line: 24 },
  Title3_medium: { fontFamily: 'Quelt-Medium', size: 18, line: 24 },
  Title3_strong: { fontFamily: 'Quelt-Medium', size: 18, line: 24 },
  Headline: { fontFamily: 'Quelt-Bold', size: 17, line: 22 },
  Headline_strong: { fontFamily: 'Quelt-Bold', size: 17, line: 22 },
  Body: { fontFamily: 'Quelt-Regular', size: 16, line: 21 },
  Body_strong: { fontFamily: 'Quelt-Medium', size: 16, line: 21 },
  Callout: { fontFamily: 'Quelt-Regular', size: 15, line: 21 },
  Callout_strong: { fontFamily: 'Quelt-Medium', size: 15, line: 21 },
  Subhead: { fontFamily: 'Quelt-Regular', size: 14, line: 19 },
  Subhead_strong: { fontFamily: 'Quelt-Medium', size: 14, line: 19 },
  Footnote: { fontFamily: 'Quelt-Regular', size: 12, line: 16 },
  Footnote_strong: { fontFamily: 'Quelt-Medium', size: 12, line: 16 },
  Caption1: { fontFamily: 'Quelt-Medium', size: 11, line: 14 },
  Caption1_strong: { fontFamily: 'Quelt-Medium', size: 11, line: 14 },
  Caption2: { fontFamily: 'Quelt-Medium', size: 10, line: 12 },
  Caption2_strong: { fontFamily: 'Quelt-Medium', size: 10, line: 12 },
} as const satisfies Record<string, Variant>;

type Props = TextProps & { color?: ColorValue | null; letterSpacing?: number; marginLeft?: number } & {
  /**
   * The flags are derived from the table, so a new entry there becomes a prop without a change
   * here, and a misspelt flag fails to compile.
   */
  [flag in keyof typeof variants]?: boolean;
};

/** A text that grows with the screen, and with the person's text size as any text does. */
export function QueltResponsiveText({ color, letterSpacing, marginLeft, style, ...others }: Props) {
  const { colors: appColors } = useAppTheme();
  const { scaled } = useScreenSize();
  // `color`, `letterSpacing`, `marginLeft` and `style` were taken out of the props before this, so
  // `rest` can be spread on Text without them. `children` and `numberOfLines` do stay in `rest`
  // and are read from it below.
  const [chosen, rest] = chosenVariants<Variant, TextProps>(variants, others);
  // Later entries of a style array win, so the caller's `style` can override everything before it.
  // Each variant sets the same four fields, so of two chosen ones the last in `chosen` decides the
  // font completely.
  return (
    <Text
      {...rest}
      style={[
        { color: color ?? appColors.text_secondary, letterSpacing, marginLeft },
        ...chosen.map(({ fontFamily, size, line }) => ({
          fontFamily,
          fontSize: scaled(size),
          lineHeight: scaled(line),
          fontStyle: 'normal' as const,
        })),
        style,
      ]}
    >
      {drawable(rest.children, rest.numberOfLines)}
    </Text>
  );
}
