/*
 * Draws a loading bar that runs on the motion library's shared value, so a frame of the slide
 * needs no React render. The effect starts the endless slide and starts it afresh when the width
 * changes.
 */
import { useEffect } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import Animated, { cancelAnimation, Easing, useAnimatedStyle, useSharedValue, withRepeat, withTiming } from '@/platform/motion/motion';
import { useTheme } from '@/ui/design';

type Props = { width: number; height: number; radius: number; style?: StyleProp<ViewStyle> };

/** A short bar that slides through a clipped track, again and again. */
export function LoaderBar({ width, height, radius, style }: Props) {
  const { colors } = useTheme();
  // Starts a full track width to the left, out of sight. With a width of 80 the 30 wide bar
  // travels from -80 to 80, hidden at both ends by the track's clipping.
  const offset = useSharedValue(-width);

  useEffect(() => {
    // Back to the left edge first: after a change of width the old run has stopped somewhere in
    // between.
    offset.set(-width);
    offset.set(withRepeat(withTiming(width, { duration: 1800, easing: Easing.bezier(0.5, 0, 0, 1) }), -1));
    // The repeat count of -1 never ends by itself, so the animation has to be cancelled on unmount
    // and before a new width starts another.
    return () => cancelAnimation(offset);
  }, [offset, width]);

  const slide = useAnimatedStyle(() => ({ transform: [{ translateX: offset.get() }] }), [offset]);
  return (
    <View style={[{ width, height, borderRadius: radius, overflow: 'hidden' }, style]}>
      <Animated.View style={[{ width: width * 0.375, height, borderRadius: radius, backgroundColor: colors.bg_tertiary }, slide]} />
    </View>
  );
}
