/*
 * Checks the motion formulas against results found another way: a spring against a step by step
 * simulation, curves and pointer speeds against values worked out by hand. A spring remembers its
 * last call, so each test makes its own and asks it for rising times.
 */
import { expect, test } from 'vitest';
import { speedOf } from './drag-speed';
import { Easing, spring, timing } from './motion-curves';

/** The same spring in steps of a hundredth of a millisecond: m a = -k x - c v. */
function pulled(from: number, to: number, v: number, { damping = 0, stiffness = 0, mass = 0 }, ms: number) {
  // x is the distance from the resting place, so the pull of the spring is simply -k x.
  let [x, speed] = [from - to, v];
  for (let t = 0; t < ms; t += 0.01) {
    // Speed changes before place, and the place uses the new speed, which keeps so simple a
    // simulation stable.
    speed += ((-stiffness * x - damping * speed) / mass) * 1e-5;
    x += speed * 1e-5;
  }
  return to + x;
}

// Both springs are damped below critical, about 0.61 and 0.79 of it, so they test the swinging
// formula.
test.each([
  [0.8, 1, 0, { damping: 15, stiffness: 150, mass: 1 }],
  [700, 0, -900, { damping: 20, stiffness: 200, mass: 0.8 }],
])('a spring from %d to %d moves as one does, and comes to rest at its place', (from, to, speed, settings) => {
  const play = spring(from, to, speed, settings);
  for (let ms = 16; ms <= 320; ms += 16)
    expect(Math.abs(play(ms).at - pulled(from, to, speed, settings, ms))).toBeLessThan(Math.abs(from - to) / 500);
  // Goes on with the same spring, one frame after 320.
  const frames = Array.from({ length: 300 }, (_, at) => play(336 + at * 16));
  expect(frames.find(({ isOver }) => isOver)).toEqual({ at: to, isOver: true });
});

test('a spring that may not go beyond its place ends there, and none sets out backwards', () => {
  // Far above critical damping, this takes the other formula. The speed of -2000 points away from
  // 160 and has to be dropped.
  const play = spring(30, 160, -2000, { mass: 2, damping: 1000, stiffness: 700, overshootClamping: true });
  const way = Array.from({ length: 80 }, (_, at) => play(at * 16).at);
  expect(way).toEqual([...way].sort((a, b) => a - b));
  expect(Math.max(...way)).toBeLessThanOrEqual(160);
});

test('a timed way takes its curve', () => {
  const ease = timing(0, 100, { duration: 200, easing: Easing.bezier(0.25, 0.1, 0.25, 1) });
  expect(ease(100).at).toBeCloseTo(80.24, 1);
  // 150 ms is half of the default 300, and 1 - 0.5³ = 0.875.
  expect(timing(0, 100, { easing: Easing.out(Easing.cubic) })(150).at).toBeCloseTo(87.5);
  expect(ease(200)).toEqual({ at: 100, isOver: true });
});

// Places are in points a millisecond, so a slope of 1/2 gives 500 a second. The slowing one has
// the slope 1 - t / 100, which is 0 at 100 ms.
test.each([
  ['steady', (t: number) => t / 2, 0, 500],
  ['slowing down', (t: number) => t - t ** 2 / 200, 0, 0],
  ['after a rest', (t: number) => t, 60, 1000],
])('a pointer that moves %s has the speed of its last moment', (_way, placeAt, rest, expected) => {
  const times = Array.from({ length: 11 }, (_, at) => at * 10);
  const places = times.map((time) => ({ x: placeAt(time), y: 0, time: time + rest }));
  // The 60 ms before the second point exceed the longest pause, so the leap from -500 must not
  // count.
  const speed = speedOf(rest ? [{ x: -500, y: 0, time: 0 }, ...places] : places);
  expect(speed.velocityX).toBeCloseTo(expected, 3);
  expect(speedOf(places.slice(0, 2)).velocityX).toBe(0);
});
