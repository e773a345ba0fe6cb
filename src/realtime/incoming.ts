import type { PendingGroupMessage } from '@/crypto/pending-group-messages';
import type { MessageWithRelations } from '@/data/message-reader';
import { log } from '@/platform/log';
import { workQueue } from '@/platform/work-queue';
import { cleanIncoming, type IncomingMessage, isRecord } from './clean-incoming';
import { applyUpdate } from './message-updates';
import { IncomingOpener } from './open-incoming';
import type { OwnDevice } from './own-device';
import { type Envelope, normalizeIncomingMessage, textOf } from './payload-shapes';
import { RecoveryRequests } from './recovery-requests';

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

  /** Gives the messages as they are stored now, the known ones included. What can't be read, or not yet, is missing. */
  receive = (payloads: unknown[], conversationId: string): Promise<MessageWithRelations[]> =>
    this.inTurn(conversationId, async () => (await this.settle(payloads, conversationId)).messages);

  /** For messages that come one by one: those that gather while others are being opened are handled, and shown, together. */
  async gather(payload: unknown, conversationId: string, show: (messages: MessageWithRelations[]) => void) {
    const waiting = this.waiting.get(conversationId) ?? [];
    this.waiting.set(conversationId, waiting);
    // Whoever came first takes the others along.
    if (waiting.push(payload) > 1) return;
    await this.inTurn(conversationId, async () => {
      for (let next = waiting.splice(0, SLICE); next.length; next = waiting.splice(0, SLICE))
        show((await this.settle(next, conversationId)).messages);
    });
  }

  /** Tries again what waited for the key of its sender. Gives the ids of what need not wait any longer. */
  replay(pending: PendingGroupMessage[], conversationId: string, show: (messages: MessageWithRelations[]) => void): Promise<string[]> {
    const isEdit = ({ payload }: PendingGroupMessage) => payload?.action === 'edit';
    return this.inTurn(conversationId, async () => {
      const texts = pending.filter((entry) => !isEdit(entry));
      const { messages, waiting } = await this.settle(
        texts.map(({ payload }) => payload),
        conversationId,
      );
      show(messages);
      const done = texts.filter(({ id }) => !waiting.has(id));
      for (const edit of pending.filter(isEdit))
        if ((await applyUpdate({ ...edit.payload, conversationId }, this.device, this.opener)) === 'done') done.push(edit);
      return done.map(({ id }) => id);
    });
  }

  /** Runs a change once everything that came before it in the conversation has been handled. */
  after = <Result>(conversationId: string, change: () => Promise<Result>) => this.inTurn(conversationId, change);

  private async settle(payloads: unknown[], conversationId: string) {
    const envelopes = new Map<string, Envelope>();
    for (const payload of payloads) {
      const envelope = asEnvelope(payload, conversationId);
      if (envelope) envelopes.set(envelope.id, envelope);
    }
    const { messages } = this.device;
    const stored = new Map((await messages.getMessagesByIds([...envelopes.keys()])).map((message) => [message.id, message]));
    const fresh: IncomingMessage[] = [];
    const waiting = new Set<string>();
    for (const envelope of envelopes.values()) {
      if (stored.has(envelope.id)) continue;
      const opened = await this.opener.message(envelope);
      const message = opened.outcome === 'read' ? this.clean(opened.content, envelope) : undefined;
      if (message) fresh.push(message);
      if (opened.outcome === 'waiting') waiting.add(envelope.id);
    }
    for (const message of await this.store(fresh)) stored.set(message.id, message);
    const received = [...envelopes.values()].flatMap(({ id, senderId }) => {
      const message = stored.get(id);
      if (message && message.senderId !== senderId) log.warn(`A record reuses the id of another message and is skipped: ${id}`);
      return message?.senderId === senderId ? message : [];
    });
    return { messages: received, waiting };
  }

  private clean(content: unknown, { id, conversationId, senderId, senderDeviceId }: Envelope): IncomingMessage | undefined {
    // The text says nothing about who wrote it, and where.
    const message = isRecord(content) ? cleanIncoming({ ...content, id, conversationId, senderId, senderDeviceId }) : undefined;
    if (!message) log.warn(`[Messages] What arrived under ${id} is no message`);
    return message && { ...message, status: senderId === this.device.userId ? 'sent' : 'delivered' };
  }

  private async store(fresh: IncomingMessage[]): Promise<MessageWithRelations[]> {
    if (!fresh.length) return [];
    const { messages } = this.device;
    const rows = new Set((await messages.upsertMany(fresh)).map(({ id }) => id));
    for (const { id, conversationId, media } of fresh)
      if (media?.length && rows.has(id)) await messages.addMediaToMessage(id, conversationId, media);
    return messages.getMessagesByIds([...rows]);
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

/** Nothing for what names no message and no sender, or belongs to another conversation than the one it came through. */
function asEnvelope(payload: unknown, conversationId: string): Envelope | undefined {
  const envelope = normalizeIncomingMessage(payload);
  if (!isRecord(envelope)) return undefined;
  const [id, senderId] = [textOf(envelope, 'id'), textOf(envelope, 'senderId')];
  if (!id || !senderId || (textOf(envelope, 'conversationId') ?? conversationId) !== conversationId) return undefined;
  return { ...envelope, id, senderId, conversationId, senderDeviceId: textOf(envelope, 'senderDeviceId') };
}
