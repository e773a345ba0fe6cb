import { type ReactNode, type Ref, type RefObject, useImperativeHandle, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { StyleSheet, View, type ViewProps } from 'react-native';
import { Gesture, GestureDetector } from './gestures.web';
import Animated, { useAnimatedStyle, useSharedValue, withSpring } from './motion.web';

export const SwipeDirection = { LEFT: 'left', RIGHT: 'right' } as const;
type Direction = 'left' | 'right';

type Progress = { get(): number };
type Props = {
  ref?: Ref<{ close(): void; openLeft(): void; openRight(): void; reset(): void }>;
  /** by how much the finger is ahead of the row */
  friction?: number;
  overshootFriction?: number;
  leftThreshold?: number;
  rightThreshold?: number;
  onSwipeableOpenStartDrag?: (direction: Direction) => void;
  onSwipeableOpen?: (direction: Direction) => void;
  onSwipeableClose?: (direction: Direction) => void;
  renderLeftActions?: (progress: Progress) => ReactNode;
  renderRightActions?: (progress: Progress) => ReactNode;
  children?: ReactNode;
};

/** the way, in seconds, that a released row would still go at its speed */
const TOSS = 0.05;
const SPRING = { mass: 2, damping: 1000, stiffness: 700, overshootClamping: true };

const widthOf = (panel: RefObject<View | null>) =>
  ((panel.current as unknown as HTMLElement | null)?.firstElementChild as HTMLElement | undefined)?.offsetWidth ?? 0;

/** There are many of them on a screen: until one is moved, there is nothing behind it. */
export function SwipeRow({ ref, friction = 1, overshootFriction = 1, leftThreshold = 0, rightThreshold = 0, children, ...props }: Props) {
  const [isUsed, setUsed] = useState(false);
  const panels = { left: useRef<View>(null), right: useRef<View>(null) };
  const offset = useSharedValue(0);
  /** `side` is 1 while the left panel is open, -1 while the right one is. */
  const row = useRef({ side: 0, left: 0, right: 0, wasOpen: false, isDragged: false }).current;

  const measure = () => {
    if (!isUsed) flushSync(() => setUsed(true));
    Object.assign(row, { left: widthOf(panels.left), right: widthOf(panels.right) });
  };
  const moveTo = (place: number, velocity = 0) => {
    const before = row.side;
    row.side = Math.sign(place);
    const arrived = (isFinished: boolean) => {
      if (!isFinished) return;
      if (place) props.onSwipeableOpen?.(place > 0 ? 'right' : 'left');
      else props.onSwipeableClose?.(before > 0 ? 'left' : 'right');
    };
    offset.set(withSpring(place, { ...SPRING, velocity }, arrived));
  };
  const open = (side: 'left' | 'right') => {
    measure();
    moveTo(side === 'left' ? row.left : -row.right);
  };
  useImperativeHandle(ref, () => ({
    close: () => moveTo(0),
    openLeft: () => open('left'),
    openRight: () => open('right'),
    reset() {
      row.side = 0;
      offset.set(0);
    },
  }));

  const rest = () => (row.side > 0 ? row.left : row.side < 0 ? -row.right : 0);
  const pan = Gesture.Pan()
    .activeOffsetX([-10, 10])
    .onBegin(() => Object.assign(row, { wasOpen: row.side !== 0, isDragged: false }))
    .onStart(() => {
      measure();
      row.isDragged = true;
      if (!row.side) props.onSwipeableOpenStartDrag?.('right');
    })
    .onUpdate(({ translationX }) => {
      const wanted = rest() + translationX / friction;
      const free = Math.max(-row.right, Math.min(row.left, wanted));
      offset.set(free + (wanted - free) / overshootFriction);
    })
    .onEnd(({ translationX, velocityX }) => {
      const way = (translationX + TOSS * velocityX) / friction;
      const isLeft = row.side === 0 ? way > leftThreshold : row.side > 0 && way > -leftThreshold;
      const isRight = row.side === 0 ? way < -rightThreshold : row.side < 0 && way < rightThreshold;
      moveTo(isLeft ? row.left : isRight ? -row.right : 0, velocityX / friction);
    });
  // A tap on an open row closes it; the click at the end of a drag isn't one.
  const close = { onClick: () => row.wasOpen && !row.isDragged && moveTo(0) } as ViewProps;

  const moved = useAnimatedStyle(() => ({ transform: [{ translateX: offset.get() }] }));
  return (
    <GestureDetector gesture={pan} touchAction="pan-y pinch-zoom">
      <View style={styles.row}>
        {isUsed && (
          <>
            <Panel ref={panels.left} progress={{ get: () => Math.max(0, offset.get() / row.left || 0) }} draw={props.renderLeftActions} />
            <Panel
              ref={panels.right}
              progress={{ get: () => Math.max(0, -offset.get() / row.right || 0) }}
              draw={props.renderRightActions}
              isRight
            />
          </>
        )}
        <Animated.View {...close} style={moved}>
          {children}
        </Animated.View>
      </View>
    </GestureDetector>
  );
}

type PanelProps = { ref: Ref<View>; progress: Progress; draw?: (progress: Progress) => ReactNode; isRight?: boolean };

/** The panels of both sides lie over one another; only the one that is uncovered can be seen and pressed. The keyboard may come before. */
function Panel({ ref, progress, draw, isRight }: PanelProps) {
  const shown = useAnimatedStyle(() => ({ clipPath: progress.get() > 0 ? 'none' : 'inset(50%)' }));
  return (
    <Animated.View ref={ref} style={[styles.panel, isRight && styles.right, shown]}>
      {draw?.(progress)}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  row: { overflow: 'hidden' },
  panel: { ...StyleSheet.absoluteFill, flexDirection: 'row', overflow: 'hidden' },
  right: { flexDirection: 'row-reverse' },
});
