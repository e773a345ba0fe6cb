import { memo } from 'react';
import type { ColorValue } from 'react-native';
import { Rect, Svg } from '@/platform/screen/svg';
import { type BarsShape, placeBars } from './waveform-bars';

type Props = BarsShape & {
  color: ColorValue;
  /** what has been heard, from 0 to 1, in a colour of its own */
  played?: number;
  playedColor?: ColorValue;
};

/** A sound as bars that are as high as it is loud. */
export const BarsWaveform = memo(function BarsWaveform({ color, played = 0, playedColor = color, ...shape }: Props) {
  const { samples, width, height, barWidth = 3 } = shape;
  const bars = placeBars(samples.length ? shape : { ...shape, samples: [0] });
  return (
    <Svg width={width} height={height} aria-hidden>
      {bars.map((bar, at) => (
        <Rect key={bar.x} {...bar} width={barWidth} rx={barWidth / 2} fill={at < played * bars.length ? playedColor : color} />
      ))}
    </Svg>
  );
});
