import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';

/** The arrow at the beginning of every header that leads back. */
export function BackButton({ onPress }: { onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <Touchable aria-label="Back" hitSlop={20} onPress={onPress}>
      <QueltText Title2_Regular color={colors.labels_primary}>
        {GLYPHS['chevron-left-strong'].char}
      </QueltText>
    </Touchable>
  );
}
