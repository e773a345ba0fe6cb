import { RenderStackManager } from '@shopify/flash-list/dist/recyclerview/RenderStackManager';

type Drawn = { index: number; itemType: string; stableId: string };
type Table = {
  maxItemsInRecyclePool: number;
  keyMap: Map<string, Drawn>;
  stableIdMap: Map<string, string>;
  deleteKeyFromRecyclePool(itemType: string, key: string): void;
};
type Sync = RenderStackManager['sync'];

const { sync } = RenderStackManager.prototype;

/**
 * When rows are removed, the list (2.3.3) may keep the view of one of them: at an index that no longer exists, where it throws "index out
 * of bounds", or at the index of another row, which is then drawn twice. Here such views are released.
 *
 * Of the views that have left the drawn part, the list keeps the oldest for recycling. For somebody who has scrolled up, every new message
 * would then mount a few rows above again. Here it keeps the nearest.
 */
RenderStackManager.prototype.sync = function (this: RenderStackManager, ...[idAt, kindAt, engaged, length]: Parameters<Sync>) {
  const table = this as unknown as Table;
  const { maxItemsInRecyclePool: most, keyMap, stableIdMap } = table;
  table.maxItemsInRecyclePool = Number.POSITIVE_INFINITY;
  sync.call(this, idAt, kindAt, engaged, length);
  table.maxItemsInRecyclePool = most;

  const letGo = (key: string, { itemType, stableId }: Drawn) => {
    keyMap.delete(key);
    table.deleteKeyFromRecyclePool(itemType, key);
    if (stableIdMap.get(stableId) === key) stableIdMap.delete(stableId);
  };
  for (const [key, row] of keyMap) if (row.index >= length || idAt(row.index) !== row.stableId) letGo(key, row);

  const distance = ({ index }: Drawn) => Math.max(engaged.startIndex - index, index - engaged.endIndex);
  const spare = [...keyMap].filter(([, row]) => distance(row) > 0);
  if (spare.length <= most) return;
  for (const [key, row] of spare.sort(([, one], [, other]) => distance(one) - distance(other)).slice(most)) letGo(key, row);
};
