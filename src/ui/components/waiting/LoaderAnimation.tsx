/*
 * Shows a fixed word over a sliding bar, centred in its parent, for places that need neither a
 * status of their own nor a background.
 */
import { StyleSheet } from 'react-native';
import Animated from '@/platform/motion/motion';
import { QueltText, SPACING_2, SPACING_4, useTheme } from '@/ui/design';
import { LoaderBar } from './LoaderBar';
import { AFTER_A_MOMENT } from './Waiting';

export function LoaderAnimation() {
  const { colors } = useTheme();
  return (
    <Animated.View role="status" entering={AFTER_A_MOMENT} style={styles.loader}>
      <QueltText Caption1Emphasized color={colors.labels_primary} style={{ marginBottom: SPACING_2 }}>
        Loading
      </QueltText>
      <LoaderBar width={64} height={4} radius={2} style={{ marginBottom: SPACING_4 }} />
    </Animated.View>
  );
}

/**
 * `flex: 1` takes the parent's free space, without which there would be no height to centre in.
 */
const styles = StyleSheet.create({ loader: { flex: 1, alignItems: 'center', justifyContent: 'center' } });
