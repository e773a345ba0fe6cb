/*
 * Draws one toast that drops in from above and leaves in one of three ways: its time runs out, a
 * tap or button sends it back up, or a swipe carries it off sideways. All three go through
 * useExit, whose isLeaving ref also tells the gesture callbacks when to keep their hands off the
 * animated values. Vertical drop and sideways slide are separate values, so a drag during the
 * entrance doesn't disturb it; opacity is shared by entrance, drag and exit.
 */
import { useEffect, useRef } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { Gesture, GestureDetector } from '@/platform/motion/gestures';
import Animated, { Easing, useAnimatedStyle, useSharedValue, withSpring, withTiming } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { impactLight } from '@/platform/system/haptics';
import { useFontConfig } from '@/ui/design';
import { drawable } from '@/ui/design/typography/drawable';
import type { OverlayAction, OverlayRecord } from './overlay-options';
import { releaseSpeed } from './release-speed';
import { useDragGuard } from './use-drag-guard';
import { useExit } from './use-exit';

type Props = { toast: OverlayRecord; onHide: () => void };

/**
 * In milliseconds, for toasts that name no duration of their own.
 */
const STAYS = 4000;
const ENTRY = { duration: 300, easing: Easing.out(Easing.cubic) };
const EXIT = { duration: 200, easing: Easing.in(Easing.cubic) };
const SPRING = { damping: 15, stiffness: 150, mass: 1 };

// The same under both schemes.
const looks = {
  success: { background: '#f0f9f0', bar: '#22c55e' },
  error: { background: '#fef2f2', bar: '#ef4444' },
  warning: { background: '#fffbeb', bar: '#f59e0b' },
  info: { background: '#eff6ff', bar: '#3b82f6' },
  plain: { background: '#ffffff', bar: '#e5e5e5' },
};
const buttons = {
  primary: { fill: '#3b82f6', border: '#3b82f6', label: '#ffffff' },
  destructive: { fill: 'transparent', border: '#ef4444', label: '#ef4444' },
  default: { fill: 'transparent', border: '#d1d5db', label: '#4b5563' },
};

