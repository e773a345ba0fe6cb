import { useWindowDimensions } from 'react-native';

/** Whether the window is as large as a tablet's, and a nominal size as it should be there. */
export function useScreenSize() {
  const { width, height } = useWindowDimensions();
  const isTablet = Math.min(width, height) >= 600;
  return { isTablet, scaled: (size: number) => (isTablet ? size * 1.25 : size) };
}
