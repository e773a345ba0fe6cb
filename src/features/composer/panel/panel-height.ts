/** Where a panel goes when the finger lets go of it. */
export type Release = 'expand' | 'collapse' | 'dismiss';

const FLING = 500;

/** `up` is the finger's speed in points a second, negative on the way down. */
export function releasePanel(up: number, height: number, base: number, expanded: number): Release {
  'worklet';
  const middle = (base + expanded) / 2;
  if (up > FLING) return 'expand';
  if (up < -FLING) return height > 1.1 * base ? 'collapse' : 'dismiss';
  if (up < 0) return height < 0.7 * base ? 'dismiss' : 'collapse';
  if (up === 0 && height < 0.5 * base) return 'dismiss';
  return height > middle || (up === 0 && height === middle) ? 'expand' : 'collapse';
}
