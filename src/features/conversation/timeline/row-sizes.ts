import { RecyclerViewManager } from '@shopify/flash-list/dist/recyclerview/RecyclerViewManager';

type Manager = RecyclerViewManager<unknown>;

const { updateLayoutParams, modifyChildrenLayout } = RecyclerViewManager.prototype;
const covered = new WeakSet<Manager>();

/**
 * A row tells its size a moment later. When it has gone by then, the list (2.3.3) fails with "index out of bounds", and on a phone the
 * app with it. Here such a row counts as one without any size.
 */
RecyclerViewManager.prototype.getLayout = function (this: Manager, index) {
  return this.tryGetLayout(index) ?? { x: 0, y: 0, width: 0, height: 0 };
};

/** In a browser a covered screen has no size, and the list would measure all its rows anew, as nothing. Here it keeps what it knows. */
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
