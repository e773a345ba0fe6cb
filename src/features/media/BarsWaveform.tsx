import { memo } from 'react';
import type { ColorValue } from 'react-native';
import Svg, { Rect } from 'react-native-svg';

type Props = {
  /** from 0 to 1 each */
  samples: number[];
  width: number;
  height: number;
  barWidth?: number;
  spacing?: number;
  color: ColorValue;
  candleHeightScale?: number;
  /** what has been heard, from 0 to 1, in a colour of its own */
  played?: number;
  playedColor?: ColorValue;
};

const MOST_BARS = 300;

/** Where the bars stand and how high they are, with the samples spread over the width. */
export function placeBars({ samples, width, height, barWidth = 3, spacing = 2, candleHeightScale = 1 }: Omit<Props, 'color'>) {
  const count = Math.min(MOST_BARS, Math.max(1, Math.floor(width / (barWidth + spacing))));
  const start = Math.max(0, (width - (count * barWidth + (count - 1) * spacing)) / 2);
  return Array.from({ length: count }, (_, at) => {
    const nearest = samples.length === count ? at : Math.round((at * (samples.length - 1)) / Math.max(1, count - 1));
    const value = Math.min(1, Math.max(0, samples[nearest] ?? 0));
    const bar = Math.min(height, Math.max(barWidth, value * height * candleHeightScale));
    return { x: start + at * (barWidth + spacing), y: (height - bar) / 2, height: bar };
  });
}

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
