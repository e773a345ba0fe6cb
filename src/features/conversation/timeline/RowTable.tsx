import type { FlashListRef } from '@shopify/flash-list';
import { type RefObject, useLayoutEffect } from 'react';

/**
 * The indexes and heights of a list's rows by their ids. The list keeps heights by index: when rows are added or removed above, every
 * height would belong to another row, and the scroll position would jump by the difference.
 */
export class RowTable {
  private ids: readonly string[] = [];
  private places = new Map<string, number>();
  private readonly heights = new Map<string, number>();

  constructor(private readonly listRef: RefObject<FlashListRef<never> | null>) {}

  private layoutAt = (index: number) => this.listRef.current?.getLayout(index);

  /** Writes the known heights into the list's layout, at the indexes that the rows have now. */
  arrange(ids: readonly string[]) {
    this.ids = ids;
    this.places = new Map(ids.map((id, index) => [id, index]));
    let y = 0;
    for (const [index, id] of ids.entries()) {
      const layout = this.layoutAt(index);
      if (!layout) return;
      layout.isHeightMeasured = false;
      // A row that was never measured keeps the average of now until it is drawn. Marked as measured, since the list would give it every
      // new average, and everything below would move.
      layout.height = this.heights.get(id) ?? this.layoutAt(index)?.height ?? 0;
      layout.isHeightMeasured = true;
      layout.y = y;
      y += layout.height;
    }
  }

  /** Remembers the heights that the list has measured. */
  remember() {
    for (const [index, id] of this.ids.entries()) {
      const layout = this.layoutAt(index);
      if (layout?.isHeightMeasured) this.heights.set(id, layout.height);
    }
  }

  /** The height of the list's header. */
  private above = () => this.listRef.current?.getFirstItemOffset() ?? 0;

  boxOf(id: string) {
    const layout = this.layoutAt(this.places.get(id) ?? -1);
    return layout && { top: this.above() + layout.y, height: layout.height };
  }

  topOf = (id: string) => this.boxOf(id)?.top;

  /** The index of the last row of which this part, from 0 to 1, lies above the offset. A binary search. */
  private placeAt(offset: number, part: number) {
    const from = offset - this.above();
    let [low, high] = [0, this.ids.length - 1];
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      const layout = this.layoutAt(middle);
      if (layout && layout.y + layout.height * part > from) high = middle - 1;
      else low = middle;
    }
    return low;
  }

  /**
   * The rows in view, down to the last one of which this part, from 0 to 1, is visible. Rows that begin in view, top down; a row that only
   * ends in view comes last.
   */
  between(from: number, to: number, part = 0) {
    const first = this.placeAt(from, 0);
    const rows = this.ids.slice(first, this.placeAt(to, part) + 1).map((id) => ({ id, top: this.topOf(id) ?? 0 }));
    return rows[0] && rows[0].top < from ? [...rows.slice(1), rows[0]] : rows;
  }
}

/** Rendered inside the list: a child's layout effect runs before its parent's, so the heights are in place when the list measures. */
export function RowHeights({ table, ids }: { table: RowTable; ids: readonly string[] }) {
  useLayoutEffect(() => table.arrange(ids), [table, ids]);
  return null;
}
