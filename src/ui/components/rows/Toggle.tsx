import { useEffect } from 'react';
import { View } from 'react-native';
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { useAppTheme } from '@/ui/design/theme/app-theme';

type Props = { value?: boolean; onValueChange?: (value: boolean) => void; width?: number; height?: number; 'aria-label'?: string };

/** A small drawn switch. It moves when the caller passes the new value back. Without `onValueChange` it only shows how something stands. */
export function Toggle({ value = false, onValueChange, width = 28, height = 16, 'aria-label': label }: Props) {
  const { colors: appColors, colorScheme } = useAppTheme();
  const position = useSharedValue(value ? 1 : 0);
  useEffect(() => {
    position.set(withTiming(value ? 1 : 0, { duration: 150 }));
  }, [value, position]);
  const slide = useAnimatedStyle(() => ({ transform: [{ translateX: 2 + 12 * position.get() }] }), [position]);

  const track = value ? (appColors.figure_gray ?? '#666666') : (appColors.figure_secondary ?? '#999999');
  // On a dark ground the track of a switch that is on is nearly white itself.
  const knob = value && colorScheme === 'dark' ? appColors.black : (appColors.white ?? '#FFFFFF');
  const side = width / 2.2;
  const face = (
    <View style={{ width, height, justifyContent: 'center', borderRadius: height / 2, backgroundColor: track }}>
      <Animated.View style={[{ width: side, height: side, borderRadius: side / 2, backgroundColor: knob }, slide]} />
    </View>
  );
  if (!onValueChange) return face;
  return (
    <Touchable
      role="switch"
      aria-label={label}
      aria-checked={value}
      activeOpacity={1}
      hitSlop={14}
      onPress={() => onValueChange(!value)}
      style={{ width, height, borderRadius: height / 2 }}
    >
      {face}
    </Touchable>
  );
}
