import type { MessageReaction } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { clock } from '@/platform/basics/clock';
import { groupBy } from '@/platform/basics/group-by';
import { log } from '@/platform/basics/log';

type Reaction = Pick<MessageReaction, 'messageId' | 'userId' | 'emoji'>;

/** so long the row of a reaction that a channel has told of may be on its way */
const ROW_MS = 5000;

/** Ids differ between devices that reacted at once. */
const keyOf = ({ messageId, userId, emoji }: Reaction) => `${messageId} ${userId} ${emoji}`;

/**
 * Brings the reactions that come over the sync stream to the open conversation. Channels tell of most of them earlier, but not to
 * those who were away; and until a row has come or gone, what the channel said holds.
 */
export class SyncedReactions {
  private readonly heard = new Map<string, { isGiven: boolean; at: number }>();

  constructor(private readonly device: OwnDevice) {}

  hear(reaction: Reaction, isGiven: boolean) {
    this.heard.set(keyOf(reaction), { isGiven, at: clock.now() });
  }

  follow(conversationId: string): () => void {
    const subscription = new AbortController();
    const onChange = () => this.refresh(conversationId);
    const options = { tables: ['message_reactions'], signal: subscription.signal, throttleMs: 100 };
    this.device.instance.powerSync.onChange({ onChange }, options);
    // The window of the last visit has missed what came since.
    void this.refresh(conversationId);
    return () => subscription.abort();
  }

  /** To be called for new messages too: their reactions may have come before them. */
  refresh = (conversationId: string, among = this.device.store.getState().messages[conversationId] ?? []) =>
    this.show(conversationId, new Set(among.map(({ id }) => id))).catch((failure) =>
      log.warn('[Messages] Reactions may be missing on the screen:', failure),
    );

  private async show(conversationId: string, ids: Set<string>) {
    const { store } = this.device;
    if (!ids.size) return;
    const rows = groupBy(await this.device.messages.getReactions([...ids]), ({ messageId }) => messageId);
    const { messages, setMessages } = store.getState();
    const window = messages[conversationId] ?? [];
    const changed = window.map((message) => {
      const shown = message.reactions ?? [];
      const reactions = ids.has(message.id) ? this.reconcile(shown, rows(message.id)) : shown;
      return reactions === shown ? message : { ...message, reactions };
    });
    if (changed.some((message, at) => message !== window[at])) setMessages(conversationId, changed);
  }

  /** The shown ones themselves when there is no difference. */
  private reconcile(shown: MessageReaction[], rows: readonly MessageReaction[]): MessageReaction[] {
    const stored = new Map(rows.map((row) => [keyOf(row), row]));
    const isGiven = (key: string) => {
      const heard = this.heard.get(key);
      if (heard && heard.isGiven !== stored.has(key) && clock.now() - heard.at < ROW_MS) return heard.isGiven;
      this.heard.delete(key);
      return stored.has(key);
    };
    const kept = shown.filter((one) => isGiven(keyOf(one)));
    const known = new Set(kept.map(keyOf));
    const added = [...stored].flatMap(([key, row]) => (!known.has(key) && isGiven(key) ? [row] : []));
    return added.length || kept.length < shown.length ? [...kept, ...added] : shown;
  }
}
