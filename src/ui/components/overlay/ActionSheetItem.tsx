/*
 * Draws one action sheet that slides up from the window's lower edge over a fading backdrop. A
 * press on an action, on Cancel or on the backdrop goes through a single function, leave, which
 * first asks useExit whether the exit may begin and then plays the way out. The end of that
 * animation is reported back to useExit, which was given onHide. The sheet thus has to stay
 * mounted until its exit has played.
 */
import { Fragment, useEffect } from 'react';
import { Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import Animated, { Easing, useAnimatedStyle, useSharedValue, withSpring, withTiming } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, useTheme } from '@/ui/design';
import { Separator } from '@/ui/design/components/Separator';
import { CENTRED } from '@/ui/design/typography/line-ends';
import type { OverlayAction, OverlayRecord } from './overlay-options';
import { SHEET_WIDTH, useIsCentred, useSheetPlace } from './sheet-place';
import { useDialog } from './use-dialog';
import { useExit } from './use-exit';

/**
 * Where several overlays are open, OverlayRenderer sets isTopmost for one of them, and it is
 * passed on to useDialog.
 */
type Props = { actionSheet: OverlayRecord; isTopmost: boolean; onHide: () => void };

export function ActionSheetItem({ actionSheet, isTopmost, onHide }: Props) {
  // Without actions the sheet still offers Cancel. Labels serve as React keys, so they must differ
  // within one sheet.
  const { title, message, actions = [] } = actionSheet;
  const { colors } = useTheme();
  const { height } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  const opacity = useSharedValue(0);
  // A whole window height down, so the sheet starts out of view whatever its own height is.
  const offset = useSharedValue(height);
  const exit = useExit(onHide);
  const place = useSheetPlace();
  const isCentred = useIsCentred();

  useEffect(() => {
    opacity.set(withTiming(1, { duration: 300, easing: Easing.out(Easing.cubic) }));
    offset.set(withSpring(0, { damping: 20, stiffness: 200, mass: 0.8 }));
  }, [opacity, offset]);

  // Called without an action by the backdrop and by Cancel. If exit.begins refuses, no animation
  // starts. The played callback hangs on the slide, because it lasts 250 ms and the fade only 200:
  // tied to the fade, it would report the end while the sheet is still moving.
  const leave = (action?: OverlayAction) => {
    if (!exit.begins(action)) return;
    opacity.set(withTiming(0, { duration: 200, easing: Easing.in(Easing.cubic) }));
    offset.set(withTiming(height, { duration: 250, easing: Easing.in(Easing.cubic) }, exit.played));
  };
  const box = useDialog(isTopmost, leave);

  // Backdrop and sheet have separate styles: one only fades, the other only slides, and the layer
  // around both stays still.
  const fade = useAnimatedStyle(() => ({ opacity: opacity.get() }), [opacity]);
  const rise = useAnimatedStyle(() => ({ transform: [{ translateY: offset.get() }] }), [offset]);
  // Shared by the main card and the Cancel button, which are two cards with a gap between them.
  const card = [styles.card, { backgroundColor: colors.background_grouped_secondary }];

  return (
    <View ref={box} role="dialog" aria-modal aria-label={title || message} style={[styles.layer, place]}>
      <Animated.View style={[StyleSheet.absoluteFill, fade]}>
        <Pressable
          accessible={false}
          tabIndex={-1}
          onPress={() => leave()}
          style={[StyleSheet.absoluteFill, { backgroundColor: colors.overlay_modal }]}
        />
      </Animated.View>
      <Animated.View style={[styles.sheet, { marginBottom: insets.bottom + 8, maxHeight: height - insets.top - insets.bottom - 32 }, rise]}>
        <View style={[card, styles.main]}>
          <View style={[styles.handle, !isCentred && { backgroundColor: colors.labels_tertiary }]} />
          <View style={styles.header}>
            {title ? (
              <QueltText role="heading" Title3_Emphasized color={colors.labels_primary} style={styles.text}>
                {title}
              </QueltText>
            ) : null}
            {message ? (
              <QueltText FootnoteRegular color={colors.labels_secondary} style={[styles.text, { marginTop: 4 }]}>
                {message}
              </QueltText>
            ) : null}
          </View>
          <Separator />
          <ScrollView style={styles.rows} bounces={false}>
            {actions.map((action, index) => (
              <Fragment key={action.label}>
                {index > 0 && <Separator />}
                <Touchable
                  activeOpacity={0.6}
                  onPress={() => leave(action)}
                  style={[styles.row, index === actions.length - 1 && styles.last]}
                >
                  <QueltText
                    BodyRegular
                    numberOfLines={1}
                    color={action.style === 'destructive' ? colors.colors_red : colors.labels_primary}
                    style={styles.text}
                  >
                    {action.label}
                  </QueltText>
                </Touchable>
              </Fragment>
            ))}
          </ScrollView>
        </View>
        <Touchable activeOpacity={0.6} onPress={() => leave()} style={[card, styles.row, styles.cancel]}>
          <QueltText BodyEmphasized color={colors.colors_blue} style={styles.text}>
            Cancel
          </QueltText>
        </Touchable>
      </Animated.View>
    </View>
  );
}

/**
 * The sheet's maxHeight works through main and rows, which may both shrink: a long list scrolls
 * while title and Cancel stay in view. In a window 780 high with insets of 40 and 20 the sheet
 * gets at most 688 and stands 28 above the lower edge, which leaves 64 free at the top. The handle
 * keeps its space on a centred sheet too and merely has no colour there.
 */
const styles = StyleSheet.create({
  layer: { position: 'absolute', inset: 0, zIndex: 10001, alignItems: 'center', justifyContent: 'flex-end', paddingHorizontal: 8 },
  sheet: { width: '100%', maxWidth: SHEET_WIDTH },
  card: { borderRadius: 16, overflow: 'hidden' },
  main: { flexShrink: 1 },
  handle: { alignSelf: 'center', width: 36, height: 5, borderRadius: 2.5, marginTop: 8, marginBottom: 4 },
  header: { alignItems: 'center', paddingHorizontal: 16, paddingVertical: 12 },
  text: CENTRED,
  rows: { flexGrow: 0, flexShrink: 1 },
  row: { height: 50, alignItems: 'center', justifyContent: 'center', paddingHorizontal: 16 },
  last: { borderBottomLeftRadius: 16, borderBottomRightRadius: 16 },
  cancel: { marginTop: 8 },
});
