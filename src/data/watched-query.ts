import type { CommonPowerSyncDatabase } from '@powersync/common';
import { log } from '@/platform/basics/log';

/** A query of the typed layer, as `db.query…findMany()` and `db.select()…` give it. */
export type WatchableQuery<Rows> = {
  toSQL(): { sql: string; params: unknown[] };
  execute(): Promise<Rows>;
  /** Rows without a change stay the same objects. The cache would compare by place instead, and copy all that have moved. */
  keepsRows?: boolean;
};

/** Rows as a plain statement gives them. For the typed layer to put one together takes as long as drawing a screen's first rows. */
export const rowsQuery = <Row>(powerSync: CommonPowerSyncDatabase, sql: string, params: unknown[] = []): WatchableQuery<Row[]> => ({
  toSQL: () => ({ sql, params }),
  execute: () => powerSync.getAll<Row>(sql, params),
});

type Watched = { sql: string; params: unknown[]; throttleMs: number; untilSeen?: () => Promise<void> };

/** the shortest throttle: changes that come this close together cause one read */
const GATHER_MS = 10;

/**
 * Calls back once at the start, and again when a table that the statement reads has changed: at once after a quiet time and while
 * somebody looks on, but at most once in the interval.
 */
export function watchTables(
  powerSync: CommonPowerSyncDatabase,
  { sql, params, throttleMs, untilSeen }: Watched,
  onChange: () => Promise<void>,
) {
  let subscription = new AbortController();
  let resolving = 0;
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastCall = -throttleMs;
  let call = Promise.resolve();

  function changed() {
    // Throttled: the call that is due already tells of this change too.
    timer ??= setTimeout(
      async () => {
        await call;
        await untilSeen?.();
        timer = undefined;
        if (isStopped) return;
        lastCall = performance.now();
        call = onChange().catch((failure) => log.warn('[useThrottledWatchedQuery] A read after a change failed:', failure));
      },
      Math.max(0, lastCall + throttleMs - performance.now()),
    );
  }

  async function subscribe() {
    const run = ++resolving;
    try {
      const tables = await powerSync.resolveTables(sql, params);
      if (isStopped || run !== resolving) return;
      subscription.abort();
      subscription = new AbortController();
      if (tables.length) powerSync.onChange({ onChange: changed }, { tables, throttleMs: GATHER_MS, signal: subscription.signal });
      await onChange();
    } catch (failure) {
      log.warn('[useThrottledWatchedQuery] resolveTables failed:', failure);
    }
  }

  const stopListening = powerSync.registerListener({ schemaChanged: () => void subscribe() });
  void subscribe();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    subscription.abort();
    stopListening();
  };
}

/** Calls back when any message has changed, or is gone. */
export const watchMessages = (powerSync: CommonPowerSyncDatabase, untilSeen: () => Promise<void>, onChange: () => Promise<void>) =>
  watchTables(powerSync, { sql: 'SELECT * FROM messages', params: [], throttleMs: 300, untilSeen }, onChange);
