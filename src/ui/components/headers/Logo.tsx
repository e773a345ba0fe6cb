/*
 * Draws the bubble as a filled path and the letter as a white stroke on top of it, which is why
 * their order matters. Both use a square view box of 96, so the default 46 by 32 gives a mark 32
 * wide, centred in the width.
 */
import { Path, Svg } from '@/platform/screen/svg';
import { useTheme } from '@/ui/design';

type Props = { width?: number; height?: number };

/** The product's mark: a speech bubble that says "M". */
export function Logo({ width = 46, height = 32 }: Props) {
  const { colors } = useTheme();
  return (
    <Svg width={width} height={height} viewBox="0 0 96 96" role="img" aria-label="Mivra">
      <Path
        d="M34 6H62C79 6 90 18 90 34V50C90 66 79 78 62 78H46L27 91C24.6 92.6 21.6 90.8 21.8 88L22.6 75.4C12.4 71.4 6 62 6 50V34C6 18 17 6 34 6Z"
        fill={colors.primary_accent_blue}
      />
      <Path d="M30 57V29L48 47L66 29V57" fill="none" stroke={colors.white} strokeWidth={9} strokeLinecap="round" strokeLinejoin="round" />
    </Svg>
  );
}
