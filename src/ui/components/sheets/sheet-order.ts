/**
 * One sheet hands over to the next only when it has gone. Side by side the two would fight for the keyboard, and what is typed for the
 * second would press the buttons of the first.
 */
const leaving = new Set<symbol>();
const waiting = new Set<() => void>();

/** A sheet is on its way out, until the function that comes back is called. */
export function leave(): () => void {
  const sheet = Symbol('sheet');
  leaving.add(sheet);
  return () => {
    leaving.delete(sheet);
    if (leaving.size) return;
    const next = [...waiting];
    waiting.clear();
    for (const comeUp of next) comeUp();
  };
}

/** At once, or when the last one that leaves has gone. Gives back what calls it off. */
export function whenNoneLeaves(comeUp: () => void): () => void {
  if (leaving.size) waiting.add(comeUp);
  else comeUp();
  return () => void waiting.delete(comeUp);
}
