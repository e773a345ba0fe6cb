import { now } from '../accounts/sessions';
import { shortText } from '../rest/input';
import type { Store } from '../store/store';
import { Refused, type Topic } from './channel';
import type { Connections } from './connections';
import { Payload } from './frames';
import { type Mailbox, presenceTopic } from './mailbox';

type Meta = { status: string; onlineAt: string; device?: string };

/** A dropped connection is often back at once, so others hear of it after a moment only. */
const OFFLINE_AFTER_MS = 1000;

export const ownTopicOnly = (id: string, ownId: string) => {
  if (id !== ownId) throw new Refused('FORBIDDEN', 'This topic belongs to somebody else.');
};

/** Who is here. People see those whom they know: contacts on either side, and the members of their conversations. */
export class Presence {
  private readonly here = new Map<string, Meta>();
  private readonly leaving = new Map<string, NodeJS.Timeout>();

  constructor(
    private readonly store: Store,
    private readonly connections: Connections,
    private readonly mailbox: Mailbox,
  ) {}

  private acquaintances(userId: string) {
    return this.store.all<{ id: string; last_seen_at: string | null }>(
      `SELECT id, last_seen_at FROM users WHERE id IN (
         SELECT contact_user_id FROM contacts WHERE owner_user_id = ?1 UNION
         SELECT owner_user_id FROM contacts WHERE contact_user_id = ?1 UNION
         SELECT other.user_id FROM conversation_participants AS own JOIN conversation_participants AS other USING (conversation_id)
         WHERE own.user_id = ?1 AND own.status = 'active' AND other.status = 'active' AND other.user_id <> ?1)`,
      userId,
    );
  }

  private tell(userId: string, event: string, payload: object) {
    for (const { id: friendId } of this.acquaintances(userId))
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
          if (meta) meta.status = short;
          channel.afterReply(() => this.tell(userId, 'user_status_changed', { userId, status: short }));
        },
      },
    };
  };

  /** Tells people who just met which of them are here. */
  introduce(userIds: string[]) {
    const here = userIds.flatMap((id) => {
      const meta = this.here.get(id);
      return meta ? [[id, { metas: [meta] }]] : [];
    });
    const state = Payload.of(Object.fromEntries(here));
    for (const userId of userIds)
      for (const channel of this.connections.channels(userId, presenceTopic(userId))) channel.push('presence_state', state);
  }

  private stateFor(userId: string) {
    const state: Record<string, { metas: Meta[] }> = {};
    for (const { id, last_seen_at: onlineAt } of this.acquaintances(userId)) {
      const seen = this.here.get(id) ?? (onlineAt ? { status: 'offline', onlineAt } : undefined);
      if (seen) state[id] = { metas: [seen] };
    }
    return state;
  }

  private arrive(userId: string, device: string) {
    clearTimeout(this.leaving.get(userId));
    this.leaving.delete(userId);
    if (this.here.has(userId)) return;
    const meta: Meta = { status: 'online', onlineAt: now(), device };
    this.here.set(userId, meta);
    this.tell(userId, 'presence_diff', { friendId: userId, joins: { [userId]: { metas: [meta] } }, leaves: {} });
  }

  private leave(userId: string) {
    if (this.connections.channels(userId, presenceTopic(userId)).length || this.leaving.has(userId)) return;
    this.store.run('UPDATE users SET last_seen_at = ? WHERE id = ?', now(), userId);
    const announce = () => {
      this.leaving.delete(userId);
      const meta = this.here.get(userId);
      this.here.delete(userId);
      this.tell(userId, 'presence_diff', { friendId: userId, joins: {}, leaves: { [userId]: { metas: meta ? [meta] : [] } } });
    };
    this.leaving.set(userId, setTimeout(announce, OFFLINE_AFTER_MS));
  }

  close() {
    for (const timer of this.leaving.values()) clearTimeout(timer);
    this.leaving.clear();
  }
}
