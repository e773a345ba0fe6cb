import type { FlashListRef } from '@shopify/flash-list';
import { type RefObject, useCallback, useMemo, useRef } from 'react';
import { wait } from '@/platform/basics/clock';
import { scrollOffset } from '@/platform/screen/list-anchor';

/** Distances of what is visible from both ends, in points. */
export type ListPosition = { fromNewest: number; fromOldest: number };

type Input = {
  listRef: RefObject<FlashListRef<never> | null>;
  /** the id of the newest row */
  newest: string | undefined;
  reachesNewest: boolean;
  onMove: (position: ListPosition) => void;
  onNearOldest: () => void;
  onNearNewest: () => void;
};

/** Rows are loaded this many visible heights before they would be seen missing. */
const AHEAD = 1.5;
/** Nobody notices being so far from the newest row. */
const AT_NEWEST = 2;
/** Nobody wants to watch more than so many visible heights go by. */
const SMOOTH = 3;
/** Who has gone back so far while they were being taken to the newest row wants to stay there. */
const TURNED_BACK = 200;
/** A smooth movement is over when nothing has moved for so long. */
const REST_MS = 100;

const offsetOf = (list: FlashListRef<never>) => scrollOffset(list.getNativeScrollRef(), list.getAbsoluteLastScrollOffset());

async function untilRest(list: FlashListRef<never> | null) {
  for (let at = -1; list && at !== offsetOf(list); await wait(REST_MS)) at = offsetOf(list);
}

/**
 * Where somebody reads in a list that ends with its newest row. The list itself keeps their place while rows come in above; here they are
 * taken along to what comes in below when they were at the end, and rows are asked for before an end is reached.
 */
export function useListPlace(input: Input) {
  const current = useRef(input);
  current.current = input;
  const reader = useRef({ isAtNewest: true, isOnWay: false, isJumping: false, newest: input.newest, closest: 0, way: 0 });

  const measure = useCallback(() => {
    const list = current.current.listRef.current;
    if (!list?.getLayout(0)) return undefined;
    const { height } = list.getWindowSize();
    if (!height) return undefined;
    const fromOldest = offsetOf(list);
    /** how far one can scroll */
    const way = list.getFirstItemOffset() + list.getChildContainerDimensions().height - height;
    return { height, way, fromOldest, fromNewest: Math.max(0, way - fromOldest) };
  }, []);

  const look = useCallback(() => {
    const now = measure();
    if (!now) return;
    const { height, way, fromOldest, fromNewest } = now;
    const { onMove, onNearOldest, onNearNewest, reachesNewest } = current.current;
    const { isOnWay, isJumping, isAtNewest, way: before } = reader.current;
    // Rows that have come in or changed their height lead nobody away from the newest: the list follows as soon as they have settled.
    const hasGrown = Math.abs(way - before) > 1;
    const isThere = fromNewest <= AT_NEWEST || (isAtNewest && hasGrown);
    Object.assign(reader.current, {
      way,
      closest: Math.min(reader.current.closest, fromNewest),
      isAtNewest: isOnWay || (isThere && reachesNewest),
    });
    onMove({ fromOldest, fromNewest });
    // Rows that come in on the way would move the destination.
    if (isJumping || isOnWay) return;
    if (fromOldest < AHEAD * height) onNearOldest();
    if (fromNewest < AHEAD * height) onNearNewest();
  }, [measure]);

  const toNewest = useCallback(
    async (isAnimated: boolean) => {
      const list = current.current.listRef.current;
      const scroll = (animated: boolean) => list?.getNativeScrollRef()?.scrollToEnd({ animated });
      const { height = 0, fromNewest = 0 } = measure() ?? {};
      const isSmooth = isAnimated && fromNewest < SMOOTH * height;
      const wasOnWay = reader.current.isOnWay;
      Object.assign(reader.current, { isAtNewest: true, isOnWay: isSmooth, closest: fromNewest });
      scroll(isSmooth);
      if (!isSmooth || wasOnWay) return;
      await untilRest(list);
      reader.current.isOnWay = false;
      // Rows that come in above, or change their height, end a smooth movement early.
      if ((measure()?.fromNewest ?? 0) < reader.current.closest + TURNED_BACK) scroll(false);
      look();
    },
    [measure, look],
  );

  /** To be called whenever rows have found their places: some may have come, gone or changed their height, and the list its own. */
  const settle = useCallback(() => {
    const { newest, reachesNewest } = current.current;
    const { isAtNewest, isJumping, newest: before } = reader.current;
    reader.current.newest = newest;
    const fromNewest = measure()?.fromNewest ?? 0;
    if (isAtNewest && !isJumping && reachesNewest && fromNewest > AT_NEWEST) void toNewest(newest !== before);
    requestAnimationFrame(look);
  }, [measure, toNewest, look]);

  return useMemo(
    () => ({
      look,
      settle,
      toNewest,
      async toRow(index: number, isAnimated: boolean) {
        const list = current.current.listRef.current;
        Object.assign(reader.current, { isAtNewest: false, isOnWay: false, isJumping: true });
        await list?.scrollToIndex({ index, animated: isAnimated, viewPosition: 0.5 });
        await untilRest(list);
        reader.current.isJumping = false;
        look();
      },
    }),
    [look, settle, toNewest],
  );
}
