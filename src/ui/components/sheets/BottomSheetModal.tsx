/*
 * Wraps `SlideUpSheet` with a handle, a header, two heights and the rules for who may open or
 * close it. The open state lives here: it follows `visible`, but the person and the `ref` can
 * change it too. Closing only sets that state; `onClose` is handed on as `onGone`, so the caller
 * hears of it from the sheet and not from the press.
 */
import { type ComponentType, type ReactNode, type Ref, useImperativeHandle, useState } from 'react';
import { type StyleProp, StyleSheet, useWindowDimensions, View, type ViewStyle } from 'react-native';
import { useTheme } from '@/ui/design';
import { useIsCentred } from '../overlay/sheet-place';
import { WayOut } from '../overlay/WayOut';
import { BottomSheetHeader } from './BottomSheetHeader';
import { SlideUpSheet } from './SlideUpSheet';

type Props = {
  visible: boolean;
  /** Once for each opening, when the sheet has gone, whoever closed it. */
  onClose?: () => void;
  /** The sheet has moved to another of its heights; -1 is the closed one. */
  onChange?: (index: number) => void;
  children?: ReactNode;
  headerTitle?: string;
  /** what a sheet without a title is called */
  label?: string;
  subtitle?: string;
  showBackButton?: boolean;
  onBackPress?: () => void;
  /**
   * A component and not an element, drawn without props after the children. It should keep its
   * identity between renders, or React mounts it anew each time.
   */
  footerComponent?: ComponentType;
  initialHeight?: number;
  enableDynamicSizing?: boolean;
  enableContentPanningGesture?: boolean;
  animationDuration?: number;
  /** Once the sheet has been shown, only the person closes it, not `visible`. */
  keepMounted?: boolean;
  backgroundStyle?: StyleProp<ViewStyle>;
  modalViewStyle?: StyleProp<ViewStyle>;
  isRenderBackdrop?: boolean;
  /**
   * `present` and `dismiss` work on the inner state and leave the caller's `visible` as it is.
   */
  ref?: Ref<{ present: () => void; dismiss: () => void }>;
};

const HIGHEST = 0.9;
const DARKNESS = 0.7;

/** The standard bottom sheet. */
export function BottomSheetModal({
  visible,
  onClose,
  onChange,
  children,
  headerTitle,
  label,
  subtitle,
  showBackButton,
  onBackPress,
  footerComponent: Footer,
  initialHeight = 400,
  enableDynamicSizing = true,
  enableContentPanningGesture = true,
  animationDuration = 250,
  keepMounted = false,
  backgroundStyle,
  modalViewStyle,
  isRenderBackdrop = false,
  ref,
}: Props) {
  const { colors } = useTheme();
  const isCentred = useIsCentred();
  const { height, fontScale } = useWindowDimensions();
  // In a window 800 high this is 720. With `initialHeight` 400, a font scale of 1.5 makes the
  // lower height 600, and a scale of 2 would make it 800 but is held at 720. A scale below 1 does
  // not shrink it.
  const highest = height * HIGHEST;
  // Large text needs more room.
  const lowest = Math.min(highest, initialHeight * Math.max(1, fontScale));

  const [isOpen, setOpen] = useState(visible);
  // The props as last seen, compared during render so that `isOpen` is right before anything is
  // drawn. `setTold` must run with each difference, or the condition would stay true and the
  // component would render without end.
  const [told, setTold] = useState({ visible, keepMounted });
  if (told.visible !== visible || told.keepMounted !== keepMounted) {
    setTold({ visible, keepMounted });
    // With `keepMounted`, a `visible` that turns false is noted but does not close the sheet.
    // After the person has closed it, `visible` has to go to false and back to true to open it
    // again.
    if (visible || !keepMounted) setOpen(visible);
  }
  const dismiss = () => setOpen(false);
  // The empty list is enough because React keeps `setOpen` the same, so the handle stays the same
  // as well.
  useImperativeHandle(ref, () => ({ present: () => setOpen(true), dismiss: () => setOpen(false) }), []);

  // Without a `headerTitle` there is no header and so no close button, and `WayOut` is drawn in
  // its stead. In a centred sheet the handle has no colour and only keeps its space.
  return (
    <SlideUpSheet
      isOpen={isOpen}
      onDismiss={dismiss}
      onGone={onClose}
      onRest={onChange}
      label={headerTitle ?? label}
      heights={[lowest, highest]}
      isFitted={enableDynamicSizing}
      staysNear
      isPulledByContent={enableContentPanningGesture}
      duration={animationDuration}
      dims={isRenderBackdrop ? animationDuration : undefined}
      darkness={DARKNESS}
      style={[styles.background, { backgroundColor: colors.fill_tertiary }, backgroundStyle, modalViewStyle]}
      head={
        <>
          <View style={[styles.handle, !isCentred && { backgroundColor: colors.labels_tertiary }]} />
          {headerTitle ? (
            <BottomSheetHeader
              title={headerTitle}
              subtitle={subtitle}
              showBackButton={showBackButton}
              onBackPress={onBackPress}
              onClosePress={dismiss}
            />
          ) : null}
        </>
      }
    >
      {children}
      {Footer && <Footer />}
      {!headerTitle && <WayOut onPress={dismiss} />}
    </SlideUpSheet>
  );
}

const styles = StyleSheet.create({
  background: { borderTopLeftRadius: 16, borderTopRightRadius: 16 },
  handle: { alignSelf: 'center', width: 36, height: 5, borderRadius: 4, marginVertical: 10 },
});
