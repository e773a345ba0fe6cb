export type BarsShape = {
  /** from 0 to 1 each */
  samples: number[];
  width: number;
  height: number;
  barWidth?: number;
  spacing?: number;
  candleHeightScale?: number;
};

const MOST_BARS = 300;

/** Where the bars stand and how high they are, with the samples spread over the width. */
export function placeBars({ samples, width, height, barWidth = 3, spacing = 2, candleHeightScale = 1 }: BarsShape) {
  const count = Math.min(MOST_BARS, Math.max(1, Math.floor(width / (barWidth + spacing))));
  const start = Math.max(0, (width - (count * barWidth + (count - 1) * spacing)) / 2);
  return Array.from({ length: count }, (_, at) => {
    const nearest = samples.length === count ? at : Math.round((at * (samples.length - 1)) / Math.max(1, count - 1));
    const value = Math.min(1, Math.max(0, samples[nearest] ?? 0));
    const bar = Math.min(height, Math.max(barWidth, value * height * candleHeightScale));
    return { x: start + at * (barWidth + spacing), y: (height - bar) / 2, height: bar };
  });
}
