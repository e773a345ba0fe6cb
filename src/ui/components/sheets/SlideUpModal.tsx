import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, useWindowDimensions, View, type ViewStyle } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { SPACING_4, SPACING_12, SPACING_18 } from '@/ui/design';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { useIsCentred } from '../overlay/sheet-place';
import { SheetButtons } from './SheetButtons';
import { SlideUpSheet } from './SlideUpSheet';

export type SlideUpProps = {
  visible: boolean;
  /** The sheet never hides itself: the caller sets `visible` to false. */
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
type Look = {
  fadeIn: number;
  /** Nothing is seen while the hidden sheet slides out. */
  vanishes: boolean;
  sheet: ViewStyle;
  row?: ViewStyle;
  title: ReactNode;
};

/** A sheet as high as its content, or as its header is dragged. */
export function SlideUpModal({ look, visible, onRequestClose, isSwipeable = false, ...props }: SlideUpProps & { look: Look }) {
  const { colors: appColors } = useAppTheme();
  const isCentred = useIsCentred();
  const { height: screen } = useWindowDimensions();
  const { top } = useSafeAreaInsets();
  return (
    <SlideUpSheet
      isOpen={visible}
      onDismiss={onRequestClose}
      label={props.headerTitle}
      heights={[props.initialHeight ?? screen / 1.28, screen - top]}
      isNatural={!isSwipeable}
      dims={look.fadeIn}
      columnStyle={props.centeredStyle}
      style={[look.sheet, props.modalViewStyle, look.vanishes && !visible && { opacity: 0 }]}
      head={
        <View style={styles.head}>
          <View style={[styles.handle, !isCentred && { backgroundColor: appColors.figure_tertiary }]} />
          <View style={[styles.row, look.row]}>
            {look.title}
            <SheetButtons onBack={props.showbackIcon ? () => props.handleback?.() : undefined} onClose={onRequestClose} />
          </View>
        </View>
      }
    >
      {props.children}
    </SlideUpSheet>
  );
}

const styles = StyleSheet.create({
  head: { paddingTop: SPACING_4 },
  handle: { alignSelf: 'center', width: 64, height: 5, borderRadius: 4 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    minHeight: 52,
    paddingHorizontal: SPACING_18,
    paddingVertical: SPACING_12,
  },
});
