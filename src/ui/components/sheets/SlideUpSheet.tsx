import { type ReactNode, useEffect } from 'react';
import {
  KeyboardAvoidingView,
  Modal,
  Platform,
  Pressable,
  type StyleProp,
  StyleSheet,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { Gesture, GestureDetector, GestureHandlerRootView } from 'react-native-gesture-handler';
import Animated, { Easing, useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { scheduleOnRN } from 'react-native-worklets';
import { useGlobalState } from '@/api/session/global-state';
import { SPACING_4, SPACING_12, SPACING_18 } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { iconPaths, marks } from '../icons/drawings';
import { IconButton } from '../icons/IconButton';
import { releaseSpeed } from '../overlay/release-speed';
import { useDialog } from '../overlay/use-dialog';
import { useDragGuard } from '../overlay/use-drag-guard';
import { CLOSED_HEIGHT, settle } from './sheet-drag';

export type SlideUpProps = {
  visible: boolean;
  /** The sheet never hides itself: it asks. */
  onRequestClose: () => void;
  headerTitle?: string;
  subtitle?: string;
  showbackIcon?: boolean;
  handleback?: () => void;
  /** The sheet's height follows the drag of its header. */
  isSwipeable?: boolean;
  initialHeight?: number;
  centeredStyle?: StyleProp<ViewStyle>;
  modalViewStyle?: StyleProp<ViewStyle>;
  children?: ReactNode;
};

/** In what the two kinds of sheet differ. */
export type SlideUpLook = {
  fadeIn: number;
  fallBack: number;
  /** Nothing is seen while the hidden sheet slides out. */
  vanishes: boolean;
  sheet?: ViewStyle;
  head: ViewStyle;
  row: ViewStyle;
  body?: ViewStyle;
  title: ReactNode;
};

const CURVE = { duration: 200, easing: Easing.bezier(0.25, 0.1, 0.25, 1) };

/** A sheet in the system's own modal, with a header that can be dragged and flicked shut. */
export function SlideUpSheet({ look, ...props }: SlideUpProps & { look: SlideUpLook }) {
  const { visible, onRequestClose, isSwipeable = false, children } = props;
  const { colors } = useAppTheme();
  const { height: screen, width } = useWindowDimensions();
  const { statusBarvalue } = useGlobalState();
  const { bottom } = useSafeAreaInsets();
  const initial = props.initialHeight ?? screen / 1.28;
  const highest = screen - statusBarvalue;

  const height = useSharedValue(initial);
  const start = useSharedValue(0);
  const movedAt = useSharedValue(0);
  const backdrop = useSharedValue(0);

  useEffect(() => {
    if (visible) backdrop.set(withTiming(1, { duration: look.fadeIn }));
    else backdrop.set(0);
    height.set(withTiming(initial, { duration: look.fallBack }));
  }, [visible, initial, look.fadeIn, look.fallBack, backdrop, height]);

  const close = () => {
    backdrop.set(0);
    onRequestClose();
  };
  const { box, began, ended } = useDragGuard();
  const drag = Gesture.Pan()
    .onStart(() => {
      start.set(height.get());
      scheduleOnRN(began);
    })
    .onUpdate(({ translationY }) => {
      movedAt.set(Date.now());
      height.set(Math.min(highest, Math.max(CLOSED_HEIGHT, start.get() - translationY)));
    })
    .onEnd(({ velocityY }) => {
      const next = settle({ velocity: releaseSpeed(velocityY, movedAt.get()), height: height.get(), initial, highest });
      height.set(withTiming(next ?? 0, CURVE));
      if (next === null) scheduleOnRN(close);
    })
    .onFinalize(() => scheduleOnRN(ended));

  const dim = useAnimatedStyle(() => ({ opacity: backdrop.get() }), [backdrop]);
  const stretch = useAnimatedStyle(() => (isSwipeable ? { height: height.get() } : {}), [height, isSwipeable]);

  return (
    <Modal transparent statusBarTranslucent navigationBarTranslucent visible={visible} animationType="slide" onRequestClose={close}>
      <Dialog isOpen={visible} dismiss={close} label={props.headerTitle}>
        <KeyboardAvoidingView behavior={Platform.OS === 'ios' ? 'padding' : 'height'} style={styles.fill}>
          <View style={[styles.column, props.centeredStyle, look.vanishes && !visible && { opacity: 0 }]}>
            {visible && (
              <Animated.View style={[StyleSheet.absoluteFill, dim]}>
                <Pressable
                  accessible={false}
                  tabIndex={-1}
                  onPress={close}
                  style={[styles.fill, { backgroundColor: colors.overlay_modal }]}
                />
              </Animated.View>
            )}
            <Animated.View style={[styles.wide, width > 640 && styles.narrow, look.sheet, props.modalViewStyle, stretch]}>
              <GestureHandlerRootView style={isSwipeable ? styles.fill : styles.natural}>
                <GestureDetector gesture={drag}>
                  <View ref={box} style={[styles.head, look.head]}>
                    <View style={[styles.handle, { backgroundColor: colors.figure_tertiary }]} />
                    <View style={[styles.row, look.row]}>
                      {look.title}
                      {props.showbackIcon && (
                        <IconButton
                          aria-label="Back"
                          hitSlop={10}
                          onPress={() => props.handleback?.()}
                          style={[styles.button, { left: SPACING_18 }]}
                        >
                          <Drawing path={iconPaths.backArrow} width={24} height={24} color={colors.figure_gray} />
                        </IconButton>
                      )}
                      <IconButton aria-label="Close" hitSlop={10} onPress={close} style={[styles.button, { right: SPACING_18 }]}>
                        <Drawing path={marks.close} width={24} height={24} color={colors.figure_gray} />
                      </IconButton>
                    </View>
                  </View>
                </GestureDetector>
                <View style={[{ paddingBottom: bottom }, isSwipeable && styles.fill, look.body]}>{children}</View>
              </GestureHandlerRootView>
            </Animated.View>
          </View>
        </KeyboardAvoidingView>
      </Dialog>
    </Modal>
  );
}

type DialogProps = { isOpen: boolean; dismiss: () => void; label?: string; children: ReactNode };

/** Lies inside the modal, whose content exists only while it is shown. */
function Dialog({ isOpen, dismiss, label, children }: DialogProps) {
  // The browser's modal takes the keyboard back for as long as it is there.
  const box = useDialog(isOpen, dismiss, undefined, true);
  return (
    <View ref={box} aria-label={label} style={styles.fill}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  wide: { width: '100%' },
  narrow: { maxWidth: 640 },
  natural: { flex: 0 },
  column: { flex: 1, alignItems: 'center', justifyContent: 'flex-end' },
  head: { paddingTop: SPACING_4, overflow: 'hidden' },
  handle: { alignSelf: 'center', width: 64, height: 5, borderRadius: 4 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    minHeight: 52,
    paddingHorizontal: SPACING_18,
    paddingVertical: SPACING_12,
  },
  button: { position: 'absolute' },
});
