/** Runs the task for each item, begun in their order, with at most so many under way at once. */
export async function runWithConcurrency<Item>(items: Item[], limit: number, task: (item: Item) => Promise<unknown>) {
  // All take the next one from the same list.
  const waiting = items.values();
  const work = async () => {
    for (const item of waiting) await task(item);
  };
  await Promise.all(Array.from({ length: limit }, work));
}
