import type { FlashListRef } from '@shopify/flash-list';
import { type RefObject, useLayoutEffect } from 'react';

/**
 * The places and heights of a list's rows by their ids. The list knows them by their place only: when rows come or go above, every height
 * would belong to another row, and the reader would be moved by the difference.
 */
export class RowTable {
  private ids: readonly string[] = [];
  private places = new Map<string, number>();
  private readonly heights = new Map<string, number>();

  constructor(private readonly listRef: RefObject<FlashListRef<never> | null>) {}

  private layoutAt = (index: number) => this.listRef.current?.getLayout(index);

  /** Puts the heights right for the rows that the list has now. */
  arrange(ids: readonly string[]) {
    this.ids = ids;
    this.places = new Map(ids.map((id, index) => [id, index]));
    let y = 0;
    for (const [index, id] of ids.entries()) {
      const layout = this.layoutAt(index);
      if (!layout) return;
      layout.isHeightMeasured = false;
      // An unknown row counts as the average. It keeps that until it is drawn, or the whole list would move with the average.
      layout.height = this.heights.get(id) ?? this.layoutAt(index)?.height ?? 0;
      layout.isHeightMeasured = true;
      layout.y = y;
      y += layout.height;
    }
  }

  /** Takes down how high the rows have turned out to be. */
  remember() {
    for (const [index, id] of this.ids.entries()) {
      const layout = this.layoutAt(index);
      if (layout?.isHeightMeasured) this.heights.set(id, layout.height);
    }
  }

  /** What stands above the first row. */
  private above = () => this.listRef.current?.getFirstItemOffset() ?? 0;

  boxOf(id: string) {
    const layout = this.layoutAt(this.places.get(id) ?? -1);
    return layout && { top: this.above() + layout.y, height: layout.height };
  }

  topOf = (id: string) => this.boxOf(id)?.top;

  /** The last row of which so much, from nothing to all of it, stands above this offset. */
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

  /** The rows that can be seen, down to one of which so much is. First comes the first that begins there; one above, of which only the end is seen, is the last. */
  between(from: number, to: number, part = 0) {
    const first = this.placeAt(from, 0);
    const rows = this.ids.slice(first, this.placeAt(to, part) + 1).map((id) => ({ id, top: this.topOf(id) ?? 0 }));
    return rows[0] && rows[0].top < from ? [...rows.slice(1), rows[0]] : rows;
  }
}

/** Stands inside the list, so that the table is arranged right before the list measures its rows. */
export function RowHeights({ table, ids }: { table: RowTable; ids: readonly string[] }) {
  useLayoutEffect(() => table.arrange(ids), [table, ids]);
  return null;
}
