import type { FlashListRef } from '@shopify/flash-list';
import { type RefObject, useCallback, useMemo, useRef } from 'react';
import { wait } from '@/platform/clock';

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
/** A smooth movement is over when nothing has moved for so long. */
const REST_MS = 100;

/**
 * Where somebody reads in a list that ends with its newest row. The list itself keeps their place while rows come in above; here they are
 * taken along to what comes in below when they were at the end, and rows are asked for before an end is reached.
 */
export function useListPlace(input: Input) {
  const current = useRef(input);
  current.current = input;
  const last = useRef({ isAtNewest: true, isJumping: false, fromNewest: 0, length: 0, newest: input.newest });

  const measure = useCallback(() => {
    const list = current.current.listRef.current;
    if (!list?.getLayout(0)) return undefined;
    const { height } = list.getWindowSize();
    if (!height) return undefined;
    const length = Math.max(0, list.getFirstItemOffset() + list.getChildContainerDimensions().height - height);
    const fromOldest = list.getAbsoluteLastScrollOffset();
    return { height, length, fromOldest, fromNewest: Math.max(0, length - fromOldest) };
  }, []);

  const look = useCallback(() => {
    const now = measure();
    if (!now) return;
    const { height, length, fromOldest, fromNewest } = now;
    const { reachesNewest, onMove, onNearOldest, onNearNewest } = current.current;
    if (fromNewest <= AT_NEWEST) last.current.isAtNewest = reachesNewest;
    // Only a reader moves away while the list keeps its length.
    else if (length === last.current.length && fromNewest > last.current.fromNewest) last.current.isAtNewest = false;
    last.current.fromNewest = fromNewest;
    onMove({ fromOldest, fromNewest });
    // Rows that come in on the way would move the destination.
    if (last.current.isJumping) return;
    if (fromOldest < AHEAD * height) onNearOldest();
    if (fromNewest < AHEAD * height) onNearNewest();
  }, [measure]);

  /** To be called when rows have come, gone or changed their height, or the list has. */
  const settle = useCallback(() => {
    const length = measure()?.length;
    const { listRef, newest, reachesNewest } = current.current;
    const { isAtNewest, isJumping, ...before } = last.current;
    if (length === undefined || (length === before.length && newest === before.newest)) return;
    Object.assign(last.current, { length, newest });
    if (isAtNewest && !isJumping && reachesNewest) void listRef.current?.scrollToEnd({ animated: newest !== before.newest });
    look();
  }, [measure, look]);

  return useMemo(
    () => ({
      look,
      settle,
      toNewest(isAnimated: boolean) {
        last.current.isAtNewest = true;
        void current.current.listRef.current?.scrollToEnd({ animated: isAnimated });
      },
      async toRow(index: number, isAnimated: boolean) {
        const list = current.current.listRef.current;
        Object.assign(last.current, { isAtNewest: false, isJumping: true });
        await list?.scrollToIndex({ index, animated: isAnimated, viewPosition: 0.5 });
        for (let at = -1; list && at !== list.getAbsoluteLastScrollOffset(); await wait(REST_MS)) at = list.getAbsoluteLastScrollOffset();
        last.current.isJumping = false;
        look();
      },
    }),
    [look, settle],
  );
}
