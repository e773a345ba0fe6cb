/*
 * Shows a status and a moving bar in the middle of the space it is given. `compact` switches both
 * the outer layout and the size of the bar: the full form fills its parent, the compact one
 * doesn't grow.
 */
import { StyleSheet, View } from 'react-native';
import Animated from '@/platform/motion/motion';
import { QueltText, SPACING_2, SPACING_4, useTheme } from '@/ui/design';
import { LoaderBar } from './LoaderBar';
import { AFTER_A_MOMENT } from './Waiting';

type Props = { status?: string; compact?: boolean; showProgress?: boolean };

/** What a screen shows while its data load: a status over a bar that slides without end. */
export function AppLoader({ status = 'Loading...', compact = false }: Props) {
  const { colors } = useTheme();
  // Only the inner view has an entering animation. The outer one carries the background and the
  // status role, so both are there from the first render.
  return (
    <View role="status" style={[styles.loader, { flex: compact ? 0 : 1, backgroundColor: colors.fill_primary }]}>
      <Animated.View entering={AFTER_A_MOMENT} style={styles.content}>
        <QueltText BodyRegular color={colors.figure_gray} style={styles.status}>
          {status}
        </QueltText>
        {compact ? (
          <LoaderBar width={48} height={2} radius={1} />
        ) : (
          <LoaderBar width={64} height={4} radius={1} style={{ marginBottom: SPACING_4 }} />
        )}
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  loader: { alignItems: 'center', justifyContent: 'center' },
  content: { alignItems: 'center' },
  status: { fontSize: 14, fontWeight: '600', textAlign: 'center', marginBottom: SPACING_2 },
});
