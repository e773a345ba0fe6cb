/*
 * Lays out the top row of a sheet, with the title and an optional subtitle in the middle and the
 * buttons from `SheetButtons` over the ends. It decides nothing about closing or going back, but
 * passes the handlers on, and a button appears only where there is a handler.
 */
import { StyleSheet, View } from 'react-native';
import { QueltText, SPACING_18, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { SheetButtons } from './SheetButtons';

type Props = {
  title?: string;
  subtitle?: string;
  showBackButton?: boolean;
  /**
   * Needs `showBackButton` as well: either one without the other gives no back button.
   */
  onBackPress?: () => void;
  onClosePress?: () => void;
};

export function BottomSheetHeader({ title, subtitle, showBackButton = false, onBackPress, onClosePress }: Props) {
  const { colors } = useTheme();
  return (
    <View style={styles.header}>
      <View style={styles.texts}>
        <QueltText role="heading" Title3_Emphasized numberOfLines={1} color={colors.labels_primary}>
          {title}
        </QueltText>
        {subtitle ? (
          <QueltText SubheadRegular color={colors.figure_gray} style={styles.subtitle}>
            {subtitle}
          </QueltText>
        ) : null}
      </View>
      <SheetButtons onBack={showBackButton ? onBackPress : undefined} onClose={onClosePress} />
    </View>
  );
}

/**
 * The side padding of 36 is the same left and right, so the title stays in the middle even when
 * only one button is there.
 */
const styles = StyleSheet.create({
  header: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', minHeight: 44, paddingHorizontal: SPACING_18 },
  // Long titles end before the buttons that lie over the row's ends.
  texts: { flex: 1, alignItems: 'center', paddingHorizontal: 36 },
  subtitle: { marginTop: 4, ...CENTRED },
});
