import type { ChatMessage } from '@/chat/chat-message';
import type { PendingGroupMessage } from '@/crypto/pending-group-messages';
import { rowCodec } from '@/data/row-codec';
import { messages } from '@/data/schema/messages';
import { log } from '@/platform/log';
import { workQueue } from '@/platform/work-queue';
import { cleanIncoming, type IncomingMessage, isRecord } from './clean-incoming';
import { applyUpdate } from './message-updates';
import { IncomingOpener } from './open-incoming';
import type { OwnDevice } from './own-device';
import { type Envelope, normalizeIncomingMessage, textOf } from './payload-shapes';
import { RecoveryRequests } from './recovery-requests';

type Show = (messages: ChatMessage[]) => void;

/** so many messages are opened before they are stored: what an app that dies in between has to ask for again */
const SLICE = 50;

/**
 * The one way in for what others write, wherever it arrives: opened, cleaned, stored, and only then shown. Within a conversation one
 * thing follows the other, so that an edit finds its message and a message that comes twice is opened once.
 */
export class Incoming {
  readonly requests: RecoveryRequests;
  readonly opener: IncomingOpener;
  private readonly inTurn = workQueue();
  private readonly waiting = new Map<string, unknown[]>();

  constructor(private readonly device: OwnDevice) {
    this.requests = new RecoveryRequests(device);
    this.opener = new IncomingOpener(device, this.requests);
  }

  /** Gives what could be read and is stored now, the known messages included. New ones are shown at once, before they are stored. */
  receive = (payloads: unknown[], conversationId: string, show: Show = () => {}): Promise<ChatMessage[]> =>
    this.inTurn(conversationId, async () => (await this.settle(payloads, conversationId, show)).messages);

  /** For messages that come one by one: those that gather while others are being opened are handled, and shown, together. */
  async gather(payload: unknown, conversationId: string, show: Show) {
    const waiting = this.waiting.get(conversationId) ?? [];
    this.waiting.set(conversationId, waiting);
    // Whoever came first takes the others along.
    if (waiting.push(payload) > 1) return;
    await this.inTurn(conversationId, async () => {
      for (let next = waiting.splice(0, SLICE); next.length; next = waiting.splice(0, SLICE))
        await this.settle(next, conversationId, show).catch((failure) => log.error('[Messages] Failed to take in messages:', failure));
    });
  }

  /** Tries again what waited for the key of its sender. Gives the ids of what need not wait any longer. */
  replay(pending: PendingGroupMessage[], conversationId: string, show: Show): Promise<string[]> {
    const isEdit = ({ payload }: PendingGroupMessage) => payload?.action === 'edit';
    return this.inTurn(conversationId, async () => {
      const texts = pending.filter((entry) => !isEdit(entry));
      const { waiting } = await this.settle(
        texts.map(({ payload }) => payload),
        conversationId,
        show,
      );
      const done = texts.filter(({ id }) => !waiting.has(id));
      for (const edit of pending.filter(isEdit))
        if ((await applyUpdate({ ...edit.payload, conversationId }, this.device, this.opener)) === 'done') done.push(edit);
      return done.map(({ id }) => id);
    });
  }

  /** Runs a change once everything that came before it in the conversation has been handled. */
  after = <Result>(conversationId: string, change: () => Promise<Result>) => this.inTurn(conversationId, change);

  private async settle(payloads: unknown[], conversationId: string, show: Show) {
    const envelopes = new Map<string, Envelope>();
    for (const payload of payloads) {
      const envelope = asEnvelope(payload, conversationId);
      if (envelope) envelopes.set(envelope.id, envelope);
    }
    const known = await this.known([...envelopes.values()]);
    const fresh: IncomingMessage[] = [];
    const waiting = new Set<string>();
    const unknown = [...envelopes.values()].filter(({ id }) => !known.has(id));
    for (const [at, opened] of (await this.opener.messages(unknown)).entries()) {
      const envelope = unknown[at] as Envelope;
      const message = opened.outcome === 'read' ? this.clean(opened.content, envelope) : undefined;
      if (message) fresh.push(message);
      if (opened.outcome === 'waiting') waiting.add(envelope.id);
    }
    const messages = new Map(fresh.map((message) => [message.id, asShown(message)]));
    const all = () => [...envelopes.keys()].flatMap((id) => messages.get(id) ?? known.get(id) ?? []);
    show(all());
    if (!(await this.store(fresh))) {
      for (const { id } of fresh) waiting.add(id);
      messages.clear();
    }
    return { messages: all(), waiting };
  }

