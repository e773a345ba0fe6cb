import type { FlashListRef } from '@shopify/flash-list';
import type { RefObject } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent } from 'react-native';
import { wait } from '@/platform/basics/clock';
import { type ListScroller, listScroller } from '@/platform/screen/list-scroller';
import { RowTable } from './RowTable';

/** What is in view. Distances are in points. */
export type ListPosition = {
  fromNewest: number;
  /** the rows of which at least half can be seen */
  seen(): string[];
};

/** What the list is told about its rows, and what it reports. */
export type ListReader = {
  /** the id of the newest row */
  newest?: string;
  /** Whether the conversation has nothing newer than that row. Then a list that stands at its end follows new rows. */
  reachesNewest: boolean;
  onMove(position: ListPosition): void;
  /** Both are called with every movement near that end; the caller ignores them while it loads and when there is no more. */
  onNearOldest(): void;
  onNearNewest(): void;
};

/** A row that was asked for, to be shown in the middle. */
type Wish = { id: string; isSmooth: boolean; arrived: () => void };
/** A scroll that is under way, to such a row or else to the newest one. */
type Way = {
  wish?: Wish;
  isSmooth: boolean;
  sentTo: number;
  /** the smallest distance from the destination so far */
  closest: number;
  isWatched?: boolean;
  /** where the list stood still before it got there */
  rest?: number;
};

/** More rows are loaded when fewer than this many visible heights are left. */
const AHEAD = 1.5;
/** So few points off still count as being there: offsets are rounded. */
const THERE = 2;
/** Further than this many visible heights the list jumps instead of scrolling. */
const SMOOTH = 3;
/** Somebody who has scrolled back this far during a scroll of ours has taken over: it is cancelled. */
const TURNED_BACK = 200;
/** A scroll is over when the offset hasn't changed for this long. */
const REST_MS = 100;

/**
 * Keeps the scroll position of a conversation, and is the only one to move its list. The position is either "at the newest row" or the rows
 * in view with their distance from the lower edge, above which people write. It holds while rows are added, removed or change their height,
 * and while the list changes its own size. While another screen covers the list nothing moves; what was asked for happens when it is visible again.
 */
export class ReadingPosition {
  private readonly listRef: RefObject<FlashListRef<never> | null> = { current: null };
  readonly table = new RowTable(this.listRef);
  private scroller?: ListScroller;
  private reader?: ListReader;
  private isAtNewest = true;
  /** the offset, the height and the rows in view when the list was last measured */
  private seen = { offset: 0, height: 0, rows: [] as { id: string; top: number }[] };
  private newest?: string;
  /** Waits until the row is loaded and the list is visible. */
  private wish?: Wish;
  private way?: Way;

  /** The list's ref. */
  setList = (list: FlashListRef<never> | null) => {
    this.listRef.current = list;
    if (!list) this.scroller = undefined;
  };

  update(reader: ListReader) {
    this.reader = reader;
  }

  /** Nothing while another screen covers the list, or until the list knows its new size. */
  private measure() {
    const { scroller, listRef } = this;
    const list = listRef.current;
    if (!list?.getLayout(0) || !scroller) return undefined;
    const { height } = list.getWindowSize();
    if (!height || Math.abs(scroller.height() - height) > 1) return undefined;
    const offset = scroller.offset();
    /** how far one can scroll */
    const end = Math.max(0, list.getFirstItemOffset() + list.getChildContainerDimensions().height - height);
    return { height, offset, end, fromNewest: Math.max(0, end - offset) };
  }

