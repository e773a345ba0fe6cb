import type { CommonPowerSyncDatabase } from '@powersync/common';
import { hasRow, storeAhead } from '@/data/conversations/rows-ahead';
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { getConversation } from '../requests/conversations-api';

/** so long the rows of a new conversation may take */
const LATE_MS = 3000;
const awaited = new WeakMap<CommonPowerSyncDatabase, Set<string>>();

/**
 * A conversation that the person has begun, or in which somebody writes, has yet to come over the sync stream. While only that is out of reach,
 * the server is asked for it. Never fails.
 */
export async function bringLate(powerSync: CommonPowerSyncDatabase, conversationId: string) {
  const ids = awaited.get(powerSync) ?? new Set();
  awaited.set(powerSync, ids);
  if (ids.has(conversationId)) return;
  ids.add(conversationId);
  try {
    await wait(LATE_MS);
    if (!(await hasRow(powerSync, conversationId))) await storeAhead(powerSync, await getConversation(conversationId));
  } catch (failure) {
    log.warn('A new conversation has yet to come:', failure);
  } finally {
    ids.delete(conversationId);
  }
}
