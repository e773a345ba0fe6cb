/** Gives the function that finds the items of a key, in their order. */
export function groupBy<Item>(items: readonly Item[], keyOf: (item: Item) => string | null | undefined): (key: string) => readonly Item[] {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const key = keyOf(item);
    if (!key) continue;
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return (key) => groups.get(key) ?? [];
}
