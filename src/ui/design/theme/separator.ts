import { PixelRatio } from 'react-native';
import { useTheme } from './theme-context';

/** As strong as a line half a point wide. */
const STRENGTH = 0.5;

/** A separator of the same visual weight on every screen: where a pixel is thicker than the line should be, the line is paler. */
export function useSeparator(width = STRENGTH) {
  const { colors } = useTheme();
  const drawn = Math.max(width, 1 / PixelRatio.get());
  const share = Math.min(1, STRENGTH / drawn);
  return { width: drawn, color: colors.separator_non_opaque?.replace(/[\d.]+(?=\)$)/, (alpha) => String(Number(alpha) * share)) };
}
