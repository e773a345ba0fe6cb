/** The lowest height to which a sheet can be dragged. */
export const CLOSED_HEIGHT = 56;

/** `velocity` is in points a second, positive downwards. `heights` begin where the sheet opened and end with the highest. */
type Release = { velocity: number; height: number; heights: number[] };

/** Where a released sheet goes: the height it moves to, or null when the flick closes it. */
export function settle({ velocity, height, heights }: Release): number | null {
  'worklet';
  const [initial = 0] = heights;
  if (velocity < -600) return heights.at(-1) ?? initial;
  if (velocity >= 600 || (velocity > 400 && height < initial)) return null;
  return initial;
}

/** The same for a sheet that stays near where it is left. One that was pushed up never closes. */
export function settleNear({ velocity, height, heights }: Release): number | null {
  'worklet';
  const aim = height - velocity / 5;
  const [initial = 0] = heights;
  const nearest = heights.reduce((best, one) => (Math.abs(one - aim) < Math.abs(best - aim) ? one : best), velocity < 0 ? initial : 0);
  return nearest || null;
}
