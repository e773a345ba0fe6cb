/**
 * Gives a function that builds a list anew each time, but keeps every object whose parts are the same as the last time.
 * Rows that are drawn from such a list are drawn again only when something of theirs has changed.
 */
export function stableList<Source, Built>(
  partsOf: (source: Source) => [id: string, ...parts: unknown[]],
  build: (source: Source) => Built,
) {
  let known = new Map<string, { parts: unknown[]; built: Built }>();
  return (sources: Source[]): Built[] => {
    const next: typeof known = new Map();
    const list = sources.map((source) => {
      const [id, ...parts] = partsOf(source);
      const before = known.get(id);
      const isSame = before?.parts.length === parts.length && before.parts.every((part, index) => part === parts[index]);
      const entry = before && isSame ? before : { parts, built: build(source) };
      next.set(id, entry);
      return entry.built;
    });
    known = next;
    return list;
  };
}