export function ToastItem({ toast, onHide }: Props) {
  const { title, message, variant, actions = [] } = toast;
  const { width } = useWindowDimensions();
  const fonts = useFontConfig();
  // A missing or unknown variant falls back to the plain look.
  const look = looks[variant ?? 'plain'] ?? looks.plain;
  const drop = useSharedValue(-100);
  const slide = useSharedValue(0);
  const opacity = useSharedValue(0);
  const exit = useExit(onHide);
  const { isLeaving, gone } = exit;
  const guard = useDragGuard();
  // When the finger last moved. The release passes it to releaseSpeed together with the reported
  // velocity.
  const movedAt = useRef(0);

  useEffect(() => {
    drop.set(withTiming(0, ENTRY));
    opacity.set(withTiming(1, ENTRY));
  }, [drop, opacity]);

  // The timer belongs to the toast, not to its id: it can't remove a later toast with the same id.
  const duration = toast.duration ?? STAYS;
  // A duration of zero or less starts no timer, so the toast stays until it is tapped, swiped or
  // answered. The cleanup stops a timer that would otherwise fire after the toast is gone.
  useEffect(() => {
    if (duration <= 0) return;
    const timer = setTimeout(gone, duration);
    return () => clearTimeout(timer);
  }, [duration, gone]);

  // For taps and buttons. Both animations last 200 ms, so the callback on the fade also marks the
  // end of the rise.
  const leave = (action?: OverlayAction) => {
    if (!exit.begins(action)) return;
    drop.set(withTiming(-100, EXIT));
    opacity.set(withTiming(0, EXIT, exit.played));
  };

  // The callbacks run on the JS thread, as they read refs and call plain functions such as
  // impactLight.
  const pan = Gesture.Pan()
    .runOnJS(true)
    .onStart(() => {
      guard.began();
      impactLight();
    })
    .onFinalize(guard.ended)
    .onUpdate(({ translationX }) => {
      // A finger may still be moving while the toast leaves; writing here would replace the
      // running exit animation.
      if (isLeaving.current) return;
      movedAt.current = Date.now();
      slide.set(translationX);
      // Fades with the distance: in a window 390 wide a drag of 78 gives 0.6, and from 136.5 on
      // the value stays at 0.3, so a held toast remains visible.
      opacity.set(Math.max(0.3, 1 - Math.abs(translationX) / (0.5 * width)));
    })
    .onEnd(({ translationX, velocityX }) => {
      if (isLeaving.current) return;
      // Springs back only if the drag was both short and slow. At a width of 390 that means up to
      // 117 and a speed of up to 1000; passing either limit sends the toast away.
      if (Math.abs(translationX) <= 0.3 * width && Math.abs(releaseSpeed(velocityX, movedAt.current)) <= 1000) {
        slide.set(withSpring(0, SPRING));
        opacity.set(withSpring(1, SPRING));
        return;
      }
      exit.begins();
      opacity.set(withTiming(0, { duration: 200 }));
      // The side follows the distance dragged, not the speed, so a toast pulled to the right
      // leaves on the right even if the finger was flicking back.
      slide.set(withTiming(translationX > 0 ? width : -width, { duration: 200, easing: Easing.out(Easing.cubic) }, exit.played));
    });
  // Off when the toast has buttons, so that a press beside them can't dismiss it unanswered.
  const tap = Gesture.Tap()
    .runOnJS(true)
    .enabled(actions.length === 0)
    .onEnd((_event, isRecognised) => {
      // The end of a tap is also reported when it failed, which must not close the toast.
      if (isRecognised) leave();
    });

  const place = useAnimatedStyle(
    () => ({ opacity: opacity.get(), transform: [{ translateY: drop.get() }, { translateX: slide.get() }] }),
    [opacity, drop, slide],
  );

  // Pan and tap are recognised side by side, so neither waits for the other to fail. The line
  // counts given to drawable match numberOfLines and have to change together.
  return (
    <GestureDetector gesture={Gesture.Simultaneous(pan, tap)}>
      <Animated.View
        ref={guard.box}
        role={variant === 'error' || variant === 'warning' ? 'alert' : 'status'}
        aria-live="polite"
        style={[styles.card, { backgroundColor: look.background, borderLeftColor: look.bar }, place]}
      >
        {title ? (
          <Text numberOfLines={2} style={[styles.title, { fontFamily: fonts.medium }]}>
            {drawable(title, 2)}
          </Text>
        ) : null}
        {message ? (
          <Text numberOfLines={6} style={[styles.message, { fontFamily: fonts.regular }]}>
            {drawable(message, 6)}
          </Text>
        ) : null}
        {actions.length > 0 && (
          <View style={styles.actions}>
            {actions.map((action) => {
              // An action without a style, or with one that has no entry, gets the default look.
              const { fill, border, label } = buttons[action.style ?? 'default'] ?? buttons.default;
              return (
                <Touchable
                  key={action.label}
                  hitSlop={6}
                  onPress={() => leave(action)}
                  style={[styles.button, { backgroundColor: fill, borderColor: border }]}
                >
                  <Text style={[styles.label, { fontFamily: fonts.medium, color: label }]}>{action.label}</Text>
                </Touchable>
              );
            })}
          </View>
        )}
      </Animated.View>
    </GestureDetector>
  );
}

/**
 * The text colours are fixed like the backgrounds, since theme colours could become unreadable on
 * these light cards.
 */
const styles = StyleSheet.create({
  card: {
    width: '100%',
    maxWidth: 480,
    marginBottom: 8,
    padding: 16,
    borderRadius: 12,
    borderLeftWidth: 4,
    boxShadow: '0 2px 4px rgba(0, 0, 0, 0.1)',
  },
  title: { fontSize: 16, color: '#1a1a1a', marginBottom: 4 },
  message: { fontSize: 14, lineHeight: 20, color: '#4a4a4a' },
  actions: { flexDirection: 'row', flexWrap: 'wrap', gap: 8, marginTop: 12 },
  button: { paddingHorizontal: 16, paddingVertical: 8, borderRadius: 8, borderWidth: 1 },
  label: { fontSize: 14 },
});
