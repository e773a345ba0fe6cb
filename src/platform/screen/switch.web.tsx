/*
 * Draws a switch from a track and a knob, whose place and colour follow from `value` alone. A
 * press only reports the opposite value: the switch moves once the caller passes that back in.
 */
import { View, type ViewStyle } from 'react-native';
import type { SwitchProps } from './switch';
import { Touchable } from './touchable';

/**
 * The track is 22 + 2 * 2 = 26 high, and the knob travels 48 - 22 - 2 * 2 = 22 to the right, which
 * leaves the same inset on both sides.
 */
const KNOB = 22;
const INSET = 2;
const WIDTH = 48;
const glide = { transitionProperty: 'transform, background-color', transitionDuration: '0.18s' } as ViewStyle;

/** Drawn by us: the browser's React Native colours its knob only while it is off. Without `onValueChange` it only shows how something stands. */
export function Switch({ value = false, onValueChange, disabled, trackColor, thumbColor, style, 'aria-label': label }: SwitchProps) {
  const track = [
    { width: WIDTH, height: KNOB + 2 * INSET, borderRadius: KNOB, padding: INSET },
    glide,
    { backgroundColor: value ? trackColor.true : trackColor.false },
    style,
  ];
  const knob = (
    <View
      style={[
        { width: KNOB, height: KNOB, borderRadius: KNOB, boxShadow: '0 1px 3px rgba(0, 0, 0, 0.3)' },
        glide,
        { backgroundColor: thumbColor ?? 'white', transform: [{ translateX: value ? WIDTH - KNOB - 2 * INSET : 0 }] },
      ]}
    />
  );
  if (!onValueChange)
    return (
      <View aria-hidden style={track}>
        {knob}
      </View>
    );
  // By the role, the browser's Touchable lets the space bar press it.
  return (
    <Touchable
      role="switch"
      aria-checked={value}
      aria-label={label}
      disabled={disabled ?? false}
      activeOpacity={1}
      hitSlop={9}
      onPress={() => onValueChange(!value)}
      style={track}
    >
      {knob}
    </Touchable>
  );
}
