/*
 * Draws one modal card with a title, a message and buttons, for the overlay layer and for the
 * platform's alerts alike. Buttons call leave directly, while a tap on the backdrop and the dialog
 * hook go through dismiss, which obeys wayOut. In both cases useExit has to let the exit begin,
 * then fade and shrinking run together and their end is reported back to it. The owner should drop
 * the modal only when onHide is called, or the exit is cut off.
 */
import { Fragment, useEffect, useId } from 'react';
import { Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import Animated, { Easing, useAnimatedStyle, useSharedValue, withSpring, withTiming } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, type ThemeColorTokens, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import type { OverlayAction, OverlayOptions } from './overlay-options';
import { useSheetPlace } from './sheet-place';
import { useDialog } from './use-dialog';
import { useExit } from './use-exit';

type Props = {
  /**
   * Only these three fields, so that an alert, which is no full overlay record, can be passed too.
   */
  modal: Pick<OverlayOptions, 'title' | 'message' | 'actions'>;
  isTopmost: boolean;
  onHide: () => void;
  /** The action of a tap beside the card and of Escape. Undefined: they only close. Null: only a button closes it. */
  wayOut?: OverlayAction | null;
};

/**
 * Used for both halves of the exit, so they end together and either could carry the callback.
 */
const EXIT = { duration: 200, easing: Easing.in(Easing.cubic) };
/**
 * Stands in when the actions are missing or empty, so a card always has a button. Its action does
 * nothing; the press just closes the card.
 */
const OK: OverlayAction = { label: 'OK', onPress: () => {}, style: 'primary' };

/**
 * A height of the window. The card's greatest width is also 420, but the two are independent.
 */
const LOW = 420;

/**
 * An action without a style gets the last look, the same as "default".
 */
const buttonLook = (style: OverlayAction['style'], colors: ThemeColorTokens) => {
  if (style === 'primary') return { fill: colors.colors_blue, border: colors.colors_blue, label: colors.gray_white };
  if (style === 'destructive') return { fill: 'transparent', border: colors.colors_red, label: colors.colors_red };
  return { fill: 'transparent', border: colors.separator_non_opaque, label: colors.labels_primary };
};

export function ModalItem({ modal, isTopmost, onHide, wayOut }: Props) {
  const { title, message, actions } = modal;
  const buttons = actions?.length ? actions : [OK];
  const { colors, colorScheme } = useTheme();
  const { width, height } = useWindowDimensions();
  const opacity = useSharedValue(0);
  const scale = useSharedValue(0.8);
  const exit = useExit(onHide);
  const place = useSheetPlace();
  // Links the message as the description, but only beside a title: a message alone is already the
  // dialog's label and would otherwise be given twice.
  const textId = useId();

  useEffect(() => {
    opacity.set(withTiming(1, { duration: 300, easing: Easing.out(Easing.cubic) }));
    scale.set(withSpring(1, { damping: 15, stiffness: 150, mass: 1 }));
  }, [opacity, scale]);

  // The action goes to exit.begins before anything moves; if that refuses, the card stays as it
  // is.
  const leave = (action?: OverlayAction) => {
    if (!exit.begins(action)) return;
    opacity.set(withTiming(0, EXIT));
    scale.set(withTiming(0.8, EXIT, exit.played));
  };
  // Modals from OverlayRenderer come without a wayOut, so here they leave with no action. Null
  // must be told apart from undefined, so a plain truth test would not do.
  const dismiss = () => {
    if (wayOut !== null) leave(wayOut);
  };
  // Takes dismiss and not leave, so that a null wayOut holds for the dialog hook as it does for
  // the backdrop.
  const box = useDialog(isTopmost, dismiss);
  // A long text scrolls above the buttons. In a very low window, as in a page zoomed to 400 %, text and buttons scroll together.
  const isLow = height < LOW;
  // Exactly one of the two scrolls, which avoids a scroll view inside another. When the window
  // crosses the limit while the card is open, the element types change and React mounts the
  // content anew.
  const [Frame, Words] = isLow ? [ScrollView, View] : [Fragment, ScrollView];
  // A shadow doesn't set a dark card off against a dark screen.
  const edge = colorScheme === 'dark' ? { borderWidth: 1, borderColor: colors.separator_opaque } : styles.shadow;

  // The fade covers the whole layer, backdrop included; the scale applies to the card alone.
  const fade = useAnimatedStyle(() => ({ opacity: opacity.get() }), [opacity]);
  const grow = useAnimatedStyle(() => ({ transform: [{ scale: scale.get() }] }), [scale]);

  return (
    <Animated.View
      ref={box}
      role="alertdialog"
      aria-modal
      aria-label={title || message}
      {...(title && message && { 'aria-describedby': textId })}
      style={[styles.layer, place, fade]}
    >
      <Pressable
        accessible={false}
        tabIndex={-1}
        onPress={dismiss}
        style={[StyleSheet.absoluteFill, { backgroundColor: colors.overlay_modal }]}
      />
      <Animated.View
        style={[
          styles.card,
          {
            maxWidth: Math.min(width - 64, 420),
            maxHeight: isLow ? height - 32 : height - 96,
            backgroundColor: colors.fill_primary,
          },
          edge,
          grow,
        ]}
      >
        <Frame>
          {title ? (
            <QueltText
              role="heading"
              BodyEmphasized
              color={colors.labels_primary}
              style={[styles.text, { marginBottom: message ? 8 : 20 }]}
            >
              {title}
            </QueltText>
          ) : null}
          {message ? (
            <Words style={styles.message}>
              <QueltText id={textId} BodyRegular color={colors.labels_secondary} style={styles.text}>
                {message}
              </QueltText>
            </Words>
          ) : null}
          <View style={[styles.buttons, buttons.length > 2 && styles.column]}>
            {buttons.map((action) => {
              const { fill, border, label } = buttonLook(action.style, colors);
              return (
                <Touchable
                  key={action.label}
                  aria-pressed={action.isChosen}
                  activeOpacity={0.6}
                  onPress={() => leave(action)}
                  style={[styles.button, { backgroundColor: fill, borderColor: border }]}
                >
                  <QueltText BodyEmphasized color={label} style={styles.text}>
                    {action.label}
                  </QueltText>
                </Touchable>
              );
            })}
          </View>
        </Frame>
      </Animated.View>
    </Animated.View>
  );
}

/**
 * One or two buttons stand in a row that may wrap, three or more in a column. The message may
 * shrink but not grow, so a short text leaves no empty space and a long one gives way to the
 * buttons. In a window of 390 by 780 the card is at most 326 wide and 684 high.
 */
const styles = StyleSheet.create({
  layer: { position: 'absolute', inset: 0, zIndex: 10001, alignItems: 'center', justifyContent: 'center' },
  card: { minWidth: 240, padding: 24, borderRadius: 16 },
  shadow: { boxShadow: '0 4px 8px rgba(0, 0, 0, 0.25)' },
  text: CENTRED,
  message: { flexGrow: 0, flexShrink: 1, marginBottom: 24 },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', gap: 12 },
  column: { flexDirection: 'column', flexWrap: 'nowrap', alignSelf: 'stretch' },
  button: { minWidth: 80, paddingHorizontal: 24, paddingVertical: 12, borderRadius: 8, borderWidth: 1 },
});
