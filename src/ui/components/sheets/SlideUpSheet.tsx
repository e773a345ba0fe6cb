import { Portal } from '@gorhom/portal';
import { type ReactNode, useCallback, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import {
  KeyboardAvoidingView,
  Platform,
  Pressable,
  type StyleProp,
  StyleSheet,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Gesture, GestureDetector, PointerType } from '@/platform/motion/gestures';
import Animated, { Easing, scheduleOnRN, useAnimatedStyle, useSharedValue, withTiming } from '@/platform/motion/motion';
import { useTheme } from '@/ui/design';
import { useKeyboardStatus } from '../fields/keyboard-height';
import { releaseSpeed } from '../overlay/release-speed';
import { SHEET_WIDTH, useIsCentred, useSheetPlace } from '../overlay/sheet-place';
import { useDialog } from '../overlay/use-dialog';
import { useDragGuard } from '../overlay/use-drag-guard';
import { SheetScrollContext, useSheetScroll } from './SheetScrollView';
import { CLOSED_HEIGHT, settle, settleNear } from './sheet-drag';
import { leave, whenNoneLeaves } from './sheet-order';

type Props = {
  isOpen: boolean;
  /** The person wants it closed: a press beside it, Escape, the back button, a flick. The sheet never closes itself. */
  onDismiss: () => void;
  /** It has slid out. */
  onGone?: () => void;
  label?: string;
  /** What it can be dragged by. */
  head: ReactNode;
  children?: ReactNode;
  /** The heights at which it rests, from the one at which it opens to the highest. */
  heights: [number, number];
  /** Its height follows from its content; a drag can only close it. */
  isNatural?: boolean;
  /** Adds the height of its content to `heights`. */
  isFitted?: boolean;
  /** It rests at the height nearest to where it is left, not always at the first. */
  staysNear?: boolean;
  /** told where it rests, by its place among the heights; -1 when it closes */
  onRest?: (index: number) => void;
  isPulledByContent?: boolean;
  /** how long it takes to come and to go */
  duration?: number;
  /** how long the backdrop takes to fade in; missing: there is none */
  dims?: number;
  /** the backdrop's opacity */
  darkness?: number;
  columnStyle?: StyleProp<ViewStyle>;
  style?: StyleProp<ViewStyle>;
};

/** A centred sheet doesn't slide in from the edge, but moves this far while it fades in. */
const APPROACH = 24;
const SETTLING = { duration: 200, easing: Easing.bezier(0.25, 0.1, 0.25, 1) };

/** The one base of all sheets. A sheet that is opened while one is still leaving, itself or another, waits until that has gone. */
export function SlideUpSheet({ onGone, ...props }: Props) {
  const { isOpen } = props;
  const [phase, setPhase] = useState<'gone' | 'up' | 'leaving'>('gone');
  if (phase === 'up' && !isOpen) setPhase('leaving');
  // A layout effect, since these run before all effects: when one render closes a sheet and opens another, the leaving one is marked first.
  useLayoutEffect(() => (phase === 'leaving' ? leave() : undefined), [phase]);
  useEffect(
    () => (phase === 'gone' && isOpen ? whenNoneLeaves(() => latest.current.isOpen && setPhase('up')) : undefined),
    [phase, isOpen],
  );

  const latest = useRef({ isOpen, onGone });
  latest.current = { isOpen, onGone };
  // While it leaves it keeps its last props: the caller may have changed them already for the next opening.
  const shown = useRef(props);
  if (phase === 'up' && isOpen) shown.current = props;
  const hasGone = useRef(false);
  const gone = useCallback(() => {
    hasGone.current = true;
    setPhase('gone');
  }, []);
  // Told in the commit, not before: an opening that came in the same moment is known by then. That is no close, it comes up again.
  useLayoutEffect(() => {
    if (phase !== 'gone' || !hasGone.current) return;
    hasGone.current = false;
    if (!latest.current.isOpen) latest.current.onGone?.();
  }, [phase]);
  // The portal host renders all sheets as siblings. Without keys, removing one would mount the others again, and what is typed in them
  // would be lost.
  const id = useId();
  return phase === 'gone' ? null : (
    <Portal hostName="message-portal">
      <Sheet key={id} {...shown.current} isOpen={phase === 'up'} onGone={gone} />
    </Portal>
  );
}

function Sheet(props: Props & { onGone: () => void }) {
  const { isOpen, onGone, isNatural = false, isFitted = false, staysNear = false, duration = 300, dims, darkness = 1 } = props;
  const latest = useRef(props);
  latest.current = props;
  const close = () => latest.current.onDismiss();
  const { colors, colorScheme } = useTheme();
  const { height: screen } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();
  const place = useSheetPlace();
  const isCentred = useIsCentred();
  const dialog = useDialog(isOpen, close, 'sheet');

  const risen = useSharedValue(0);
  const drawnHeight = useSharedValue(screen);
  const backdrop = useSharedValue(0);
  useEffect(() => {
    const way = { duration, easing: Easing.out(Easing.cubic) };
    backdrop.set(isOpen ? withTiming(darkness, { duration: dims }) : withTiming(0, way));
    risen.set(withTiming(isOpen ? 1 : 0, way, (isFinished) => void (isFinished && !isOpen && scheduleOnRN(onGone))));
  }, [isOpen, onGone, duration, dims, darkness, risen, backdrop]);

  const [head, setHead] = useState(0);
  const [content, setContent] = useState(0);
  const highest = props.heights[1];
  const fitted = isFitted && content ? Math.min(highest, head + content + bottom) : undefined;
  const heights = fitted ? [...props.heights, fitted].sort((a, b) => a - b) : props.heights;
  const [chosen, setChosen] = useState(0);
  // While the keyboard is open the sheet has its greatest height.
  const isWriting = useKeyboardStatus();
  const resting = isCentred && fitted ? heights.indexOf(fitted) : chosen;
  const at = isWriting && staysNear ? heights.length - 1 : resting;
  const target = heights[at] ?? highest;
  const height = useSharedValue(target);
  const settling = staysNear ? { ...SETTLING, duration } : SETTLING;
  const settlingTime = settling.duration;
  useEffect(() => {
    // Heights that are measured while it slides in are set at once; an animation of the height would fight the one of the slide.
    if (isOpen) height.set(risen.get() < 1 ? target : withTiming(target, { ...SETTLING, duration: settlingTime }));
  }, [isOpen, target, settlingTime, height, risen]);
  useEffect(() => latest.current.onRest?.(isOpen ? at : -1), [isOpen, at]);

  const { box, began, ended } = useDragGuard();
  const scroll = useSheetScroll();
  const start = useSharedValue(0);
  const movedAt = useSharedValue(0);
  const isHeld = useSharedValue(false);
  const drag = (isByHead: boolean) =>
    Gesture.Pan()
      .enabled(!isCentred)
      .onStart(({ pointerType }) => {
        // In the content a mouse selects text, and content that is scrolled down scrolls up before the sheet moves.
        isHeld.set(isByHead || (pointerType !== PointerType.MOUSE && scroll.offset.get() <= 0));
        start.set(height.get());
        if (isByHead) scheduleOnRN(began);
      })
      .onUpdate(({ translationY }) => {
        if (!isHeld.get()) return;
        movedAt.set(Date.now());
        height.set(Math.min(highest, Math.max(CLOSED_HEIGHT, start.get() - translationY)));
      })
      .onEnd(({ velocityY }) => {
        if (!isHeld.get()) return;
        const release = { velocity: releaseSpeed(velocityY, movedAt.get()), height: height.get(), heights };
        const next = staysNear ? settleNear(release) : settle(release);
        if (next === null) scheduleOnRN(close);
        else {
          height.set(withTiming(next, settling));
          scheduleOnRN(setChosen, heights.indexOf(next));
        }
      })
      .onFinalize(() => {
        if (isByHead) scheduleOnRN(ended);
      });

  const dim = useAnimatedStyle(() => ({ opacity: backdrop.get() }), [backdrop]);
  const rise = useAnimatedStyle(
    () => ({
      transform: [{ translateY: (1 - risen.get()) * (isCentred ? APPROACH : drawnHeight.get()) }],
      ...(isCentred ? { opacity: risen.get() } : {}),
      ...(isNatural ? {} : { height: height.get() }),
    }),
    [risen, drawnHeight, height, isNatural, isCentred],
  );
  const radius = StyleSheet.flatten(props.style)?.borderTopLeftRadius;
  const whole = isCentred && { borderBottomLeftRadius: radius, borderBottomRightRadius: radius };
  const body = (
    <View style={[!isNatural && styles.fill, { paddingBottom: bottom }]}>
      {isFitted ? <View onLayout={({ nativeEvent }) => setContent(nativeEvent.layout.height)}>{props.children}</View> : props.children}
    </View>
  );

  return (
    <View ref={dialog} role="dialog" aria-modal aria-label={props.label || undefined} style={[styles.layer, !isOpen && styles.leaving]}>
      {dims !== undefined && (
        <Animated.View style={[StyleSheet.absoluteFill, dim]}>
          <Pressable accessible={false} tabIndex={-1} onPress={close} style={[styles.fill, { backgroundColor: colors.overlay_modal }]} />
        </Animated.View>
      )}
      <KeyboardAvoidingView behavior={Platform.OS === 'ios' ? 'padding' : 'height'} style={styles.room}>
        <View style={[styles.column, place, { paddingTop: top }, props.columnStyle]}>
          <Animated.View
            onLayout={({ nativeEvent }) => drawnHeight.set(nativeEvent.layout.height)}
            style={[
              styles.sheet,
              props.style,
              colorScheme === 'dark' && [styles.edge, { borderColor: colors.separator_opaque, borderBottomWidth: isCentred ? 1 : 0 }],
              whole,
              rise,
            ]}
          >
            <GestureDetector gesture={drag(true)}>
              <View ref={box} onLayout={({ nativeEvent }) => setHead(nativeEvent.layout.height)}>
                {props.head}
              </View>
            </GestureDetector>
            {props.isPulledByContent ? (
              <SheetScrollContext value={scroll}>
                <GestureDetector
                  gesture={drag(false).activeOffsetY(10).failOffsetY(-10).simultaneousWithExternalGesture(scroll.gesture)}
                  touchAction="pan-y"
                  userSelect="auto"
                >
                  {body}
                </GestureDetector>
              </SheetScrollContext>
            ) : (
              body
            )}
          </Animated.View>
        </View>
      </KeyboardAvoidingView>
    </View>
  );
}

const styles = StyleSheet.create({
  // Calls and notices lie above.
  layer: { position: 'absolute', inset: 0, zIndex: 9000 },
  // A leaving sheet takes no more presses: they go to what is behind it.
  leaving: { pointerEvents: 'none' },
  fill: { flex: 1 },
  room: { flex: 1, pointerEvents: 'box-none' },
  column: { flex: 1, alignItems: 'center', justifyContent: 'flex-end', pointerEvents: 'box-none' },
  sheet: { width: '100%', maxWidth: SHEET_WIDTH, maxHeight: '100%', overflow: 'hidden' },
  // Nothing else sets a dark sheet off against a dark screen.
  edge: { borderWidth: 1 },
});
