import { isTokenRefreshing, renewRefusedToken } from '@/api/session/token-refresh';
import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import { addNewest, readWindow, writeWindow } from '@/chat/message-window';
import { WINDOW } from '@/chat/store/message-actions';
import type { PushChannel } from '@/crypto/groups/key-distribution';
import { hasHiddenReader } from '@/crypto/sessions/withheld';
import { findOldestChange } from '@/data/messages/message-changes';
import { type Addressees, findConversationsWithUnsent, findOldestUnsent, placeSent } from '@/data/messages/unsent-messages';
import type { Message, MessageStatus, WaitingChange } from '@/data/schema/messages';
import { clock, growingPause } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';
import { showChange } from '@/realtime/incoming/message-windows';
import { conversationTopic, type Reply, topicsOf } from '@/realtime/line/topic-registry';
import type { OwnDevice } from '@/realtime/own-device';
import { AttachmentOutbox } from '../media/attachment-outbox';
import { acknowledgedFields, getChannelErrorCode, getChannelErrorMessage, TOKEN_CODES } from './acknowledgement';
import { Changes } from './changes';
import { Payloads } from './payloads';
import { SendFailure, serviceNotice } from './send-failure';

/** 'sent' when the server has the message, 'waiting' when it leaves with a later try. */
export type SendOutcome = 'sent' | 'waiting';

const NOTHING_HEARD: Reply = { status: 'timeout' };

const NOTICES: Record<string, string> = {
  INVALID_PAYLOAD: 'Invalid message format. Please try again.',
  BROADCAST_FAILED: 'Failed to send message. Please check your connection.',
  PERSISTENCE_FAILED: 'Message sent but may not be saved. Please refresh to verify.',
  INTERNAL_ERROR: 'Server error. Please try again later.',
  SYNC_NOT_ENABLED: 'Cannot send message to this conversation. Sync is not enabled.',
  ENCRYPTION_REQUIRED: 'Conversation is encrypted. Please retry sending.',
};

/**
 * Brings the stored messages that are still "sending" to the server, and what was changed in older ones. In each conversation one leaves after the other, in the order in
 * which they were written, and the next one only when the server has answered. So whoever asks for it, and however often, no message
 * is under way twice and none overtakes another.
 */
export class Outbox {
  private readonly inTurn = workQueue();
  private readonly payloads: Payloads;
  readonly changes: Changes;
  private readonly attachments: AttachmentOutbox;
  /** told when a message that somebody waits for is refused */
  private readonly refused = new Map<string, (failure: Error) => void>();
  private readonly pauses = new Map<string, { timer: ReturnType<typeof setTimeout>; tries: number }>();
  private readonly missingRows = new Set<string>();

  constructor(private readonly device: OwnDevice) {
    this.payloads = new Payloads(device);
    this.changes = new Changes(device, this.payloads);
    this.attachments = new AttachmentOutbox(device, {
      encrypts: this.payloads.encrypts,
      onReady: ({ conversationId }) => void this.sendRest(conversationId),
      onFailure: (message, failure) => this.fail(message, failure),
    });
  }

  /** Like `send`, for a message whose attachments may have to be uploaded first. */
  async sendWithMedia(message: Message): Promise<SendOutcome> {
    if (message.type !== 'media') return this.send(message);
    if (!(await this.attachments.bring(message))) return 'waiting';
    const outcome = await this.send(message);
    // What was changed in it meanwhile has waited for it.
    void this.sendRest(message.conversationId);
    return outcome;
  }

  /** Ends when the message has left, or can't leave for now. Fails when it is refused. */
  async send({ id, conversationId }: Pick<Message, 'id' | 'conversationId'>): Promise<SendOutcome> {
    let failure: Error | undefined;
    this.refused.set(id, (reason) => {
      failure = reason;
    });
    await this.inTurn(conversationId, () => this.empty(conversationId, id)).finally(() => this.refused.delete(id));
    if (failure) throw failure;
    const { powerSync } = this.device.instance;
    const row = await powerSync.getOptional<Pick<Message, 'status'>>('SELECT status FROM messages WHERE id = ?', [id]);
    return row?.status === 'sending' ? 'waiting' : 'sent';
  }

  /** Sends what is left in the conversation, or in all of them. Never fails. */
  async sendRest(conversationId?: string) {
    try {
      await this.attachments.bringRest(conversationId);
      const ids = conversationId ? [conversationId] : await findConversationsWithUnsent(this.device.instance.powerSync, this.device);
      await Promise.all(ids.map((id) => this.inTurn(id, () => this.empty(id))));
    } catch (failure) {
      log.error('🔄 Error retrying pending messages:', failure);
    }
  }

