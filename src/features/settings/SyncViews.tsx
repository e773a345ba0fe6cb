/*
 * Draws the two stages of a sync: a progress view while it runs and an outcome view when it has
 * ended. Both take their texts and callbacks from the caller and keep no state, so the caller
 * decides which one is on screen. They share one style sheet, which keeps title, lines and button
 * in the same places when one replaces the other.
 */
import { ActivityIndicator, type ColorValue, StyleSheet, View } from 'react-native';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { GLYPHS, type GlyphName, QueltText, SPACING_4, SPACING_8, SPACING_16, SPACING_32, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';

/**
 * An undefined percentage means that the share is unknown and leaves just the spinner, while 0
 * already shows an empty bar. The value is used as a width and as the progressbar's value, so it
 * has to lie between 0 and 100. The lines serve as React keys and must differ from each other.
 */
type ProgressProps = { title: string; lines: string[]; percentage?: number; onCancel?: () => void };

/** How far a transfer is, on either side. */
export function SyncProgress({ title, lines, percentage, onCancel }: ProgressProps) {
  // Once there is a percentage, the spinner stays visible but is hidden from assistive technology,
  // as the bar then reports the progress. With the line "12 messages" and a percentage of 40, the
  // texts are "12 messages" and "40% complete".
  const { colors } = useTheme();
  return (
    <View style={styles.view}>
      <ActivityIndicator aria-label="Loading" aria-hidden={percentage !== undefined} size="large" color={colors.primary_accent_blue} />
      <QueltText Title3_Emphasized role="heading" color={colors.labels_primary} style={styles.title}>
        {title}
      </QueltText>
      {percentage !== undefined && (
        <View
          role="progressbar"
          aria-label={title}
          aria-valuenow={percentage}
          aria-valuemin={0}
          aria-valuemax={100}
          style={[styles.track, { backgroundColor: colors.fill_tertiary }]}
        >
          <View style={{ width: `${percentage}%`, height: '100%', borderRadius: 4, backgroundColor: colors.primary_blue }} />
        </View>
      )}
      {[...lines, ...(percentage === undefined ? [] : [`${percentage}% complete`])].map((line) => (
        <QueltText key={line} SubheadRegular color={colors.labels_secondary} style={styles.line}>
          {line}
        </QueltText>
      ))}
      {onCancel && <ActionButton look="second" title="Cancel" onPress={onCancel} style={styles.button} />}
    </View>
  );
}

type OutcomeProps = {
  glyph: GlyphName;
  color: ColorValue;
  title: string;
  text: string;
  /**
   * Left out when missing or empty. It must differ from the text, since both are used as keys.
   */
  note?: string;
  button: string;
  goesBack?: boolean;
  onPress: () => void;
};

export function SyncOutcome({ glyph, color, title, text, note, button, goesBack, onPress }: OutcomeProps) {
  const { colors } = useTheme();
  // Called even when goesBack is unset, because a hook may not depend on a condition.
  const goBack = useGoBack();
  // The caller's handler runs first and the navigation follows, so the handler is called while
  // this view is still in place.
  const press = () => {
    onPress();
    if (goesBack) goBack();
  };
  return (
    <View style={styles.view}>
      <QueltText LargeTitle_Regular aria-hidden color={color} style={styles.glyph}>
        {GLYPHS[glyph].char}
      </QueltText>
      <QueltText Title3_Emphasized role="heading" color={colors.labels_primary} style={styles.title}>
        {title}
      </QueltText>
      {[text, note].filter(Boolean).map((line) => (
        <QueltText key={line} BodyRegular color={colors.labels_secondary} style={styles.line}>
          {line}
        </QueltText>
      ))}
      <ActionButton title={button} onPress={press} style={styles.button} />
    </View>
  );
}

/**
 * Tabular figures have equal widths, which keeps a line from jittering while its numbers change.
 * The track's hidden overflow clips the bar to the rounded ends.
 */
const styles = StyleSheet.create({
  view: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: SPACING_8, paddingHorizontal: SPACING_32 },
  title: { textAlign: 'center', marginTop: SPACING_16 },
  track: { width: '100%', maxWidth: 320, height: 8, borderRadius: 4, overflow: 'hidden', marginVertical: SPACING_8 },
  line: { ...CENTRED, fontVariant: ['tabular-nums'], marginBottom: SPACING_4 },
  glyph: { fontSize: 64, lineHeight: 72 },
  button: { width: '100%', maxWidth: 320, marginTop: SPACING_16 },
});
