/*
 * Draws two outlined circles that grow and fade without end. An effect starts one shared value per
 * ring, and each Ring turns its value into scale and opacity.
 */
import { useEffect } from 'react';
import { StyleSheet } from 'react-native';
import Animated, {
  Easing,
  type SharedValue,
  useAnimatedStyle,
  useReducedMotion,
  useSharedValue,
  withDelay,
  withRepeat,
  withTiming,
} from '@/platform/motion/motion';

const CYCLE_MS = 1500;
/**
 * There must be as many entries as shared values below, and the sizes must differ, as they serve
 * as keys.
 */
const RINGS = [
  { size: 84, delayMs: 0 },
  { size: 76, delayMs: 500 },
];

/** Two rings that grow out from behind a button, again and again. */
export function PulsingRings({ color }: { color: string }) {
  const isStill = useReducedMotion();
  const progress = [useSharedValue(0), useSharedValue(0)] as const;
  useEffect(() => {
    // With reduced motion the values stay at 0: two still rings at 0.6 opacity.
    if (isStill) return;
    RINGS.forEach(({ delayMs }, at) => {
      const grow = withTiming(1, { duration: CYCLE_MS, easing: Easing.out(Easing.ease) });
      // The delay lies outside the repeat, so it passes once and the second ring stays a third of
      // a cycle behind.
      progress[at as 0 | 1].set(withDelay(delayMs, withRepeat(grow, -1)));
    });
  }, [isStill, progress[0], progress[1]]);
  return RINGS.map(({ size }, at) => <Ring key={size} size={size} color={color} progress={progress[at as 0 | 1]} />);
}

function Ring({ size, color, progress }: { size: number; color: string; progress: SharedValue<number> }) {
  // Halfway, at 0.5, opacity is 0.3 and scale 1.15. At 1 the ring is invisible, which hides the
  // jump back to the start.
  const look = useAnimatedStyle(
    () => ({ opacity: 0.6 * (1 - progress.get()), transform: [{ scale: 1 + 0.3 * progress.get() }] }),
    [progress],
  );
  return <Animated.View style={[styles.ring, { width: size, height: size, borderRadius: size / 2, borderColor: color }, look]} />;
}

const styles = StyleSheet.create({ ring: { position: 'absolute', borderWidth: 2, pointerEvents: 'none' } });
