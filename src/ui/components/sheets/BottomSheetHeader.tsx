import { StyleSheet, View } from 'react-native';
import { iconPaths, marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { QueltText, SPACING_18, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';

type Props = {
  title?: string;
  subtitle?: string;
  showBackButton?: boolean;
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
      {showBackButton && onBackPress && (
        <IconButton aria-label="Back" hitSlop={10} onPress={onBackPress} style={[styles.button, { left: SPACING_18 }]}>
          <Drawing path={iconPaths.backArrow} width={24} height={24} color={colors.figure_gray} />
        </IconButton>
      )}
      {onClosePress && (
        <IconButton aria-label="Close" hitSlop={10} onPress={onClosePress} style={[styles.button, { right: SPACING_18 }]}>
          <Drawing path={marks.close} width={24} height={24} color={colors.figure_gray} />
        </IconButton>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  header: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', minHeight: 44, paddingHorizontal: SPACING_18 },
  // Long titles end before the buttons that lie over the row's ends.
  texts: { flex: 1, alignItems: 'center', paddingHorizontal: 36 },
  subtitle: { marginTop: 4, textAlign: 'center' },
  button: { position: 'absolute' },
});
