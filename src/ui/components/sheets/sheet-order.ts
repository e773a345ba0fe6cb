/**
 * Only one sheet at a time: the next one comes up when the last one has been unmounted. Two at once would both hold the focus, and keys
 * meant for the second would press the buttons of the first.
 */
const leaving = new Set<symbol>();
const waiting = new Set<() => void>();

/** Marks a sheet as leaving. Returns the function to call when it has gone. */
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

/** Calls `comeUp` at once, or as soon as no sheet is leaving any more. Returns its cancellation. */
export function whenNoneLeaves(comeUp: () => void): () => void {
  if (leaving.size) waiting.add(comeUp);
  else comeUp();
  return () => void waiting.delete(comeUp);
}
