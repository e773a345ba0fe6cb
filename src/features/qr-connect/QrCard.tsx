/*
 * Draws a themed card with a QR code and the name and alias of the person it stands for. The root
 * is just the frame; Code, Name and Alias hang on it as properties, and the caller puts them
 * inside in the order wanted.
 */
import { type ReactNode, useMemo } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { encode } from 'uqr';
import { Path, Rect, Svg } from '@/platform/screen/svg';
import { QueltText, SPACING_16, SPACING_24, useTheme } from '@/ui/design';

/**
 * `style` comes last, so a caller can override the card's own look.
 */
function QrCodeCardRoot({ children, style }: { children: ReactNode; style?: StyleProp<ViewStyle> }) {
  const { colors } = useTheme();
  return (
    <View style={[styles.card, { backgroundColor: colors.background_grouped_secondary, borderColor: colors.separator_non_opaque }, style]}>
      {children}
    </View>
  );
}

/** Black on white in every theme: scanners want it so. */
function Code({ value, size = 220 }: { value: string; size?: number }) {
  // Encoding is repeated for a new `value` only. `size` merely scales the drawing, since the
  // viewBox counts in modules.
  const { side, dark } = useMemo(() => {
    // The border of 4 light modules is the quiet zone that scanners need, and `side` includes it:
    // a code of 21 modules gives 29.
    const { data, size: side } = encode(value, { ecc: 'M', border: 4 });
    // One path for all dark modules rather than an element for each. The module at x 3, y 5
    // becomes "M3 5h1v1h-1z", a square of side 1.
    return { side, dark: data.flatMap((row, y) => row.map((on, x) => (on ? `M${x} ${y}h1v1h-1z` : ''))).join('') };
  }, [value]);
  return (
    <View accessible role="img" aria-label="QR code" style={styles.tile}>
      <Svg width={size} height={size} viewBox={`0 0 ${side} ${side}`}>
        <Rect width={side} height={side} fill="#FFFFFF" />
        <Path d={dark} fill="#000000" />
      </Svg>
    </View>
  );
}

const Name = ({ children }: { children: string }) => (
  <QueltText Title2_Emphasized numberOfLines={1} style={styles.text}>
    {children}
  </QueltText>
);

function Alias({ children }: { children: string }) {
  const { colors } = useTheme();
  return (
    <QueltText SubheadRegular numberOfLines={1} color={colors.labels_secondary} style={styles.text}>
      {`@${children}`}
    </QueltText>
  );
}

/** A code with whom it leads to. */
export const QrCard = Object.assign(QrCodeCardRoot, { Code, Name, Alias });

const styles = StyleSheet.create({
  card: { alignItems: 'center', padding: SPACING_24, borderRadius: 24, borderWidth: StyleSheet.hairlineWidth },
  tile: { marginBottom: SPACING_16, borderRadius: 12, overflow: 'hidden', backgroundColor: '#FFFFFF' },
  text: { maxWidth: '100%', textAlign: 'center' },
});
