/*
 * Draws a round button with an unread badge, floating over the lower right corner of its parent,
 * and leaves the scrolling to `onPress`. It stays mounted while hidden, so that opacity and scale
 * can change gradually both ways; `isShown` therefore also has to take it away from touches,
 * keyboard focus and screen readers.
 */
import { StyleSheet, View } from 'react-native';
import Animated from '@/platform/motion/motion';
import { COLUMN, useScreenFrame } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';

const INSET = 10;
/**
 * Also part of the sideways offset below, so a larger button moves further out and keeps its gap
 * to the messages.
 */
const SIZE = 30;

type Props = { isShown: boolean; unreadCount: number; onPress: () => void };

/** Leads somebody who reads further up back to the newest message, and counts what has come meanwhile. */
export function JumpToNewest({ isShown, unreadCount, onPress }: Props) {
  const { colors } = useTheme();
  // With 80 points free on each side of the column, `right` is 10 + (80 - 30 - 20) = 40, which
  // leaves 10 between button and column. With 50 or less it stays 10, and the button overlaps the
  // column.
  const { width } = useScreenFrame();
  // 99 is shown as it is, 100 becomes "99+"; the label for screen readers keeps the exact number.
  const news = unreadCount > 99 ? '99+' : String(unreadCount);
  return (
    <Animated.View
      aria-hidden={!isShown}
      style={[
        styles.place,
        {
          // Beside the messages, as far as there is room: it covers no time and no read mark there.
          right: INSET + Math.max(0, (width - COLUMN.maxWidth) / 2 - SIZE - 2 * INSET),
          pointerEvents: isShown ? 'auto' : 'none',
          opacity: isShown ? 1 : 0,
          transform: [{ scale: isShown ? 1 : 0.8 }],
          transitionProperty: ['opacity', 'transform'],
          transitionDuration: 120,
        },
      ]}
    >
      <Touchable
        aria-label={unreadCount ? `Newest messages, ${unreadCount} unread` : 'Newest messages'}
        hitSlop={10}
        focusable={isShown}
        onPress={onPress}
        style={[styles.button, { backgroundColor: colors.primary_accent_blue }]}
      >
        <QueltText BodyEmphasized color={colors.white}>
          {GLYPHS['chevron-down-strong'].char}
        </QueltText>
      </Touchable>
      {unreadCount > 0 && (
        <View style={[styles.badge, { backgroundColor: colors.red }]}>
          <QueltText color={colors.white} style={styles.count}>
            {news}
          </QueltText>
        </View>
      )}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  place: { position: 'absolute', bottom: INSET },
  button: { width: SIZE, height: SIZE, borderRadius: SIZE / 2, alignItems: 'center', justifyContent: 'center' },
  badge: {
    position: 'absolute',
    top: -4,
    right: -4,
    height: 18,
    minWidth: 18,
    borderRadius: 9,
    paddingHorizontal: 4,
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
  count: { fontSize: 11, fontWeight: '600' },
});
