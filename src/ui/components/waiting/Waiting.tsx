import { ActivityIndicator, StyleSheet } from 'react-native';
import Animated, { FadeIn } from '@/platform/motion/motion';
import { QueltText, SPACING_16, useTheme } from '@/ui/design';

/** Most waits are over before anybody could see what they show. */
export const AFTER_A_MOMENT = FadeIn.delay(250).duration(150);

/** Stands in the middle of a screen, a sheet or a list while its content is being read. */
export function Waiting({ text }: { text?: string }) {
  const { colors } = useTheme();
  return (
    <Animated.View role="status" entering={AFTER_A_MOMENT} style={styles.middle}>
      <ActivityIndicator aria-label="Loading" size="large" color={colors.primary_accent_blue} />
      {text && (
        <QueltText BodyRegular color={colors.labels_secondary}>
          {text}
        </QueltText>
      )}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  middle: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: SPACING_16, padding: SPACING_16 },
});
