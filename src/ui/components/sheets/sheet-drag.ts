/** The lowest height to which a sheet can be dragged. */
export const CLOSED_HEIGHT = 56;

type Release = { velocity: number; height: number; initial: number; highest: number };

/**
 * Where a released sheet goes: the height it moves to, or null when the flick closes it. `velocity` is in points a second, positive
 * downwards.
 */
export function settle({ velocity, height, initial, highest }: Release): number | null {
  'worklet';
  if (velocity < -600) return highest;
  if (velocity >= 600 || (velocity > 400 && height < initial)) return null;
  return initial;
}
