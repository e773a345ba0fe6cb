/*
 * Keeps one timer set for the moment when the next message expires. When it fires, the expired
 * messages are forgotten and a deletion for each reader is logged inside one `atomically` call,
 * then the entries are sent and the timer is set anew. Nothing runs until `schedule` is called for
 * the first time, and `close` clears the timer that is pending.
 */
import { now } from '../accounts/sessions';
import type { Store } from '../store/store';
import type { Delivery } from './delivery';
import type { ConversationLog } from './log';

/**
 * Node fires almost at once for delays above 2^31 - 1 ms, about 24.8 days. For something due in 30
 * days the timer wakes after one day instead and is set again.
 */
const LONGEST_TIMER_MS = 86_400_000;

/**
 * Ends what a group keeps for a while only. Everybody who got it hears of it as if they had removed it on another device of theirs:
 * so it goes without a trace.
 */
export class AutoDelete {
  private timer?: NodeJS.Timeout;

  constructor(
    private readonly store: Store,
    private readonly log: ConversationLog,
    private readonly delivery: Delivery,
  ) {}

  schedule() {
    clearTimeout(this.timer);
    const due = this.log.nextExpiry();
    if (due) this.timer = setTimeout(() => this.deleteExpired(), Math.min(Math.max(0, Date.parse(due) - Date.now()), LONGEST_TIMER_MS));
  }

  private deleteExpired() {
    const entries = this.store.atomically(() => {
      const expired = this.log.expired(now());
      this.log.forget(expired.map(({ message_id }) => message_id));
      return [...new Set(expired.map(({ conversation_id }) => conversation_id))].flatMap((conversationId) => {
        const messages = expired.filter(({ conversation_id }) => conversation_id === conversationId);
        this.log.showNewest(conversationId);
        return this.log.readersOf(conversationId, messages[0]?.number ?? 0).map((userId) => {
          const sender = { senderId: userId, senderDeviceId: '' };
          const messageIds = messages.map(({ message_id }) => message_id);
          const payload = { action: 'delete', messageIds, isDeletedForAll: false, deletedAt: now(), conversationId, ...sender };
          return this.log.append({ kind: 'update', conversationId, ...sender, payload, onlyUserId: userId });
        });
      });
    });
    // Sent only once `atomically` has returned, so nobody hears of a deletion that failed to be
    // stored.
    for (const entry of entries) this.delivery.send(entry);
    this.schedule();
  }

  close() {
    clearTimeout(this.timer);
  }
}