  /** Marks a message, stored and on the screen. Gives whether it is stored. */
  async mark({ id, conversationId }: Message, status: MessageStatus, shown = status): Promise<boolean> {
    const statusUpdatedAt = clock.iso();
    this.show(conversationId, id, { status: shown, statusUpdatedAt });
    return this.update(conversationId, id, { status, statusUpdatedAt });
  }

  /** In this tab: the others are told once it is stored. */
  private show(conversationId: string, id: string, changes: Partial<Message>) {
    showChange({ store: this.device.store }, { conversationId, id }, changes);
  }

  private async update(conversationId: string, id: string, changes: Partial<Message>): Promise<boolean> {
    const row = await this.device.messages.updateMessage(id, changes);
    this.device.otherTabs.tell({ conversationId, changed: [id] });
    return Boolean(row);
  }

  /** Somebody else may have signed in by now, with a socket of their own. */
  private isSignedIn = () => this.device.store.getState().user?.id === this.device.userId;

  private async empty(conversationId: string, lastId?: string) {
    while (this.isSignedIn()) {
      const next = await this.next(conversationId);
      if (next && !(await next.isSettled())) return this.pause(conversationId);
      this.endPause(conversationId);
      this.device.store.getState().setHasHiddenMember(conversationId, false);
      if (!next) return;
      if (next.id === lastId) return;
    }
  }

  private async next(conversationId: string): Promise<{ id: string; isSettled: () => Promise<boolean> } | undefined> {
    const { powerSync } = this.device.instance;
    const [unsent, change] = await Promise.all([
      findOldestUnsent(powerSync, this.device, conversationId),
      findOldestChange(powerSync, conversationId),
    ]);
    // Ids grow in the order in which things were done here; the dates of messages follow other clocks.
    if (change && !(unsent && unsent.message.id < change.id)) return { id: change.id, isSettled: () => this.isChangeSettled(change) };
    return unsent && { id: unsent.message.id, isSettled: () => this.isSettled(unsent.message, unsent.conversation) };
  }

  /** Looks again in a while. Whoever knows of a new connection, or has another message, needn't wait for that. */
  private pause(conversationId: string) {
    const tries = this.pauses.get(conversationId)?.tries ?? 0;
    this.endPause(conversationId);
    const ms = growingPause(tries, 1000, 10_000);
    this.pauses.set(conversationId, { tries: tries + 1, timer: setTimeout(() => this.sendRest(conversationId), ms) });
  }

  private endPause(conversationId: string) {
    clearTimeout(this.pauses.get(conversationId)?.timer);
    this.pauses.delete(conversationId);
  }

  /** Whether the message needs no further try: the server has it, or won't take it. */
  private async isSettled(message: Message, conversation: Addressees | undefined): Promise<boolean> {
    try {
      const reply = await this.push(message, conversation);
      if (reply.status === 'ok') return await this.accepted(message, reply.response);
      return reply.status === 'error' && (await this.rejected(message, reply.response));
    } catch (failure) {
      if (failure instanceof SendFailure) return this.fail(message, failure);
      this.mayPass(message, 'Failed to send message:', failure);
      return false;
    }
  }

  private async isChangeSettled(waiting: WaitingChange): Promise<boolean> {
    try {
      const payload = (channel: PushChannel) => this.changes.payload(waiting, channel);
      const { status, response } = await this.exchange(waiting.conversationId, 'message:update', payload);
      if (status === 'timeout') return false;
      if (status === 'ok') await this.changes.accepted(waiting);
      else {
        const code = getChannelErrorCode(response) ?? '';
        // Of a change this says that it isn't the person's to make.
        if (code !== 'UNAUTHORIZED' && this.renewsToken(response)) return false;
        const end = await this.changes.refused(waiting, code);
        if (end === 'again') return false;
        if (end !== 'done') this.refused.get(waiting.id)?.(end);
      }
      return true;
    } catch (failure) {
      if (!(failure instanceof SendFailure)) {
        this.mayPass(waiting, `Failed to sync ${waiting.change.action}:`, failure);
        return false;
      }
      await this.changes.fail(waiting, failure);
      this.refused.get(waiting.id)?.(failure);
      return true;
    }
  }

  /** The person is told only of what others have to put right. */
  private mayPass({ conversationId }: Pick<Message, 'conversationId'>, complaint: string, failure: unknown) {
    log.error(complaint, failure);
    this.device.store.getState().setHasHiddenMember(conversationId, hasHiddenReader(failure));
  }