  /** For the list's scroll events. Phones deliver them late: one from before a change of the list's size is ignored. */
  scrolled = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    const height = this.listRef.current?.getWindowSize().height ?? 0;
    if (Math.abs(nativeEvent.layoutMeasurement.height - height) <= 1) this.moved();
  };

  private moved = () => {
    const now = this.measure();
    if (!now) return;
    const { way } = this;
    if (way) {
      const distance = Math.abs(way.sentTo - now.offset);
      way.closest = Math.min(way.closest, distance);
      if (distance > way.closest + TURNED_BACK) this.way = undefined;
    }
    if (!this.way) this.isAtNewest = now.fromNewest <= THERE && Boolean(this.reader?.reachesNewest);
    this.look();
  };

  /** Measures what is in view and reports it. */
  private look = () => {
    const now = this.measure();
    const { reader, table } = this;
    if (!now || !reader) return;
    const { offset, height, fromNewest } = now;
    this.seen = { offset, height, rows: table.between(offset, offset + height) };
    reader.onMove({ fromNewest, seen: () => table.between(offset, offset + height, 0.5).map(({ id }) => id) });
    // Nothing is loaded during a scroll: new rows would move its destination.
    if (this.way) return;
    if (offset < AHEAD * height) reader.onNearOldest();
    if (fromNewest < AHEAD * height) reader.onNearNewest();
  };

  /** To be called after every layout: rows may have been added, removed or resized, and the list too. */
  afterLayout = () => {
    const { listRef, table, reader, newest } = this;
    this.scroller ??= listScroller(listRef.current?.getNativeScrollRef(), {
      height: () => listRef.current?.getWindowSize().height ?? 0,
      offset: () => listRef.current?.getAbsoluteLastScrollOffset() ?? 0,
      moved: this.moved,
      resized: this.afterLayout,
    });
    table.remember();
    const now = this.measure();
    if (!now || !reader) return;
    this.newest = reader.newest;
    // A keyboard that comes up would cover the message that is being answered.
    const covered = this.seen.height && this.seen.height - now.height;
    if (!this.scroller.keepsRows) this.holdRows(covered);
    else if (covered && !this.way) this.put(now.offset + covered);
    if (!this.grantWish()) {
      if (this.way) this.goOn(this.way);
      else if (this.isAtNewest && reader.reachesNewest) this.follow(newest !== undefined && newest !== reader.newest);
    }
    requestAnimationFrame(this.look);
  };

  private holdRows(covered: number) {
    const { seen, table } = this;
    for (const { id, top } of seen.rows) {
      const now = table.topOf(id);
      if (now === undefined) continue;
      if (now !== top || covered) this.put(seen.offset + now - top + covered);
      return;
    }
  }

  private put(offset: number) {
    this.scroller?.scrollTo(offset);
    const now = this.measure();
    if (now) this.seen = { ...now, rows: this.table.between(now.offset, now.offset + now.height) };
  }

  /** Scrolls to the newest row, and follows what comes after it. */
  toNewest(isSmooth: boolean) {
    this.wish = undefined;
    this.way = undefined;
    this.isAtNewest = true;
    this.follow(isSmooth);
  }

  private follow(isSmooth: boolean) {
    const now = this.measure();
    if (!now || now.fromNewest <= THERE) return;
    if (isSmooth && now.fromNewest < SMOOTH * now.height) this.goOn({ isSmooth, sentTo: now.offset, closest: now.fromNewest });
    else this.put(now.end);
  }

  /** Scrolls a row to the middle, as soon as it is loaded and the list is visible. `arrived` is called once it stands there. */
  toRow(id: string, isSmooth: boolean, arrived: () => void) {
    // A row that isn't loaded yet has no rows leading to it: the list jumps.
    const isNear = this.table.topOf(id) !== undefined;
    this.wish = { id, isSmooth: isSmooth && isNear, arrived };
    this.grantWish();
  }

  private grantWish(): boolean {
    const { wish } = this;
    const now = this.measure();
    if (!wish || !now || this.table.topOf(wish.id) === undefined) return false;
    this.wish = undefined;
    this.isAtNewest = false;
    this.goOn({ wish, isSmooth: wish.isSmooth, sentTo: now.offset, closest: Number.POSITIVE_INFINITY });
    return true;
  }

  /** Cancels a scroll to the row that waits or is under way. */
  stay(id: string) {
    if (this.wish?.id === id) this.wish = undefined;
    if (this.way?.wish?.id === id) this.way = undefined;
  }

  private destination({ wish }: Way) {
    const now = this.measure();
    if (!now || !wish) return now?.end;
    const row = this.table.boxOf(wish.id);
    // One that is higher than the list begins at its upper edge.
    return row && Math.min(now.end, Math.max(0, row.top + Math.min(0, row.height - now.height) / 2));
  }

  /** Starts a scroll, or corrects it when its destination has moved. */
  private goOn(way: Way) {
    this.way = way;
    const to = this.destination(way);
    const now = this.measure();
    if (!now) return;
    if (to === undefined) {
      this.way = undefined;
      return;
    }
    const distance = Math.abs(to - now.offset);
    const isSmooth = way.isSmooth && distance < SMOOTH * now.height;
    // A change of the rows may have moved the list meanwhile.
    if (to !== way.sentTo || (!isSmooth && distance > THERE)) {
      Object.assign(way, { sentTo: to, closest: distance });
      if (isSmooth) this.scroller?.scrollTo(to, true);
      else this.put(to);
    }
    if (!way.isWatched) void this.watch(way);
  }

  private async watch(way: Way) {
    way.isWatched = true;
    const place = () => this.measure()?.offset ?? -1;
    for (let at = Number.NaN; at !== place(); await wait(REST_MS)) at = place();
    if (this.way !== way) return;
    way.isWatched = false;
    const [now, to] = [this.measure(), this.destination(way)];
    // Covered by another screen: `afterLayout` goes on when the list is visible again.
    if (!now || to === undefined) return;
    if (Math.abs(to - now.offset) > THERE && way.rest !== now.offset) {
      // Rows that are added above or resized end an animated scroll early: it is finished with a jump.
      Object.assign(way, { isSmooth: false, rest: now.offset });
      this.goOn(way);
      return;
    }
    this.way = undefined;
    this.moved();
    way.wish?.arrived();
  }
}
