/**
 * Gives a function that hands what it is called with to the task: at once when nothing is under way, else together with all that has gathered
 * meanwhile. Whoever has called hears how the task ended that theirs was part of.
 */
export function together<Item>(task: (items: Item[]) => Promise<void>): (item: Item) => Promise<void> {
  let last: Promise<unknown> = Promise.resolve();
  let next: { items: Item[]; done: Promise<void> } | undefined;
  return (item) => {
    if (next) next.items.push(item);
    else {
      const items = [item];
      const done = last.then(() => {
        next = undefined;
        return task(items);
      });
      next = { items, done };
      last = done.catch(() => {});
    }
    return next.done;
  };
}
