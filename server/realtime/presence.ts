/*
 * Keeps in memory who is connected, and tells those who may see a person when they arrive, leave
 * or change their status. Somebody who joins gets the full state, then their waiting mailbox
 * events, and only then is announced to others. Leaving starts a timer, and coming back in time
 * cancels it, so a short break goes unnoticed. Both maps are keyed by user, so several devices of
 * one person count as one presence.
 */
import { now } from '../accounts/sessions';
import { shortText } from '../rest/input';
import type { Store } from '../store/store';
import { Refused, type Topic } from './channel';
import type { Connections } from './connections';
import { Payload } from './frames';
import { type Mailbox, presenceTopic } from './mailbox';

/**
 * In a state built for somebody who isn't here, onlineAt holds the time they were last seen, and
 * device is absent.
 */
type Meta = { status: string; onlineAt: string; device?: string };

/** A dropped connection is often back at once, so others hear of it after a moment only. */
const OFFLINE_AFTER_MS = 1000;

export const ownTopicOnly = (id: string, ownId: string) => {
  if (id !== ownId) throw new Refused('FORBIDDEN', 'This topic belongs to somebody else.');
};

/**
 * Who may see somebody: their own contacts, and whoever is in a conversation that they take part in. A request waits for its answer, be it
 * a stranger's group, and whoever is blocked sees nothing.
 */
const SEEN_BY = `SELECT seen, viewer FROM (
    SELECT owner_user_id AS seen, contact_user_id AS viewer FROM contacts UNION
    SELECT place.user_id, other.user_id FROM conversation_participants AS place JOIN members AS other USING (conversation_id)
    WHERE place.status = 'active' AND other.user_id <> place.user_id
      AND NOT EXISTS (SELECT 1 FROM unasked WHERE conversation_id = place.conversation_id AND user_id = place.user_id))
  EXCEPT SELECT owner_user_id, contact_user_id FROM contacts WHERE is_blocked = 1`;

/** Who is here, for those who may see it. */
export class Presence {
  private readonly here = new Map<string, Meta>();
  private readonly leaving = new Map<string, NodeJS.Timeout>();

  constructor(
    private readonly store: Store,
    private readonly connections: Connections,
    private readonly mailbox: Mailbox,
  ) {}

  /**
   * Filters SEEN_BY by the person seen, while seenBy filters it by the viewer, so diffs and states
   * follow the same rules. If A blocks B, the pair "A seen by B" drops out; A may still see B.
   */
  private viewersOf(userId: string) {
    return this.store.all<{ viewer: string }>(`SELECT viewer FROM (${SEEN_BY}) WHERE seen = ?`, userId).map(({ viewer }) => viewer);
  }

  private seenBy(userId: string) {
    return this.store.all<{ id: string; last_seen_at: string | null }>(
      `SELECT id, last_seen_at FROM users WHERE id IN (SELECT seen FROM (${SEEN_BY}) WHERE viewer = ?)`,
      userId,
    );
  }

  private tell(userId: string, event: string, payload: object) {
    for (const friendId of this.viewersOf(userId))
      for (const channel of this.connections.channels(friendId, presenceTopic(friendId))) channel.push(event, payload);
  }

  readonly topic: Topic = (channel) => {
    const { userId, deviceId } = channel.caller;
    ownTopicOnly(channel.id, userId);
    return {
      joined: () => {
        channel.push('presence_state', this.stateFor(userId));
        this.mailbox.open(channel);
        this.arrive(userId, deviceId);
      },
      left: () => {
        this.mailbox.close(channel);
        this.leave(userId);
      },
      events: {
        update_status: ({ status }) => {
          const meta = this.here.get(userId);
          if (typeof status !== 'string' || !status) throw new Refused('INVALID_PAYLOAD', 'A status is missing.');
          const short = shortText(status, 40);
          // This is the object held in the map, so states built later carry the new status too.
          if (meta) meta.status = short;
          channel.afterReply(() => this.tell(userId, 'user_status_changed', { userId, status: short }));
        },
      },
    };
  };

  /** Tells people who just met which of them are here, as far as they may see it. */
  introduce(userIds: string[]) {
    for (const userId of userIds) {
      const channels = this.connections.channels(userId, presenceTopic(userId));
      if (!channels.length) continue;
      // stateFor also lists people who are offline; the check against the map leaves them out
      // here. If nobody remains, an empty state is still pushed.
      const seen = Object.entries(this.stateFor(userId)).filter(([id]) => userIds.includes(id) && this.here.has(id));
      const state = Payload.of(Object.fromEntries(seen));
      for (const channel of channels) channel.push('presence_state', state);
    }
  }

  /** Somebody has blocked the other person, or does so no longer. */
  showTo(viewerId: string, userId: string) {
    // Visibility is queried afresh, so the block must already be stored or lifted when this is
    // called. Somebody no longer visible is shown as leaving, with empty metas; somebody visible
    // again comes with their full entry.
    const { [userId]: seen } = this.stateFor(viewerId);
    const [event, payload] = seen
      ? ['presence_state', { [userId]: seen }]
      : ['presence_diff', { friendId: userId, joins: {}, leaves: { [userId]: { metas: [] } } }];
    for (const channel of this.connections.channels(viewerId, presenceTopic(viewerId))) channel.push(event, payload);
  }

  private stateFor(userId: string) {
    const state: Record<string, { metas: Meta[] }> = {};
    for (const { id, last_seen_at: onlineAt } of this.seenBy(userId)) {
      // The entry in memory wins, so a person whose leaving is still on the timer counts as
      // online. Whoever is neither here nor has a last_seen_at gets no entry at all.
      const seen = this.here.get(id) ?? (onlineAt ? { status: 'offline', onlineAt } : undefined);
      if (seen) state[id] = { metas: [seen] };
    }
    return state;
  }

  private arrive(userId: string, device: string) {
    // After a return within the second, the person is still in the map: nobody is told anything,
    // and the status and onlineAt stay as they were. A second device ends at the same check, so
    // the meta keeps naming the first.
    clearTimeout(this.leaving.get(userId));
    this.leaving.delete(userId);
    if (this.here.has(userId)) return;
    const meta: Meta = { status: 'online', onlineAt: now(), device };
    this.here.set(userId, meta);
    this.tell(userId, 'presence_diff', { friendId: userId, joins: { [userId]: { metas: [meta] } }, leaves: {} });
  }

  private leave(userId: string) {
    // With a phone and a tablet joined, closing the phone's channel stops here; only the last one
    // starts the timer. The closed channel must therefore be gone from the connections by now.
    if (this.connections.channels(userId, presenceTopic(userId)).length || this.leaving.has(userId)) return;
    // Written at once and not in announce, so that close can cancel the timers without losing the
    // time.
    this.store.run('UPDATE users SET last_seen_at = ? WHERE id = ?', now(), userId);
    const announce = () => {
      this.leaving.delete(userId);
      // Taken before the entry is deleted, because the diff still carries what the person last
      // showed.
      const meta = this.here.get(userId);
      this.here.delete(userId);
      this.tell(userId, 'presence_diff', { friendId: userId, joins: {}, leaves: { [userId]: { metas: meta ? [meta] : [] } } });
    };
    this.leaving.set(userId, setTimeout(announce, OFFLINE_AFTER_MS));
  }

  close() {
    // A timer left running would query the store after closing, and would keep the process alive
    // until it fired.
    for (const timer of this.leaving.values()) clearTimeout(timer);
    this.leaving.clear();
  }
}
