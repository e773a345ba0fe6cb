import { RenderStackManager } from '@shopify/flash-list/dist/recyclerview/RenderStackManager';

type Drawn = { index: number; itemType: string; stableId: string };
type Table = {
  keyMap: Map<string, Drawn>;
  stableIdMap: Map<string, string>;
  deleteKeyFromRecyclePool(itemType: string, key: string): void;
};
type Sync = RenderStackManager['sync'];

const { sync } = RenderStackManager.prototype;

/**
 * When rows go, the list (2.3.3) may keep what it has drawn for one of them: at a place that no longer exists, where it fails with "index out of
 * bounds", or at another row's place, which is then drawn twice. Here these are let go.
 */
RenderStackManager.prototype.sync = function (this: RenderStackManager, ...[idAt, kindAt, engaged, length]: Parameters<Sync>) {
  sync.call(this, idAt, kindAt, engaged, length);
  const table = this as unknown as Table;
  for (const [key, { index, itemType, stableId }] of table.keyMap) {
    if (index < length && idAt(index) === stableId) continue;
    table.keyMap.delete(key);
    table.deleteKeyFromRecyclePool(itemType, key);
    if (table.stableIdMap.get(stableId) === key) table.stableIdMap.delete(stableId);
  }
};
