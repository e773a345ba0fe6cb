/**
 * Gives a function that builds a list anew each time, but keeps every object whose parts are the same as the last time, and the
 * whole list when all are. Rows that are drawn from it are drawn again only when something of theirs has changed.
 * The first part is the id. Nobody changes the list in place.
 */
export function stableList<Source, Built>(
  partsOf: (source: Source) => [id: string, ...parts: unknown[]],
  build: (source: Source) => Built,
) {
  type Entry = { parts: [id: string, ...parts: unknown[]]; built: Built; round: number };
  const known = new Map<string, Entry>();
  let list: Built[] = [];
  let round = 0;

  return (sources: readonly Source[]): Built[] => {
    round++;
    let isSame = sources.length === list.length;
    const next = sources.map((source, place) => {
      const parts = partsOf(source);
      let entry = known.get(parts[0]);
      // Equal texts are kept as they are now: one that was cut out of a longer text keeps all of that in memory.
      if (entry?.parts.length === parts.length && entry.parts.every((part, index) => part === parts[index])) entry.parts = parts;
      else {
        if (!entry) parts[0] = JSON.parse(JSON.stringify(parts[0]));
        entry = { parts, built: build(source), round };
        known.set(parts[0], entry);
      }
      entry.round = round;
      isSame &&= entry.built === list[place];
      return entry.built;
    });
    if (isSame) return list;
    for (const [id, entry] of known) if (entry.round !== round) known.delete(id);
    list = next;
    return next;
  };
}

/** Works something out again only when one of its arguments is another one than the last time. */
export function remember<Args extends unknown[], Result>(work: (...args: Args) => Result) {
  let last: { args: Args; result: Result } | undefined;
  return (...args: Args): Result => {
    if (!last?.args.every((arg, index) => arg === args[index])) last = { args, result: work(...args) };
    return last.result;
  };
}

/** Works something out once for each object, and keeps it for as long as that exists. Nobody changes the object in place. */
export function perObject<Source extends object, Result extends object>(work: (source: Source) => Result) {
  const known = new WeakMap<Source, Result>();
  return (source: Source): Result => {
    const result = known.get(source) ?? work(source);
    known.set(source, result);
    return result;
  };
}
