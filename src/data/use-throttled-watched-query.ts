import { type QueryKey, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import { useSight } from '@/platform/screen/sight';
import { usePowerSync } from './use-database';
import { type WatchableQuery, watchTables } from './watched-query';

/** Has the cache read what it holds under the key again whenever a table changes that the statement names, which is itself never run. */
export function useReadAnew(queryKey: QueryKey, statement: string | null, throttleMs = 300) {
  // Screens that are covered wait, so that the one in front is drawn first.
  const { untilSeen } = useSight();
  const powerSync = usePowerSync();
  const cache = useQueryClient();
  const key = JSON.stringify(queryKey);

  useEffect(() => {
    if (!statement) return;
    const filter = { queryKey: JSON.parse(key) as QueryKey, exact: true };
    const read = () => cache.invalidateQueries(filter, { cancelRefetch: false });
    return watchTables(powerSync, { ...JSON.parse(statement), throttleMs, untilSeen }, async () => {
      // The invalidation joins a read under way. That one may have raced the change, so one more follows it.
      const isReading = cache.isFetching(filter) > 0;
      await read();
      if (isReading) await read();
    });
  }, [powerSync, cache, key, statement, throttleMs, untilSeen]);
}

/**
 * Keeps the query's rows in the cache under the key, and current while the local tables change. Give it the same object for as long as
 * it asks the same: putting a statement together takes as long as drawing a few rows.
 */
export function useThrottledWatchedQuery<Rows>(queryKey: QueryKey, query: WatchableQuery<Rows> | null, throttleMs = 300) {
  useReadAnew(
    queryKey,
    useMemo(() => query && JSON.stringify(query.toSQL()), [query]),
    throttleMs,
  );

  return useQuery({
    queryKey,
    queryFn: () => query?.execute() as Promise<Rows>,
    enabled: Boolean(query),
    // The rows are on the device: reading them never waits for the network.
    networkMode: 'always',
    structuralSharing: !query?.keepsRows,
  });
}
