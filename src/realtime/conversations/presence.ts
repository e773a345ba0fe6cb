/*
 * Keeps people by user id in a store, fed by three events of a topic: lists, differences and
 * single changes of status. Payloads are narrowed before use, and what doesn't fit is replaced by
 * a default or passed over. Changes are made on a copy of the map, so whoever holds the earlier
 * one sees it unchanged. A join touches the error alone, and the function given back empties the
 * list.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Topic } from '@/line/topic-registry';
import { clock } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';

export type PresenceEntry = {
  userId: string;
  /** "online", "away", "offline" or what else the server says */
  status: string;
  /**
   * The server's onlineAt for those it lists, or the local time where that can't be read and when
   * somebody goes offline.
   */
  lastSeen: Date;
  device?: unknown;
};

export type PresenceState = { presences: ReadonlyMap<string, PresenceEntry>; error: string | null };
export type PresenceStore = StoreApi<PresenceState>;

/**
 * Shared as the start and end of a store's list; it stays empty because changes go to copies.
 */
const nobody: ReadonlyMap<string, PresenceEntry> = new Map();

export const createPresenceStore = (): PresenceStore => createStore(() => ({ presences: nobody, error: null }));

const text = (value: unknown) => (typeof value === 'string' ? value : '');
const now = () => new Date(clock.now());

/**
 * Takes a date string or milliseconds. A string that is no date gives NaN as its time, and like
 * any other type it becomes the present.
 */
function lastSeen(at: unknown): Date {
  const seen = typeof at === 'string' || typeof at === 'number' ? new Date(at) : now();
  return Number.isNaN(seen.getTime()) ? now() : seen;
}

/** People as the server lists them: by id, each with one meta or a list of them. */
function* peopleIn(list: unknown): Generator<PresenceEntry> {
  for (const [userId, person] of Object.entries(isRecord(list) ? list : {})) {
    const metas = isRecord(person) ? person.metas : undefined;
    // The first of several metas counts. An empty list gives undefined, and the person is passed
    // over.
    const meta = Array.isArray(metas) ? metas[0] : metas;
    if (isRecord(meta)) yield { userId, status: text(meta.status) || 'online', lastSeen: lastSeen(meta.onlineAt), device: meta.device };
  }
}

/** Keeps the store in step with who is here, as long as the person's presence topic is held. */
export function followPresence(topic: Topic, store: PresenceStore): () => void {
  const change = (apply: (presences: Map<string, PresenceEntry>) => void) => {
    const presences = new Map(store.getState().presences);
    apply(presences);
    store.setState({ presences });
  };
  // Adds to those already known: nobody is dropped for being absent from the list.
  topic.on('presence_state', (people) =>
    change((presences) => {
      for (const entry of peopleIn(people)) presences.set(entry.userId, entry);
    }),
  );
  topic.on('presence_diff', (payload) => {
    const { friendId, joins, leaves } = isRecord(payload) ? payload : {};
    if (!friendId) return;
    change((presences) => {
      for (const entry of peopleIn(joins)) presences.set(entry.userId, entry);
      // Comes after the joins, so whoever is in both ends up offline. Those who leave keep their
      // entry, and unknown ones get none.
      for (const userId of Object.keys(isRecord(leaves) ? leaves : {})) {
        const entry = presences.get(userId);
        if (entry) presences.set(userId, { ...entry, status: 'offline', lastSeen: now() });
      }
    });
  });
  topic.on('user_status_changed', (payload) => {
    const [userId, status] = isRecord(payload) ? [text(payload.userId), text(payload.status)] : [];
    if (!userId || !status) return;
    const entry = store.getState().presences.get(userId);
    if (!entry && status === 'offline') return;
    // Somebody last seen on 2 April who turns busy keeps that date; going offline, or being new
    // here, stamps the present.
    const seen = entry && status !== 'offline' ? entry.lastSeen : now();
    change((presences) => presences.set(userId, { ...entry, userId, status, lastSeen: seen }));
  });
  topic.onJoin((reply) => {
    if (reply.status === 'ok') store.setState({ error: null });
    if (reply.status !== 'error') return;
    log.error('❌ PRESENCE CHANNEL FAILED:', reply.response);
    store.setState({ error: 'Failed to join presence channel' });
  });
  return () => store.setState({ presences: nobody });
}

/** Tells the others how this person is. */
export async function updateStatus(topic: Topic | null, userId: string | undefined, status: string, store: PresenceStore) {
  if (!topic || !userId) return log.warn('Cannot update status: not connected to presence channel');
  const reply = await topic.push('update_status', { status });
  if (reply.status === 'ok') {
    // Read after the reply, since events may have replaced the map in the meantime.
    const { presences } = store.getState();
    const own = presences.get(userId);
    if (own) store.setState({ presences: new Map(presences).set(userId, { ...own, status }) });
  } else if (reply.status === 'error') {
    log.error('Failed to update status:', reply.response);
    store.setState({ error: 'Failed to update status' });
  }
}
