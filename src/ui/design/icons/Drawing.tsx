/*
 * Scales a filled path from its view box, 256 by 256 units unless given, to the requested size and
 * hides it from screen readers.
 */
import type { ColorValue } from 'react-native';
import { Path, Svg } from '@/platform/screen/svg';

type Props = { path: string; width: number; height: number; color: ColorValue; viewBox?: string };

/** One outline in one colour. */
export const Drawing = ({ path, width, height, color, viewBox = '0 0 256 256' }: Props) => (
  <Svg width={width} height={height} viewBox={viewBox} aria-hidden>
    <Path d={path} fill={color} />
  </Svg>
);
