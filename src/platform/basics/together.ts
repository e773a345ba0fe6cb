/**
 * Gives a function that hands what it is called with to the task: at once when nothing is under way, else together with all that has gathered
 * meanwhile. When the task fails with several, it gets them one by one, so each caller hears how it ended for their own.
 */
export function together<Item>(task: (items: Item[]) => Promise<void>): (item: Item) => Promise<void> {
  let last: Promise<unknown> = Promise.resolve();
  let next: { items: Item[]; outcomes: Promise<Promise<void>[]> } | undefined;

  async function handle(items: Item[]): Promise<Promise<void>[]> {
    const all = task(items);
    const failed = await all.then(
      () => false,
      () => true,
    );
    if (!failed || items.length === 1) return items.map(() => all);
    const outcomes: Promise<void>[] = [];
    for (const item of items) {
      const alone = task([item]);
      outcomes.push(alone);
      await alone.catch(() => {});
    }
    return outcomes;
  }

  return async (item) => {
    if (!next) {
      const items: Item[] = [];
      const outcomes = last.then(() => {
        next = undefined;
        return handle(items);
      });
      next = { items, outcomes };
      last = outcomes;
    }
    const mine = next.items.push(item) - 1;
    await (await next.outcomes)[mine];
  };
}
