import type { FlashListRef } from '@shopify/flash-list';
import { type RefObject, useLayoutEffect } from 'react';

/**
 * The heights of a list's rows by their ids. The list knows them by their place only: when rows come or go above, every height would
 * belong to another row, and the reader would be moved by the difference.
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

  topOf = (id: string) => this.layoutAt(this.places.get(id) ?? -1)?.y;

  at = (offset: number) => {
    const from = offset - (this.listRef.current?.getFirstItemOffset() ?? 0);
    let [low, high] = [0, this.ids.length - 1];
    while (low < high) {
      const middle = (low + high) >> 1;
      const layout = this.layoutAt(middle);
      if (layout && layout.y + layout.height > from) high = middle;
      else low = middle + 1;
    }
    return this.ids[low];
  };
}

/** Stands inside the list, so that the table is arranged right before the list measures its rows. */
export function RowHeights({ table, ids }: { table: RowTable; ids: readonly string[] }) {
  useLayoutEffect(() => table.arrange(ids), [table, ids]);
  return null;
}
