export type Curve = (part: number) => number;
export type Frame = { at: number; speed?: number; isOver?: boolean };
/** Where something is so many milliseconds after it has set out. */
export type Play = (ms: number) => Frame;

/** The curve through (0, 0), (x1, y1), (x2, y2) and (1, 1), as style sheets know it. */
function bezier(x1: number, y1: number, x2: number, y2: number): Curve {
  const along = (t: number, a: number, b: number) => 3 * a * t * (1 - t) ** 2 + 3 * b * t ** 2 * (1 - t) + t ** 3;
  return (part) => {
    let [low, high] = [0, 1];
    for (let step = 0; step < 20; step++) {
      const middle = (low + high) / 2;
      if (along(middle, x1, x2) < part) low = middle;
      else high = middle;
    }
    return along((low + high) / 2, y1, y2);
  };
}

export const Easing = {
  linear: (part: number) => part,
  quad: (part: number) => part ** 2,
  cubic: (part: number) => part ** 3,
  ease: bezier(0.42, 0, 1, 1),
  in: (curve: Curve) => curve,
  out:
    (curve: Curve): Curve =>
    (part) =>
      1 - curve(1 - part),
  inOut:
    (curve: Curve): Curve =>
    (part) =>
      part < 0.5 ? curve(part * 2) / 2 : 1 - curve((1 - part) * 2) / 2,
  bezier,
};

export const timing =
  (from: number, to: number, { duration = 300, easing = Easing.inOut(Easing.quad) }: { duration?: number; easing?: Curve } = {}): Play =>
  (ms) =>
    ms >= duration ? { at: to, isOver: true } : { at: from + (to - from) * easing(ms / duration) };

export type SpringSettings = {
  damping?: number;
  stiffness?: number;
  mass?: number;
  velocity?: number;
  /** It ends where it first reaches its place. */
  overshootClamping?: boolean;
};

/** After a pause of the page it goes on from where it was. */
const LONGEST_STEP = 64;
/** The part of its first energy with which nobody sees it move any more. */
const AT_REST = 6e-9;

export function spring(from: number, to: number, carried: number, settings: SpringSettings = {}): Play {
  const { damping = 120, stiffness = 900, mass = 4, velocity = 0, overshootClamping = false } = settings;
  const ratio = damping / (2 * Math.sqrt(stiffness * mass));
  const pace = Math.sqrt(stiffness / mass);
  const swing = pace * Math.sqrt(Math.max(0, 1 - ratio ** 2));
  const energy = (distance: number, speed: number) => stiffness * distance ** 2 + mass * speed ** 2;

  const side = Math.sign(from - to);
  const first = energy(from - to, velocity);
  let distance = from - to;
  let speed = carried + velocity;
  // Nothing sets out in the wrong direction.
  if (speed * side > 0) speed = 0;
  let last = 0;
  return (ms) => {
    const t = Math.min(ms - last, LONGEST_STEP) / 1000;
    last = ms;
    if (ratio < 1) {
      const fade = Math.exp(-ratio * pace * t);
      const [sin, cos, pull] = [Math.sin(swing * t), Math.cos(swing * t), speed + ratio * pace * distance];
      const next = fade * ((sin * pull) / swing + distance * cos);
      speed = fade * (cos * pull - swing * distance * sin) - ratio * pace * next;
      distance = next;
    } else {
      const fade = Math.exp(-pace * t);
      const pull = speed + pace * distance;
      distance = fade * (distance + pull * t);
      speed = fade * pull - pace * distance;
    }
    const isPast = overshootClamping && distance * side < 0;
    return isPast || !(energy(distance, speed) / first > AT_REST) ? { at: to, isOver: true } : { at: to + distance, speed };
  };
}
