import type { ReactNode } from 'react';
import { StatusBar, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS, type GlyphName, QueltText, useTheme } from '@/ui/design';

export const UNLOCK = 'Unlock your phone and allow the microphone';

type ButtonProps = {
  glyph: GlyphName;
  label: string;
  isActive?: boolean;
  isDestructive?: boolean;
  /** for a glyph that has no such form of its own */
  isCrossedOut?: boolean;
  onPress: () => void;
};

export function CallControlButton({ glyph, label, isActive = true, isDestructive = false, isCrossedOut = false, onPress }: ButtonProps) {
  const { colors } = useTheme();
  const isBright = isDestructive || isActive;
  return (
    <Touchable
      role="button"
      aria-label={label}
      activeOpacity={0.7}
      onPress={onPress}
      style={[
        styles.control,
        { backgroundColor: isDestructive ? colors.primary_red : isActive ? 'rgba(84, 84, 90, 0.85)' : 'rgba(60, 60, 66, 0.6)' },
      ]}
    >
      <QueltText Title2_Emphasized aria-hidden color={isBright ? colors.primary_white : 'rgba(255, 255, 255, 0.75)'}>
        {GLYPHS[glyph].char}
      </QueltText>
      {isCrossedOut && <View style={styles.stroke} />}
    </Touchable>
  );
}

/** Whole minutes, also beyond an hour, and seconds. */
export const callDuration = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

export function CallTimer({ seconds, isEncrypted }: { seconds: number; isEncrypted: boolean }) {
  return (
    <View style={styles.timer}>
      <QueltText Caption1Regular role="timer" color="rgba(255, 255, 255, 0.9)">
        {callDuration(seconds)}
      </QueltText>
      {isEncrypted && (
        <QueltText Caption1Emphasized role="img" aria-label="Encrypted" color="rgba(255, 255, 255, 0.9)">
          {GLYPHS.lock.char}
        </QueltText>
      )}
    </View>
  );
}

type BoxProps = { style?: StyleProp<ViewStyle>; children: ReactNode };

/**
 * A call lies on black in both schemes, above everything else. Over the lock screen an Android phone shows nothing but what is called so,
 * and black while nothing is.
 */
export const CallGround = ({ isSolid = true, style, children }: BoxProps & { isSolid?: boolean }) => (
  <View
    nativeID={isSolid && process.env.EXPO_OS === 'android' ? 'call' : undefined}
    style={[styles.ground, !isSolid && styles.clear, style]}
  >
    <StatusBar barStyle="light-content" backgroundColor="#000000" />
    {children}
  </View>
);

/** Has the keyboard first: whoever is typing when a call comes must not press one of its buttons with the next letter. */
export const KeyboardRest = ({ style, children }: BoxProps) => (
  <View tabIndex={0} style={[styles.rest, style]}>
    {children}
  </View>
);

const styles = StyleSheet.create({
  control: { width: 58, height: 58, borderRadius: 29, alignItems: 'center', justifyContent: 'center' },
  stroke: {
    position: 'absolute',
    width: 30,
    height: 2,
    borderRadius: 1,
    backgroundColor: 'rgba(255, 255, 255, 0.75)',
    // sets it off against the glyph
    boxShadow: '0 -2px 0 #242428',
    transform: [{ rotate: '45deg' }],
  },
  timer: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    paddingHorizontal: 12,
    paddingVertical: 4,
    borderRadius: 12,
    backgroundColor: 'rgba(60, 60, 66, 0.7)',
  },
  rest: { outlineStyle: 'solid', outlineWidth: 0 },
  ground: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, zIndex: 9999, backgroundColor: '#000000' },
  clear: { backgroundColor: 'transparent' },
});
