/*
 * Runs a long press and a pan side by side on one animated view. Their callbacks write to shared
 * values, which shift and shrink the view without a React render, and use scheduleOnRN for what
 * belongs to the React side: haptics, state and the caller's functions. A pull passes through
 * start, update, end and finalize, and finalize brings the box back however the pull went.
 */
import { type ReactNode, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { Gesture, GestureDetector } from 'react-native-gesture-handler';
import Animated, {
  cancelAnimation,
  Easing,
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
  withDelay,
  withSpring,
  withTiming,
} from 'react-native-reanimated';
import { scheduleOnRN } from 'react-native-worklets';
import { impactLight } from '../system/haptics';
import { GIVE_WAY_MS, HOLD_MS, type HoldAndPullProps, PRESSED_SCALE, PULL, PULL_HEIGHT, PULL_STARTS, STILL } from './hold-and-pull.types';

export type { Box, Opening } from './hold-and-pull.types';

/**
 * The damping is just above critical, 25 against 2 * √(300 * 0.5) ≈ 24.5, so a box let go at rest
 * glides back without swinging past its place.
 */
const BACK = { damping: 25, stiffness: 300, mass: 0.5 };

/** A box that opens when it is held, and answers when it is pulled to the right. */
export function HoldAndPull({ onOpen, opener, onPull, mark, style, children }: HoldAndPullProps) {
  const box = useRef<View>(null);
  const [isPulled, setPulled] = useState(false);
  const offset = useSharedValue(0);
  const scale = useSharedValue(1);
  // Stays true for the rest of a pull once PULL is reached, so the tap is felt once and going back
  // a little doesn't undo it.
  const isFar = useSharedValue(false);

  // The place is measured at each opening, as the box may have scrolled since. The answer comes by
  // callback, so onOpen is called after this has returned.
  const open = () => {
    impactLight();
    box.current?.measureInWindow((x, y, width, height) => onOpen?.({ box: { x, y, width, height } }));
  };
  // Shrinking waits 150 ms and takes 150 more, so it is done at 300, before the hold counts at 350
  // or 400. A shorter press has its waiting animation replaced in onFinalize.
  const hold = Gesture.LongPress()
    .enabled(Boolean(onOpen))
    // What lies within another box, and isn't pulled itself, has the finger first.
    .minDuration(onPull ? HOLD_MS : HOLD_MS - 50)
    .maxDistance(STILL)
    .hitSlop(12)
    .onBegin(() => scale.set(withDelay(GIVE_WAY_MS, withTiming(PRESSED_SCALE, { duration: 150, easing: Easing.out(Easing.quad) }))))
    .onStart(() => {
      cancelAnimation(scale);
      scale.set(1);
      scheduleOnRN(open);
    })
    .onFinalize(() => scale.set(withTiming(1, { duration: 150 })));
  // The hold gives up beyond 2 points of movement and the pull needs 10, so a pull that sets out
  // at once doesn't also open the box.
  const pull = Gesture.Pan()
    .enabled(Boolean(onPull))
    .activeOffsetX(PULL_STARTS)
    .failOffsetY([-PULL_HEIGHT, PULL_HEIGHT])
    .onStart(() => {
      cancelAnimation(offset);
      isFar.set(false);
      scheduleOnRN(setPulled, true);
    })
    .onUpdate(({ translationX }) => {
      offset.set(Math.max(0, translationX));
      if (translationX < PULL || isFar.get()) return;
      isFar.set(true);
      scheduleOnRN(impactLight);
    })
    .onEnd(({ translationY }) => {
      if (isFar.get() && Math.abs(translationY) < PULL_HEIGHT && onPull) scheduleOnRN(onPull);
    })
    .onFinalize(() => {
      // The mark stays mounted while the box glides back over it; the spring's callback takes it
      // away.
      offset.set(withSpring(0, BACK, () => scheduleOnRN(setPulled, false)));
    });

  // The shift comes before the scale, so it isn't shrunk along with the box.
  const moved = useAnimatedStyle(() => ({ transform: [{ translateX: offset.get() }, { scale: scale.get() }] }), [offset, scale]);
  return (
    <View ref={box} collapsable={false}>
      {isPulled && <Mark offset={offset}>{mark}</Mark>}
      <GestureDetector gesture={Gesture.Simultaneous(pull, hold)}>
        <Animated.View style={[style, moved]}>{children}</Animated.View>
      </GestureDetector>
      {onOpen && opener && <Pressable role="button" aria-label={opener.name} onPress={open} style={styles.opener} />}
    </View>
  );
}

/** Here the box itself has it: within what is read out as one, nothing could be found. */
export const OpenerPlace = (_: { side: 'left' | 'right' }) => null;

function Mark({ offset, children }: { offset: SharedValue<number>; children: ReactNode }) {
  const appears = useAnimatedStyle(() => {
    // At an offset of 30 the mark is half visible and 30 points left of its place; from 60 on it
    // stands still, fully visible.
    const part = Math.min(1, offset.get() / PULL);
    return { opacity: part, transform: [{ translateX: (part - 1) * PULL }] };
  }, [offset]);
  return <Animated.View style={[StyleSheet.absoluteFill, styles.mark, appears]}>{children}</Animated.View>;
}

const styles = StyleSheet.create({
  mark: { alignItems: 'flex-start', justifyContent: 'center' },
  // Fingers hold the box itself.
  opener: { position: 'absolute', bottom: 0, width: 1, height: 1 },
});
