import { type ColorValue, StyleSheet, View } from 'react-native';
import { GLYPHS, type GlyphName, QueltText, useTheme } from '@/ui/design';

type Props = {
  glyph: GlyphName;
  /** fills the disc, where a row has a colour of its own */
  color?: ColorValue;
  size?: number;
};

/** The sign at the beginning of a row, as large as a person's picture there. */
export function RowDisc({ glyph, color, size = 40 }: Props) {
  const { colors } = useTheme();
  return (
    <View
      style={[styles.disc, { width: size, height: size, borderRadius: size / 2, backgroundColor: color ?? colors.primary_accent_blue_15 }]}
    >
      <QueltText BodyRegular aria-hidden color={color ? colors.white : colors.primary_accent_blue}>
        {GLYPHS[glyph].char}
      </QueltText>
    </View>
  );
}

const styles = StyleSheet.create({ disc: { alignItems: 'center', justifyContent: 'center' } });
