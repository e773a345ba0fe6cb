export type DragPoint = { x: number; y: number; time: number };

/** Older points don't count towards the speed of the release. */
const RECENT_MS = 300;
const MOST_PLACES = 20;
/** Between two places of a movement that goes on. */
const PAUSE_MS = 40;

/** The parts of the way since the pointer last rested. */
function lastWay(places: DragPoint[]): DragPoint[] {
  const newest = places.at(-1);
  let first = places.length - 1;
  while (newest && first > 0 && places.length - first < MOST_PLACES) {
    const [place, next] = [places[first - 1], places[first]] as [DragPoint, DragPoint];
    if (newest.time - place.time > RECENT_MS || next.time - place.time > PAUSE_MS) break;
    first--;
  }
  return places.slice(first);
}

/**
 * How fast a pointer is, in points a second: the slope, at its end, of the parabola a + b t + c t² that fits its way best.
 * Sums of powers of t give three equations, Cramer's rule gives b.
 */
export function speedOf(places: DragPoint[]): { velocityX: number; velocityY: number } {
  const way = lastWay(places);
  const end = way.at(-1);
  if (!end || way.length < 3) return { velocityX: 0, velocityY: 0 };
  const sum = (power: number, value: (place: DragPoint) => number = () => 1) =>
    way.reduce((all, place) => all + (place.time - end.time) ** power * value(place), 0);
  const [s0, s1, s2, s3, s4] = [sum(0), sum(1), sum(2), sum(3), sum(4)];
  const slope = (axis: 'x' | 'y') => {
    const [t0, t1, t2] = ([0, 1, 2] as const).map((power) => sum(power, (place) => place[axis] - end[axis])) as [number, number, number];
    const whole = s0 * (s2 * s4 - s3 * s3) - s1 * (s1 * s4 - s2 * s3) + s2 * (s1 * s3 - s2 * s2);
    const part = s0 * (t1 * s4 - t2 * s3) - t0 * (s1 * s4 - s2 * s3) + s2 * (s1 * t2 - s2 * t1);
    return whole > 1e-6 ? (part / whole) * 1000 : 0;
  };
  return { velocityX: slope('x'), velocityY: slope('y') };
}
