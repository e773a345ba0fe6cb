import { RecyclerViewManager } from '@shopify/flash-list/dist/recyclerview/RecyclerViewManager';

type Manager = RecyclerViewManager<unknown>;

const { updateLayoutParams, modifyChildrenLayout } = RecyclerViewManager.prototype;
const covered = new WeakSet<Manager>();

/**
 * Rows report their size asynchronously. For a row that has been removed by then, the list (2.3.3) throws "index out of bounds", which
 * ends the app on phones. Here such a row has the size 0.
 */
RecyclerViewManager.prototype.getLayout = function (this: Manager, index) {
  return this.tryGetLayout(index) ?? { x: 0, y: 0, width: 0, height: 0 };
};

/**
 * Browsers don't lay out a covered screen: its list has the height 0, and would measure all its rows as 0 too. Here it ignores what it
 * measures until it has a height again.
 */
RecyclerViewManager.prototype.updateLayoutParams = function (this: Manager, size, firstItemOffset) {
  if (!size.height && this.getIsFirstLayoutComplete()) covered.add(this);
  else {
    covered.delete(this);
    updateLayoutParams.call(this, size, firstItemOffset);
  }
};
RecyclerViewManager.prototype.modifyChildrenLayout = function (this: Manager, sizes, length) {
  return modifyChildrenLayout.call(this, covered.has(this) ? [] : sizes, length);
};
