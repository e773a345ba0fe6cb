import type { ChatMessage } from '@/chat/chat-message';
import { lacksOwnKeys } from '@/crypto/e2e-error';
import { hasHiddenReader } from '@/crypto/sessions/withheld';
import { hiddenChats, removeHidden } from '@/data/messages/cleared-chats';
import { findOldestChange, hasTime } from '@/data/messages/message-changes';
import { MissingMessageStore } from '@/data/messages/missing-message-store';
import { type Addressees, findConversationsWithUnsent, findUnsent, statusOf, type Unsent } from '@/data/messages/unsent-messages';
import type { Message, MessageStatus, WaitingChange } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import type { PushChannel, Reply } from '@/line/ask';
import { clock, growingPause } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { invariant } from '@/platform/basics/invariant';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';
import { AttachmentOutbox } from '../media/attachment-outbox';
import type { MessageAck } from './acknowledgement';
import { syncTexts } from './change-notices';
import { Changes } from './changes';
import { Payloads } from './payloads';
import { Post } from './post';
import { Progress } from './progress';
import { noticeOfSilence, readRefusal, renewsToken } from './refusals';
import { SendFailure, serviceNotice } from './send-failure';

/** 'sent' when the server has the message, 'waiting' when it leaves with a later try. */
export type SendOutcome = 'sent' | 'waiting';

/** So many texts leave together: whoever comes out of a tunnel needn't wait for an answer to each. */
const AT_ONCE = 40;
const NO_REPLY: Reply = { status: 'timeout' };

/**
 * Brings the stored messages that are still "sending" to the server, and what was changed in older ones: in each conversation in the order
 * in which they were written, and the next ones only when the server has answered. So whoever asks for a retry, and however often, there
 * are no duplicates, and no message wins a race against an earlier one. Two tabs may well send the same message: the server takes it once,
 * by its id, and gives the second the first one's answer.
 */
export class Outbox {
  private readonly inTurn = workQueue();
  private readonly payloads: Payloads;
  readonly changes: Changes;
  private readonly progress: Progress;
  private readonly post: Post;
  private readonly attachments: AttachmentOutbox;
  /** what became of the messages and changes that somebody waits for */
  private readonly awaited = new Map<string, { outcome?: 'sent' | Error }>();
  private readonly pauses = new Map<string, { timer: ReturnType<typeof setTimeout>; tries: number }>();

  constructor(private readonly device: OwnDevice) {
    this.payloads = new Payloads(device);
    this.changes = new Changes(device, this.payloads);
    this.progress = new Progress(device);
    this.post = new Post(device);
    this.attachments = new AttachmentOutbox(device, {
      encrypts: this.payloads.encrypts,
      onReady: ({ conversationId }) => void this.sendRest(conversationId),
      onFailure: (message, failure) => this.failLocalSend(message, failure),
    });
  }

  /** Ends when the message has left, or can't leave for now. Fails when it is refused. */
  send = (message: Message): Promise<SendOutcome> =>
    message.type === 'media' ? this.handleMediaMessage(message) : this.sendViaChannel(message);

  /** The attachments have to be on the server first. */
  private async handleMediaMessage(message: Message): Promise<SendOutcome> {
    if (!(await this.attachments.bring(message))) return 'waiting';
    const outcome = await this.sendViaChannel(message);
    // Edits made while the message was being sent have waited for it.
    void this.sendRest(message.conversationId);
    return outcome;
  }

  /** As `send`, for whatever is stored and has nothing to upload: a text, or a change of an older message. */
  async sendViaChannel({ id, conversationId }: Pick<Message, 'id' | 'conversationId'>): Promise<SendOutcome> {
    const awaited: { outcome?: 'sent' | Error } = {};
    this.awaited.set(id, awaited);
    // Most have left with an earlier one by the time of their turn.
    await this.inTurn(conversationId, async () => {
      if (!awaited.outcome) await this.sendAll(conversationId, id);
    }).finally(() => this.awaited.delete(id));
    if (awaited.outcome instanceof Error) throw awaited.outcome;
    if (awaited.outcome) return awaited.outcome;
    return (await statusOf(this.device.instance.powerSync, id)) === 'sending' ? 'waiting' : 'sent';
  }

  /** Retries what is left in the conversation, or in all of them. Never fails. */
  async sendRest(conversationId?: string) {
    try {
      await this.attachments.bringRest(conversationId);
      const ids = conversationId ? [conversationId] : await findConversationsWithUnsent(this.device.instance.powerSync, this.device);
      await Promise.all(ids.map((id) => this.inTurn(id, () => this.sendAll(id))));
    } catch (failure) {
      log.error('🔄 Error retrying pending messages:', failure);
    }
  }

