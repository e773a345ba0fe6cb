import {
  BottomSheetBackdrop,
  type BottomSheetBackdropProps,
  type BottomSheetModalProps,
  BottomSheetView,
  BottomSheetModal as PlatformSheet,
  useBottomSheetTimingConfigs,
} from '@gorhom/bottom-sheet';
import { type ReactNode, type Ref, useCallback, useEffect, useImperativeHandle, useRef } from 'react';
import { type StyleProp, StyleSheet, useWindowDimensions, View, type ViewStyle } from 'react-native';
import { Easing } from 'react-native-reanimated';
import { useTheme } from '@/ui/design';
import { useDialog } from '../overlay/use-dialog';
import { BottomSheetHeader } from './BottomSheetHeader';

type Props = {
  visible: boolean;
  /** Once for each opening, when the sheet has gone, whoever closed it. */
  onClose?: () => void;
  onChange?: (index: number) => void;
  children?: ReactNode;
  headerTitle?: string;
  subtitle?: string;
  showBackButton?: boolean;
  onBackPress?: () => void;
  footerComponent?: BottomSheetModalProps['footerComponent'];
  initialHeight?: number;
  enableDynamicSizing?: boolean;
  enableContentPanningGesture?: boolean;
  animationDuration?: number;
  /** Once shown, `visible` turning false leaves the sheet to the person. */
  keepMounted?: boolean;
  backgroundStyle?: StyleProp<ViewStyle>;
  modalViewStyle?: StyleProp<ViewStyle>;
  isRenderBackdrop?: boolean;
  ref?: Ref<PlatformSheet>;
};

const HIGHEST = 0.9;
const WIDEST = 640;

/** The standard bottom sheet. What it holds is drawn by the sheet host and reaches only the contexts above that host. */
export function BottomSheetModal({
  visible,
  onClose,
  onChange,
  children,
  headerTitle,
  subtitle,
  showBackButton,
  onBackPress,
  footerComponent,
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
  const { width, height, fontScale } = useWindowDimensions();
  // Large text needs more room.
  const lowest = initialHeight * Math.max(1, fontScale);
  const sheet = useRef<PlatformSheet>(null);
  useImperativeHandle(ref, () => sheet.current as PlatformSheet);
  const timing = useBottomSheetTimingConfigs({ duration: animationDuration, easing: Easing.out(Easing.cubic) });

  const { dismiss, dismissed, moved } = useShown(sheet, visible, keepMounted, onClose);

  const backdrop = useCallback(
    (props: BottomSheetBackdropProps) => (
      <BottomSheetBackdrop
        {...props}
        appearsOnIndex={0}
        disappearsOnIndex={-1}
        opacity={0.7}
        pressBehavior="close"
        accessible={false}
        accessibilityRole="none"
        style={[props.style, { backgroundColor: colors.overlay_modal }]}
      />
    ),
    [colors.overlay_modal],
  );

  const content = (
    <SheetContent fills={!enableDynamicSizing} onDismiss={dismiss} label={headerTitle}>
      {headerTitle ? (
        <BottomSheetHeader
          title={headerTitle}
          subtitle={subtitle}
          showBackButton={showBackButton}
          onBackPress={onBackPress}
          onClosePress={dismiss}
        />
      ) : null}
      {children}
    </SheetContent>
  );

  return (
    <PlatformSheet
      ref={sheet}
      // Else a screen reader takes the whole sheet for one thing, a slider.
      accessible={false}
      accessibilityRole="none"
      accessibilityLabel=""
      snapPoints={lowest < height * HIGHEST ? [lowest, `${HIGHEST * 100}%`] : [`${HIGHEST * 100}%`]}
      animationConfigs={timing}
      enablePanDownToClose
      enableDismissOnClose
      enableContentPanningGesture={enableContentPanningGesture}
      enableDynamicSizing={enableDynamicSizing}
      maxDynamicContentSize={height * HIGHEST}
      keyboardBehavior="extend"
      keyboardBlurBehavior="restore"
      android_keyboardInputMode="adjustResize"
      backgroundStyle={[styles.background, { backgroundColor: colors.fill_tertiary }, backgroundStyle, modalViewStyle]}
      handleIndicatorStyle={[styles.handle, { backgroundColor: colors.labels_tertiary }]}
      backdropComponent={isRenderBackdrop ? backdrop : undefined}
      footerComponent={footerComponent}
      onAnimate={moved}
      onChange={(index) => {
        if (index >= 0) moved();
        onChange?.(index);
      }}
      onDismiss={dismissed}
      style={width > WIDEST && { marginHorizontal: (width - WIDEST) / 2 }}
    >
      {enableDynamicSizing ? <BottomSheetView>{content}</BottomSheetView> : content}
    </PlatformSheet>
  );
}

/**
 * Brings the platform's sheet to where `visible` wants it. Dismissing a sheet that has not come up yet, or one that is gone, leaves
 * it unable to open again; so each request waits for the last one to be carried out.
 */
function useShown(sheet: { current: PlatformSheet | null }, visible: boolean, keepMounted: boolean, onClose?: () => void) {
  const state = useRef<'closed' | 'coming' | 'open' | 'leaving'>('closed');
  const wanted = useRef(visible);
  const isReopened = useRef(false);

  const leave = useCallback(() => {
    state.current = 'leaving';
    sheet.current?.dismiss();
  }, [sheet]);

  useEffect(() => {
    wanted.current = visible || (keepMounted && state.current !== 'closed');
    if (!wanted.current) {
      isReopened.current = false;
      if (state.current === 'open') leave();
    } else if (visible && state.current === 'closed') {
      state.current = 'coming';
      sheet.current?.present();
    } else if (visible && state.current === 'leaving') {
      isReopened.current = true;
    }
  }, [visible, keepMounted, sheet, leave]);

  return {
    /** for the person, who may be quicker than the sheet */
    dismiss() {
      wanted.current = false;
      if (state.current === 'open') leave();
    },
    /** The first movement tells that the sheet has come up, or its place where nothing moves. */
    moved() {
      if (state.current !== 'coming') return;
      state.current = 'open';
      if (!wanted.current) leave();
    },
    dismissed() {
      state.current = 'closed';
      if (isReopened.current) {
        isReopened.current = false;
        state.current = 'coming';
        sheet.current?.present();
      } else onClose?.();
    },
  };
}

type ContentProps = { children: ReactNode; fills: boolean; onDismiss: () => void; label?: string };

/** Exists only while the sheet is up. */
function SheetContent({ children, fills, onDismiss, label }: ContentProps) {
  const box = useDialog(true, onDismiss);
  return (
    <View ref={box} role="dialog" aria-modal aria-label={label || undefined} style={fills && styles.fill}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  background: { borderTopLeftRadius: 16, borderTopRightRadius: 16 },
  handle: { width: 36, height: 5 },
  fill: { flex: 1 },
});
