/*
 * Fills the place of an empty list with a glyph in a disc, a title, a text and, if there is
 * something to do, a button. Everything sits in one animated view and so appears together. The
 * glyph is hidden from screen readers; the title is announced as a heading.
 */
import { StyleSheet, View } from 'react-native';
import Animated, { FadeIn } from '@/platform/motion/motion';
import { GLYPHS, type GlyphName, QueltText, SPACING_8, SPACING_16, SPACING_32, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { ActionButton } from '../buttons/ActionButton';

/**
 * The button needs both `action` and `onAction`; with just one of them none is drawn.
 */
type Props = { glyph: GlyphName; title: string; text: string; action?: string; onAction?: () => void };

/** Stands in place of a list without rows. It waits a moment, since rows are often just on their way. */
export function Blank({ glyph, title, text, action, onAction }: Props) {
  const { colors } = useTheme();
  // Invisible for 200 ms, then faded in over another 200. If rows arrive and unmount it within the
  // delay, nobody sees it.
  return (
    <Animated.View entering={FadeIn.delay(200).duration(200)} style={styles.blank}>
      <View style={[styles.disc, { backgroundColor: colors.primary_accent_blue_15 }]}>
        <QueltText LargeTitle_Regular aria-hidden color={colors.primary_accent_blue}>
          {GLYPHS[glyph].char}
        </QueltText>
      </View>
      <QueltText Title3_Emphasized role="heading" style={styles.centred}>
        {title}
      </QueltText>
      <QueltText SubheadRegular color={colors.figure_secondary} style={styles.centred}>
        {text}
      </QueltText>
      {action && onAction && <ActionButton title={action} onPress={onAction} style={styles.button} />}
    </Animated.View>
  );
}

/**
 * The disc is a circle because its radius of 44 is half of 88; change them together.
 */
const styles = StyleSheet.create({
  blank: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: SPACING_8, padding: SPACING_32 },
  disc: { width: 88, height: 88, borderRadius: 44, alignItems: 'center', justifyContent: 'center', marginBottom: SPACING_16 },
  button: { marginTop: SPACING_16 },
  centred: { ...CENTRED, maxWidth: 280 },
});