  private async push(message: Message, conversation: Addressees | undefined): Promise<Reply> {
    if (!conversation) {
      this.awaitRow(message.conversationId);
      return NOTHING_HEARD;
    }
    return this.exchange(message.conversationId, 'new:local_message', async (channel) => {
      const media = message.type === 'media' ? await this.device.messages.getMediaByMessage(message.id) : [];
      return this.payloads.of({ ...message, media }, conversation, channel);
    });
  }

  private async exchange(conversationId: string, event: string, payload: (channel: PushChannel) => Promise<object>): Promise<Reply> {
    const socket = this.device.socket();
    if (!socket) return NOTHING_HEARD;
    const topic = topicsOf(socket).lend(conversationTopic(conversationId));
    try {
      const join = await topic.joined();
      return join.status === 'ok' ? await topic.push(event, await payload(topic.channel)) : join;
    } finally {
      topic.giveBack();
    }
  }

  /** The first message in a new conversation is often written before the conversation has come over the sync stream. */
  private awaitRow(conversationId: string) {
    if (this.missingRows.has(conversationId)) return;
    this.missingRows.add(conversationId);
    const subscription = new AbortController();
    const onChange = async () => {
      if (subscription.signal.aborted || !(await this.device.conversations.getConversation(conversationId))) return;
      subscription.abort();
      this.missingRows.delete(conversationId);
      void this.sendRest(conversationId);
    };
    const options = { tables: ['conversations'], signal: subscription.signal, triggerImmediate: true };
    this.device.instance.powerSync.onChange({ onChange }, options);
  }

  private async accepted(sent: Message, response: unknown): Promise<boolean> {
    const { id, conversationId } = sent;
    const { message } = (response ?? {}) as { message?: unknown };
    const changes = { ...acknowledgedFields(message), status: 'sent' as const, statusUpdatedAt: clock.iso() };
    if (changes.createdAt && changes.createdAt !== sent.createdAt) await this.place({ id, conversationId, createdAt: changes.createdAt });
    this.show(conversationId, id, changes);
    this.payloads.forget(id);
    return this.update(conversationId, id, changes);
  }

  /** Everybody has the message where the server put it. What waits was written after it. */
  private async place(sent: Pick<Message, 'id' | 'conversationId' | 'createdAt'>) {
    const { instance, store, messages } = this.device;
    const dates = await placeSent(instance.powerSync, this.device, sent);
    this.device.otherTabs.tell({ conversationId: sent.conversationId, changed: [...dates.keys()] });
    const { end, messages: held } = readWindow(store, sent.conversationId);
    if (!held.length) return;
    const inPlace = (message: ChatMessage) => ({ ...message, createdAt: dates.get(message.id) as string });
    const placed = held.map((message) => (dates.has(message.id) ? inPlace(message) : message)).sort(newestFirst);
    const ids = new Set(held.map(({ id }) => id));
    const isWhole = end || [...dates.keys()].every((id) => ids.has(id));
    // Some have moved in among the newest ones that the window didn't hold.
    const newest = isWhole ? [] : await messages.getMessagesByConversation(sent.conversationId, WINDOW);
    writeWindow(store, sent.conversationId, addNewest({ messages: placed, end }, newest));
  }

  private async rejected(message: Message, response: unknown): Promise<boolean> {
    if (this.renewsToken(response)) return false;
    const code = getChannelErrorCode(response) ?? '';
    const reason = getChannelErrorMessage(response) ?? 'Failed to send message';
    if (code === 'ENCRYPTION_REQUIRED') {
      const encrypted = { isEncrypted: true, encryptionEnabledAt: clock.iso() };
      void this.device.conversations.updateConversation(message.conversationId, encrypted);
    }
    // The others have it, only the server may have lost it: the screen offers another try.
    const stored = code === 'PERSISTENCE_FAILED' ? 'sent' : 'failed';
    return this.fail(message, new SendFailure(reason), NOTICES[code], stored);
  }

  /** Whether it was the token that was refused. */
  private renewsToken(response: unknown): boolean {
    const code = getChannelErrorCode(response) ?? '';
    if (!TOKEN_CODES.includes(code.toUpperCase()) && !isTokenRefreshing()) return false;
    serviceNotice('Authentication expired, refreshing...');
    void renewRefusedToken().then((state) => state === 'refused' && serviceNotice('Authentication failed. Please login again.'));
    return true;
  }

  private fail(message: Message, failure: SendFailure, notice = failure.message, stored: MessageStatus = 'failed') {
    serviceNotice(notice);
    this.payloads.forget(message.id);
    this.refused.get(message.id)?.(failure);
    return this.mark(message, stored, 'failed');
  }
}
