import {
  type CommonPowerSyncDatabase,
  type CrudEntry,
  type PowerSyncCredentials,
  type SyncOptions,
  SyncStreamConnectionMethod,
} from '@powersync/common';
import { apiClient, type RequestError } from '@/api/requests/api-client';
import { isUnanswered } from '@/api/requests/unanswered';
import { readSession } from '@/api/session/session';
import type { UserSession } from '@/chat/user-data';
import { deviceIdOf } from '@/data/people/device-repository';
import { clock, growingPause, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { apiUrl, syncUrl } from '@/platform/basics/settings';
import { type ColumnValues, transformOpData } from './upload-body';

export const DEFAULT_POWERSYNC_ENDPOINT = syncUrl();

/** Where the server takes changes of a table. Changes of other tables stay on the device. */
const PATHS: Record<string, string> = {
  message_reactions: 'message-reactions',
  message_read_receipts: 'message-read-receipts',
  contacts: 'contacts',
  devices: 'devices',
  conversation_participants: 'participants',
  conversations: 'conversations',
};

const LONGEST_PAUSE_MS = 60_000;
const HANDOVER_MS = 5000;

/** Fails without a session, so that queued changes stay in the queue. */
async function signedIn(complaint: string): Promise<UserSession> {
  const session = await readSession().catch((failure) => log.warn(complaint, failure));
  if (!session?.token || session.token === 'mock-badge') throw new Error('No valid authentication token available');
  return session;
}

export async function fetchPowerSyncCredentials(): Promise<{ token?: string; endpoint?: string }> {
  const { data } = await apiClient.get(`${apiUrl()}/powersync/token`);
  return { token: data?.token, endpoint: data?.endpoint };
}

/** Sends one change. */
export async function uploadOperation(table: string, operation: string, body: ColumnValues, id: string) {
  const path = PATHS[table];
  if (!path) return;
  const address = `${apiUrl()}/${path}`;
  const row = `${address}/${encodeURIComponent(id)}`;
  const send = {
    PUT: () => apiClient.post(address, body),
    PATCH: () => apiClient.put(table === 'conversations' ? `${row}/powersync` : row, body),
    DELETE: () => apiClient.delete(row),
  }[operation];
  if (!send) return log.warn(`[PowerSync] Unknown operation: ${operation}`);
  await send();
}

type Uploader = { userId: string; database: CommonPowerSyncDatabase };

/** Whether the server is to hear of a change at all. */
function isForServer({ op, table, opData }: CrudEntry, userId: string): boolean {
  if (op === 'DELETE') return true;
  if (!opData || !Object.keys(opData).length) return false;
  if (table === 'contacts') return opData.contact_user_id !== userId;
  if (table === 'message_reactions') return (opData.user_id ?? opData.userId) === userId;
  return true;
}

async function bodyOf({ op, table, id, opData }: CrudEntry, database: CommonPowerSyncDatabase): Promise<ColumnValues> {
  const body = transformOpData(table, { ...opData, id });
  // Beside the time of the change it tells how long that has waited, and how far this device's clock is off.
  if (table === 'conversation_participants') body.sent_at = clock.iso();
  if (table !== 'devices' || op !== 'PATCH' || body.device_id) return body;
  try {
    const deviceId = await deviceIdOf(database, id);
    if (deviceId) body.device_id = deviceId;
  } catch (failure) {
    log.warn('[PowerSync] Could not fetch device_id for update:', failure);
  }
  return body;
}

/** What the person did to a chat of theirs, by the column that it changed: said when it is switched on, and when off. */
const DEEDS: Record<string, [on: string, off: string]> = {
  is_pinned: ['pinned', 'unpinned'],
  is_muted: ['muted', 'unmuted'],
  is_archived: ['archived', 'taken out of the archive'],
};

/** What the person is told when the server refuses a change, and its row takes the change back. Nothing where nobody sees it. */
function noticeOf({ op, table, opData = {} }: CrudEntry): string | undefined {
  if (table === 'contacts') return 'Your change to this contact was undone. Please try again.';
  if (op !== 'PATCH') return undefined;
  if (table === 'conversations') return 'Your change was undone: only admins can change this group.';
  const column = table === 'conversation_participants' && Object.keys(DEEDS).find((name) => opData[name] !== undefined);
  return column ? `The chat couldn’t be ${DEEDS[column]?.[opData[column] ? 0 : 1]}. Please try again.` : undefined;
}

/** so many are looked at: nobody does more by hand in one tunnel */
const MOST_COUNTED = 1000;

/** How many things that the person did to chats and contacts the server hasn't heard of: pins, mutes, names. */
export async function countUntold(database: CommonPowerSyncDatabase): Promise<number> {
  const waiting = (await database.getCrudBatch(MOST_COUNTED))?.crud ?? [];
  return new Set(waiting.filter((change) => noticeOf(change)).map(({ table, id }) => `${table} ${id}`)).size;
}

async function upload(change: CrudEntry, { userId, database }: Uploader) {
  if (!isForServer(change, userId)) return;
  const { op, table, id } = change;
  try {
    await uploadOperation(table, op, await bodyOf(change, database), id);
  } catch (failure) {
    const isFinal = !isUnanswered(failure);
    const status = isFinal && (failure as RequestError).response?.status;
    // The reply to an earlier try was lost: the server has the row already, or no longer.
    const isDone = (op === 'PUT' && status === 409) || (op === 'DELETE' && status === 404);
    if (isDone) return;
    log.error(`[PowerSync] Failed to upload ${op} to ${table}: ${id}`, failure);
    // While a change waits, nothing from the server is applied. One that is refused for good gives way to the server's row.
    if (!isFinal) throw failure;
    const notice = noticeOf(change);
    if (notice) events.emit('toast', notice);
  }
}

/** Connects the local database with the sync service and sends the person's own changes to the server. */
export class LocalPowerSyncConnector {
  private failures = 0;
  private failure: unknown;
  private resumeAt = 0;

  constructor(
    private readonly powerSync: CommonPowerSyncDatabase,
    private readonly timing: Pick<SyncOptions, 'retryDelayMs' | 'crudUploadThrottleMs'> = {},
  ) {}

  /** Succeeds as soon as the client has taken over: it retries by itself when the service is away, or never answers. */
  async connectToLocal(endpoint = DEFAULT_POWERSYNC_ENDPOINT): Promise<true> {
    this.resumeAt = 0;
    const connector = { fetchCredentials: () => this.fetchCredentials(endpoint), uploadData: () => this.uploadData() };
    const isOver = new AbortController();
    try {
      const connecting = this.powerSync.connect(connector, { connectionMethod: SyncStreamConnectionMethod.HTTP, ...this.timing });
      // Where each window has a connection of its own, as in Safari, one of them syncs for all, and the others hear from it how that goes.
      const isServed = this.powerSync.waitForStatus(({ connected }) => connected, isOver.signal);
      await Promise.race([connecting, isServed, wait(HANDOVER_MS)]);
      return true;
    } catch (failure) {
      log.error('[PowerSync] Connection failed:', failure);
      throw failure;
    } finally {
      isOver.abort();
    }
  }

  async disconnect() {
    await this.powerSync.disconnect();
  }

  /** Empties the tables that the server fills. What only this device has, its messages and keys above all, stays. */
  async disconnectAndClear() {
    try {
      await this.powerSync.disconnectAndClear({ clearLocal: false });
    } catch (failure) {
      log.error('[PowerSync] Error clearing database:', failure);
      throw failure;
    }
  }

  /** Messages never travel by the sync service: whoever asks for it changes nothing. @public */
  async enableMessageSync(_isEnabled: boolean) {}

  /** @public */
  async handleSchemaChangeError() {
    try {
      await this.disconnect();
      await this.connectToLocal();
    } catch (failure) {
      log.error('[PowerSync] Error handling schema change:', failure);
      await this.disconnectAndClear();
      throw failure;
    }
  }

  private async fetchCredentials(fallback: string): Promise<PowerSyncCredentials> {
    await signedIn('[PowerSync] Could not retrieve user token from store:');
    const { token, endpoint } = await fetchPowerSyncCredentials();
    if (!token) throw new Error('PowerSync token missing from server response');
    return { token, endpoint: (endpoint || fallback).replace(/\/+$/, '') };
  }

  /**
   * Uploads one change, the oldest, and takes it out of the queue at once: a batch that fails in the middle would upload its first changes
   * again. The client calls again while there are more, and can disconnect between two.
   */
  private async uploadData() {
    // The client retries every few seconds. The pause between retries must not be waited for here: a disconnect would wait as well.
    if (clock.now() < this.resumeAt) throw this.failure;
    const next = await this.powerSync.getCrudBatch(1);
    try {
      const { user } = await signedIn('[PowerSync] Could not retrieve current user ID:');
      for (const change of next?.crud ?? []) await upload(change, { userId: user._id, database: this.powerSync });
    } catch (failure) {
      this.pause(failure);
      throw failure;
    }
    this.failures = 0;
    await next?.complete();
  }

  private pause(failure: unknown) {
    const first = this.timing.retryDelayMs ?? 5000;
    this.failure = failure;
    this.resumeAt = clock.now() + growingPause(this.failures++, first, LONGEST_PAUSE_MS);
  }
}