  /** Removes the messages of a conversation that was cleared, here and on the person's other devices. Never fails. */
  async clear(conversationId: string) {
    const { instance, messages } = this.device;
    const remove = async (messageIds: string[], clearedUntil?: string) => {
      const deletedAt = clock.iso();
      // Written down first, or the end of the app would keep it from the other devices.
      await this.changes.waiting.keep(conversationId, { action: 'delete', messageIds, deletedAt, isDeletedForAll: false, clearedUntil });
      await messages.hardDeleteMessages(messageIds);
      void this.attachments.callOffDeleted(messageIds);
      void this.sendRest(conversationId);
    };
    try {
      const earlier = await new MissingMessageStore(instance).earlier(conversationId);
      if (earlier) await remove([earlier.id], earlier.createdAt);
      await removeHidden(instance.powerSync, conversationId, (ids) => remove(ids));
    } catch (failure) {
      log.error('Cleared messages go with the next start:', failure);
    }
  }

  /** Goes on where the end of the app has interrupted it. */
  async finishClearing() {
    for (const conversationId of await hiddenChats(this.device.instance.powerSync).catch(() => [])) void this.clear(conversationId);
  }

  /** Whether what is written to them is encrypted. */
  encrypts = (conversation: Addressees) => this.payloads.encrypts(conversation);

  /** Marks a message, stored and on the screen. Gives whether it is stored. */
  mark = (message: Message, status: MessageStatus) => this.progress.mark(message, status);

  /** Somebody else may have signed in by now, with a socket of their own. */
  private isSignedIn = () => this.device.store.getState().user?.id === this.device.userId;

  private async sendAll(conversationId: string, lastId?: string) {
    const { powerSync } = this.device.instance;
    while (this.isSignedIn()) {
      const upload = this.attachments.firstAwaited(conversationId);
      const unsent = await findUnsent(powerSync, this.device, conversationId, AT_ONCE);
      const [next] = unsent.messages;
      if (unsent.earlierUpload && this.attachments.isNews(unsent.earlierUpload)) {
        await this.attachments.bringRest(conversationId);
        continue;
      }
      // What has begun or ended since would be overlooked.
      if (upload !== this.attachments.firstAwaited(conversationId)) continue;
      if (upload && next && next.id >= upload.id) {
        await upload.ended;
        continue;
      }
      if (upload) unsent.messages = unsent.messages.filter(({ id }) => id < upload.id);
      const change = unsent.messages.length ? undefined : await findOldestChange(powerSync, conversationId);
      if (change && (await this.changes.waiting.split(change))) continue;
      const done = change ? await this.sendChange(change) : await this.sendBatch(conversationId, unsent);
      if (!done) return this.pause(conversationId);
      const isSomethingLeft = this.pauses.has(conversationId);
      this.endPause(conversationId);
      this.device.store.getState().setHasHiddenMember(conversationId, false);
      if (!done.length) return;
      // What has waited for another try comes after this, and would wait for ever.
      if (done.includes(lastId ?? '')) return void (isSomethingLeft && this.sendRest(conversationId));
      // Whoever has written meanwhile comes first.
      if (change && hasTime(change)) return void this.sendRest(conversationId);
    }
  }

  /** Retries after a pause that grows. Whoever knows of a new connection, or has another message, needn't wait for that. */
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

  /** Gives those that need no retry: the server has them, or won't take them. Nothing when something has to wait. */
  private async sendBatch(conversationId: string, { messages, conversation }: Unsent): Promise<string[] | undefined> {
    const [first] = messages;
    if (!first) return [];
    if (!conversation) {
      this.post.awaitRow(conversationId, () => void this.sendRest(conversationId));
      return undefined;
    }
    let leaving = 0;
    try {
      await this.payloads.remember(conversation);
      const replies = await this.post.exchange(conversationId, 'new:local_message', async (channel) => {
        const payloads = await this.payloads.of(await this.withMedia(messages), conversation, channel);
        leaving = payloads.length;
        return payloads;
      });
      // A topic that can't be joined has one answer.
      return replies && (await this.answered(conversationId, messages.slice(0, leaving || 1), replies));
    } catch (failure) {
      if (failure instanceof SendFailure) {
        await this.failLocalSend(first, failure);
        return [first.id];
      }
      this.mayPass(first, 'Failed to send message:', failure);
      return undefined;
    }
  }

