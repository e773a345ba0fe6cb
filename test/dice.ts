/** mulberry32: the same throws for the same seed */
export function dice(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    // The unsigned shift keeps the quotient in [0, 1), so `chance(1)` always holds and `below(6)`
    // gives 0 to 5.
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    chance: (probability: number) => next() < probability,
    below: (end: number) => Math.floor(next() * end),
    // An empty list gives undefined, despite the cast.
    one: <T>(list: T[]) => list[Math.floor(next() * list.length)] as T,
  };
}
