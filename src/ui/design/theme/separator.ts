import { PixelRatio } from 'react-native';
import { useTheme } from './theme-context';

/** As strong as a line half a point wide. */
const STRENGTH = 0.5;

/** A line between rows weighs the same everywhere: where no pixel is as thin as it should be, it is paler by as much. */
export function useSeparator(width = STRENGTH) {
  const { colors } = useTheme();
  const drawn = Math.max(width, 1 / PixelRatio.get());
  const share = Math.min(1, STRENGTH / drawn);
  return { width: drawn, color: colors.separator_non_opaque?.replace(/[\d.]+(?=\)$)/, (alpha) => String(Number(alpha) * share)) };
}