  private withMedia = (messages: Message[]) =>
    Promise.all(
      messages.map(async (message) => {
        const media = message.type === 'media' ? await this.device.messages.getMediaByMessage(message.id) : [];
        return { ...message, media } as ChatMessage;
      }),
    );

  private async answered(conversationId: string, messages: Message[], replies: Reply[]): Promise<string[] | undefined> {
    invariant(replies.length === messages.length, 'Each message that leaves gets a reply of its own.');
    const answers = messages.map((message, at) => ({ message, reply: replies[at] ?? NO_REPLY }));
    const taken = answers.flatMap(({ message, reply }) =>
      reply.status === 'ok' ? [{ message, record: (reply.response as MessageAck | undefined)?.message }] : [],
    );
    for (const { message } of taken) this.payloads.forget(message.id);
    try {
      if (taken.length) await this.progress.accepted(conversationId, taken);
    } catch (failure) {
      this.mayPass({ conversationId }, 'Failed to update message in DB after send:', failure);
      return undefined;
    }
    for (const { message } of taken) this.settle(message.id, 'sent');
    let isSettled = true;
    for (const { message, reply } of answers)
      if (reply.status === 'error' && !(await this.handleSendChannelError(message, reply.response))) isSettled = false;
    if (answers.some(({ reply }) => reply.status === 'timeout')) {
      serviceNotice(noticeOfSilence());
      isSettled = false;
    }
    return isSettled ? messages.map(({ id }) => id) : undefined;
  }

  /** Like `sendBatch`, for one change: gives its id when it needs no retry. */
  private async sendChange(waiting: WaitingChange): Promise<string[] | undefined> {
    const done = [waiting.id];
    const texts = syncTexts(waiting.change);
    try {
      const payload = async (channel: PushChannel) => [await this.changes.payload(waiting, channel)];
      const [reply] = (await this.post.exchange(waiting.conversationId, 'message:update', payload, texts.join)) ?? [];
      if (!reply) return undefined;
      const { status, response } = reply;
      if (status === 'timeout') {
        log.warn(texts.timeout);
        return undefined;
      }
      if (status === 'ok') await this.changes.accepted(waiting);
      else {
        const { code } = readRefusal(response);
        // For a change, "UNAUTHORIZED" means that the person may not make it, and not that the token has expired.
        if (code !== 'UNAUTHORIZED' && renewsToken(response)) return undefined;
        const end = await this.changes.refused(waiting, response);
        if (end === 'again') return undefined;
        if (end !== 'done') this.settle(waiting.id, end);
      }
      return done;
    } catch (failure) {
      if (!(failure instanceof SendFailure)) {
        this.mayPass(waiting, texts.failed, failure);
        return undefined;
      }
      await this.changes.fail(waiting, failure);
      this.settle(waiting.id, failure);
      return done;
    }
  }

  private settle(id: string, outcome: 'sent' | Error) {
    const awaited = this.awaited.get(id);
    if (awaited) awaited.outcome = outcome;
  }

  /** A retry follows. The person is told only of what others have to put right. */
  private mayPass({ conversationId }: Pick<Message, 'conversationId'>, complaint: string, failure: unknown) {
    log.error(complaint, failure);
    this.device.store.getState().setHasHiddenMember(conversationId, hasHiddenReader(failure));
    if (!lacksOwnKeys(failure)) return;
    this.post.awaitKeys(() => void this.sendRest());
    if (this.awaited.size) events.emit('messageFailed', undefined);
  }

  private async handleSendChannelError(message: Message, response: unknown): Promise<boolean> {
    if (renewsToken(response)) return false;
    const { code, failure, notice } = readRefusal(response);
    if (code === 'INVALID_PAYLOAD') log.error('Invalid payload:', failure);
    if (code === 'ENCRYPTION_REQUIRED') {
      const encrypted = { isEncrypted: true, encryptionEnabledAt: clock.iso() };
      void this.device.conversations.updateConversation(message.conversationId, encrypted);
    }
    // The others have the message, and only the server failed to store it: the screen offers a retry.
    return this.failLocalSend(message, failure, notice, code === 'PERSISTENCE_FAILED' ? 'sent' : 'failed');
  }

  private failLocalSend(message: Message, failure: SendFailure, notice = failure.message, stored: MessageStatus = 'failed') {
    serviceNotice(notice);
    events.emit('messageFailed', undefined);
    this.payloads.forget(message.id);
    this.settle(message.id, failure);
    return this.progress.mark(message, stored, 'failed');
  }
}