  /** The messages that are stored already; null stands for one that the person removed, and for somebody else's with the same id. */
  private async known(envelopes: Envelope[]): Promise<Map<string, ChatMessage | null>> {
    const { instance, messages } = this.device;
    const ids = JSON.stringify(envelopes.map(({ id }) => id));
    const found = await instance.powerSync.getAll<{ id: string; isRemoved: number }>(
      `SELECT id, 0 AS isRemoved FROM messages WHERE id IN (SELECT value FROM json_each(?))
       UNION ALL SELECT id, 1 FROM deleted_messages WHERE id IN (SELECT value FROM json_each(?))`,
      [ids, ids],
    );
    const known = new Map<string, ChatMessage | null>(found.map(({ id }) => [id, null]));
    for (const message of await messages.getMessagesByIds(found.flatMap(({ id, isRemoved }) => (isRemoved ? [] : [id])))) {
      const isSame = envelopes.some(({ id, senderId }) => id === message.id && senderId === message.senderId);
      if (!isSame) log.warn(`A record reuses the id of another message and is skipped: ${message.id}`);
      known.set(message.id, isSame ? message : null);
    }
    return known;
  }

  private clean(content: unknown, { id, conversationId, senderId, senderDeviceId }: Envelope): IncomingMessage | undefined {
    // The text says nothing about who wrote it, and where.
    const message = isRecord(content) ? cleanIncoming({ ...content, id, conversationId, senderId, senderDeviceId }) : undefined;
    if (!message) log.warn(`[Messages] What arrived under ${id} is no message`);
    return message && { ...message, status: senderId === this.device.userId ? 'sent' : 'delivered' };
  }

  /** What can't be stored disappears from the screen again: after the next start nobody would find it. */
  private async store(fresh: IncomingMessage[]): Promise<boolean> {
    if (!fresh.length) return true;
    const { messages, store } = this.device;
    try {
      await messages.upsertMany(fresh);
      for (const { id, conversationId, media } of fresh) if (media?.length) await messages.addMediaToMessage(id, conversationId, media);
      return true;
    } catch (failure) {
      log.error(`[Messages] Failed to persist ${fresh.length} messages, rolling back from store:`, failure);
      const ids = new Set(fresh.map(({ id }) => id));
      for (const conversationId of new Set(fresh.map((message) => message.conversationId)))
        store.getState().setMessages(conversationId, (window) => window.filter(({ id }) => !ids.has(id)));
      return false;
    }
  }

  /** An edit, a deletion or a pin. Devices hand them on without saying where they belong, so the message tells. */
  async update(payload: unknown, topicConversationId?: string) {
    const update = normalizeIncomingMessage(payload);
    if (!isRecord(update)) return;
    const [first] = Array.isArray(update.messageIds) ? update.messageIds : [];
    const messageId = textOf(update, 'messageId') ?? first;
    const conversationId =
      topicConversationId ??
      textOf(update, 'conversationId') ??
      (typeof messageId === 'string' ? (await this.device.messages.getMessage(messageId))?.conversationId : undefined);
    if (conversationId) await this.inTurn(conversationId, () => applyUpdate({ ...update, conversationId }, this.device, this.opener));
  }
}

const codec = rowCodec(messages);

/** The message as it will be read from the database. */
const asShown = ({ media = [], ...message }: IncomingMessage): ChatMessage => ({
  ...codec.complete({ updatedAt: message.createdAt, ...message }),
  media: media.map((item) => ({ createdAt: message.createdAt, ...item, messageId: message.id, conversationId: message.conversationId })),
  readReceipts: [],
  reactions: [],
  links: [],
});

/** Nothing for what names no message and no sender, or belongs to another conversation than the one it came through. */
function asEnvelope(payload: unknown, conversationId: string): Envelope | undefined {
  const envelope = normalizeIncomingMessage(payload);
  if (!isRecord(envelope)) return undefined;
  const [id, senderId] = [textOf(envelope, 'id'), textOf(envelope, 'senderId')];
  if (!id || !senderId || (textOf(envelope, 'conversationId') ?? conversationId) !== conversationId) return undefined;
  return { ...envelope, id, senderId, conversationId, senderDeviceId: textOf(envelope, 'senderDeviceId') };
}
