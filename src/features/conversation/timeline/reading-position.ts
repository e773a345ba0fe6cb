import type { FlashListRef } from '@shopify/flash-list';
import type { RefObject } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent } from 'react-native';
import { wait } from '@/platform/basics/clock';
import { type ListScroller, listScroller } from '@/platform/screen/list-scroller';
import { RowTable } from './RowTable';

/** What a reader has before them. Distances are in points. */
export type ListPosition = {
  fromNewest: number;
  /** the rows of which at least half can be seen */
  seen(): string[];
};

/** What the list needs to know of its rows, and tells of its reader. */
export type ListReader = {
  /** the id of the newest row */
  newest?: string;
  /** Whether nothing is newer than that row: then somebody who reads there is taken along to what comes next. */
  reachesNewest: boolean;
  onMove(position: ListPosition): void;
  /** Both are called again and again while the reader is near the end; whoever loads knows whether there is more to come. */
  onNearOldest(): void;
  onNearNewest(): void;
};

/** A row that is to be shown in the middle. */
type Wish = { id: string; isSmooth: boolean; arrived: () => void };
/** A reader who is being taken to such a row, or else to the newest one. */
type Way = {
  wish?: Wish;
  isSmooth: boolean;
  sentTo: number;
  /** how near they have come */
  closest: number;
  isWatched?: boolean;
  /** where they stood still last, and not yet at the end */
  rest?: number;
};

/** Rows are loaded this many visible heights before they would be seen missing. */
const AHEAD = 1.5;
/** Nobody notices being so far from where they should be. */
const THERE = 2;
/** Nobody wants to watch more than so many visible heights go by. */
const SMOOTH = 3;
/** Who has gone back so far while they were being taken somewhere wants to stay there. */
const TURNED_BACK = 200;
/** A movement is over when nothing has moved for so long. */
const REST_MS = 100;

/**
 * The one that knows where somebody reads in a conversation, and moves its list: they are at the newest row, or at certain rows that stand
 * so far from the top. That holds while rows come, go or change their height, while the list changes its own size, and while another
 * screen covers it: then nothing moves until it can be seen again.
 */
export class ReadingPosition {
  private readonly listRef: RefObject<FlashListRef<never> | null> = { current: null };
  readonly table = new RowTable(this.listRef);
  private scroller?: ListScroller;
  private reader?: ListReader;
  private isAtNewest = true;
  /** where the list stood when it was last looked at, and the rows that could be seen then */
  private seen = { offset: 0, rows: [] as { id: string; top: number }[] };
  private newest?: string;
  /** Waits until the row is there and the list can be seen. */
  private wish?: Wish;
  private way?: Way;

  /** The list itself, while there is one. */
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

  /** For the list's own events, which come late on phones: one from before a change of its size says nothing any more. */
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

  /** Takes down what can be seen, and tells the reader's side of it. */
  private look = () => {
    const now = this.measure();
    const { reader, table } = this;
    if (!now || !reader) return;
    const { offset, height, fromNewest } = now;
    this.seen = { offset, rows: table.between(offset, offset + height) };
    reader.onMove({ fromNewest, seen: () => table.between(offset, offset + height, 0.5).map(({ id }) => id) });
    // Rows that come in on the way would move the destination.
    if (this.way) return;
    if (offset < AHEAD * height) reader.onNearOldest();
    if (fromNewest < AHEAD * height) reader.onNearNewest();
  };

  /** To be called whenever rows have found their places: some may have come, gone or changed their height, and the list its own. */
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
    if (!this.scroller.keepsRows) this.holdRows();
    if (!this.grantWish()) {
      if (this.way) this.goOn(this.way);
      else if (this.isAtNewest && reader.reachesNewest) this.follow(newest !== undefined && newest !== reader.newest);
    }
    requestAnimationFrame(this.look);
  };

  private holdRows() {
    const { seen, table } = this;
    for (const { id, top } of seen.rows) {
      const now = table.topOf(id);
      if (now === undefined) continue;
      if (now !== top) this.put(seen.offset + now - top);
      return;
    }
  }

  private put(offset: number) {
    this.scroller?.scrollTo(offset);
    const now = this.measure();
    if (now) this.seen = { offset: now.offset, rows: this.table.between(now.offset, now.offset + now.height) };
  }

  /** Takes the reader to the newest row, and along with whatever comes after it. */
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

  /** Brings a row to the middle, as soon as it is there and the list can be seen. `arrived` is called when it really stands there. */
  toRow(id: string, isSmooth: boolean, arrived: () => void) {
    // Otherwise there is nothing between to be shown.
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

  /** Whoever was still to be taken to the row stays where they are. */
  stay(id: string) {
    if (this.wish?.id === id) this.wish = undefined;
    if (this.way?.wish?.id === id) this.way = undefined;
  }

  private destination({ wish }: Way) {
    const now = this.measure();
    if (!now || !wish) return now?.end;
    const row = this.table.boxOf(wish.id);
    return row && Math.min(now.end, Math.max(0, row.top + row.height / 2 - now.height / 2));
  }

  /** Sends the list on, and once more whenever the destination has moved. */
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
    // A change of the rows may have taken the list elsewhere.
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
    // Covered meanwhile, it goes on when it can be seen again.
    if (!now || to === undefined) return;
    if (Math.abs(to - now.offset) > THERE && way.rest !== now.offset) {
      // Rows that come in above, or change their height, end a smooth movement early.
      Object.assign(way, { isSmooth: false, rest: now.offset });
      this.goOn(way);
      return;
    }
    this.way = undefined;
    this.moved();
    way.wish?.arrived();
  }
}
