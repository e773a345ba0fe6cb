import type { CommonPowerSyncDatabase } from '@powersync/common';
import { type QueryKey, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import { log } from '@/platform/basics/log';
import { useSight } from '@/platform/screen/sight';
import { usePowerSync } from './use-database';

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

/** Changes that come this close together are one. */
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
    // What changes before the next call is told by it.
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

/**
 * Keeps the query's rows in the cache under the key, and current while the local tables change. Give it the same object for as long as
 * it asks the same: putting a statement together takes as long as drawing a few rows.
 */
export function useThrottledWatchedQuery<Rows>(queryKey: QueryKey, query: WatchableQuery<Rows> | null, throttleMs = 300) {
  // Screens that are covered wait, so that the one in front is drawn first.
  const { untilSeen } = useSight();
  const powerSync = usePowerSync();
  const cache = useQueryClient();
  const key = JSON.stringify(queryKey);
  const statement = useMemo(() => query && JSON.stringify(query.toSQL()), [query]);

  useEffect(() => {
    if (!statement) return;
    const filter = { queryKey: JSON.parse(key) as QueryKey, exact: true };
    const read = () => cache.invalidateQueries(filter, { cancelRefetch: false });
    return watchTables(powerSync, { ...JSON.parse(statement), throttleMs, untilSeen }, async () => {
      // A read under way is joined. It may have begun before the change, so one more follows it.
      const isReading = cache.isFetching(filter) > 0;
      await read();
      if (isReading) await read();
    });
  }, [powerSync, cache, key, statement, throttleMs, untilSeen]);

  return useQuery({
    queryKey,
    queryFn: () => query?.execute() as Promise<Rows>,
    enabled: Boolean(query),
    // The rows are on the device: reading them never waits for the network.
    networkMode: 'always',
    structuralSharing: !query?.keepsRows,
  });
}
