import { useIsSideBySide, useScreenFrame } from '@/platform/screen/screen-size';
import { SPACING_12, SPACING_16 } from '@/ui/design';

/** On a phone the composer and its panel reach from edge to edge. In a wide window they would hang in the air, and lie there as cards. */
export function useCardLook() {
  const { width } = useScreenFrame();
  return useIsSideBySide() && { width: width - 2 * SPACING_16, borderRadius: 16, marginBottom: SPACING_12 };
}
