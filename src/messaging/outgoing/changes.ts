import { MessageChanges } from '@/data/messages/message-changes';
import type { EditedFields, Message, MessageChange, WaitingChange } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { hideMessages, showChange } from '@/device/shown-messages';
import type { PushChannel } from '@/line/ask';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';
import { getChannelErrorCode } from './acknowledgement';
import { isDoneBefore, refusalNotice, syncTexts } from './change-notices';
import type { Payloads } from './payloads';
import { SendFailure, tellPerson } from './send-failure';

type Pin = MessageChange & { action: 'pin' | 'unpin' };
const isPin = (change: MessageChange): change is Pin => change.action === 'pin' || change.action === 'unpin';

/** What becomes of a change that holds on this device, from its way out to the answer. */
export class Changes {
  /** those that are still to be told */
  readonly waiting: MessageChanges;
  /** One thing after the other happens to a message: an edit that is rolled back would race with the next one, and return with it. */
  readonly ofMessage = workQueue();

  constructor(
    private readonly device: OwnDevice,
    private readonly payloads: Payloads,
  ) {
    this.waiting = new MessageChanges(device.instance);
  }

  /** Fails with a `SendFailure` when the change can't leave as it is. */
  async payload({ change, conversationId }: WaitingChange, channel: PushChannel): Promise<object> {
    const sender_id = this.device.userId;
    switch (change.action) {
      case 'delete': {
        const { messageIds, deletedAt, isDeletedForAll, clearedUntil } = change;
        const deletion = { message_ids: messageIds, deleted_at: deletedAt, is_deleted_for_all: isDeletedForAll };
        return { action: 'delete', ...deletion, cleared_until: clearedUntil, sender_id };
      }
      case 'pin':
        return { action: 'pin', message_id: change.messageId, pinned_at: change.pinnedAt, pinned_by: sender_id, sender_id };
      case 'unpin':
        return { action: 'unpin', message_id: change.messageId, sender_id };
      case 'edit': {
        const { messageId, content, editedAt } = change;
        const message = await this.device.messages.getMessage(messageId);
        const conversation = await this.device.conversations.getConversation(conversationId);
        // Its row has yet to come, or has gone with the person's place in it.
        if (!conversation) throw new Error(`Nobody knows who is in ${conversationId}`);
        if (!message || message.deletedAt) throw new SendFailure(refusalNotice(change, { code: 'MESSAGE_DELETED' }));
        const text = await this.payloads.ofEdit(message, { content, editedAt }, conversation, channel);
        return { action: 'edit', message_id: messageId, edited_at: editedAt, sender_id, ...text };
      }
    }
  }

  async accepted(waiting: WaitingChange, isFirst = true) {
    const { change, conversationId } = waiting;
    if (change.action === 'delete' && !change.isDeletedForAll) {
      await this.device.messages.hardDeleteMessages(change.messageIds);
      const hide = async () => hideMessages(this.device, conversationId, change.messageIds);
      await hide();
      // With a new connection the server may hand it over once more: then it has been shown again in the meantime.
      void this.device.inOrder(conversationId, hide);
    }
    if (isPin(change)) await this.pinAgain(waiting, change, isFirst);
    await this.waiting.drop(waiting);
  }

  /**
   * Others may have pinned and unpinned the message while this device heard nothing, and that has come in since. The server took this
   * change after theirs. When it says that somebody else was first, theirs stands.
   */
  private pinAgain(waiting: WaitingChange, change: Pin, isFirst: boolean) {
    const { conversationId } = waiting;
    const isPinned = change.action === 'pin';
    const pin = { isPinned, pinnedAt: isPinned ? change.pinnedAt : null, pinnedBy: isPinned ? this.device.userId : null };
    return this.device.inOrder(conversationId, async () => {
      const isOvertaking = ({ id, change: later }: WaitingChange) =>
        id !== waiting.id && isPin(later) && later.messageId === change.messageId;
      const stored = await this.device.messages.getMessage(change.messageId);
      if (!stored || (!isFirst && Boolean(stored.isPinned) === isPinned) || (await this.waiting.all(conversationId)).some(isOvertaking))
        return;
      await this.device.messages.updateMessageAfterPin(stored.id, pin);
      showChange(this.device, stored, pin);
    });
  }

  /** The server's no: 'done' when a lost answer had already said yes, 'again' when a retry will do, or what the person was told. */
  async refused(waiting: WaitingChange, reply: unknown): Promise<SendFailure | 'done' | 'again'> {
    const { change, conversationId } = waiting;
    const code = getChannelErrorCode(reply) ?? '';
    if (isDoneBefore(change, code)) {
      await this.accepted(waiting, false);
      return 'done';
    }
    const { conversations } = this.device;
    if (code === 'ENCRYPTION_REQUIRED' && !(await conversations.getConversation(conversationId))?.isEncrypted) {
      await conversations.updateConversation(conversationId, { isEncrypted: true, encryptionEnabledAt: clock.iso() });
      return 'again';
    }
    log.error(syncTexts(change).failed, code);
    const failure = new SendFailure(refusalNotice(change, reply));
    await this.fail(waiting, failure);
    return failure;
  }

  /** Only an edit is taken back: what others don't see must not look as if they did. */
  async fail(waiting: WaitingChange, failure: SendFailure) {
    const { change, conversationId } = waiting;
    await this.waiting.drop(waiting);
    // Nobody has the message itself: the next try sends it with its new text.
    if (change.action === 'edit' && (await this.device.messages.getMessage(change.messageId))?.status === 'failed') return;
    if (change.action === 'edit')
      // In turn with what comes in: the text of a message that is being deleted would be back.
      await this.ofMessage(change.messageId, () =>
        this.device.inOrder(conversationId, () => this.rollbackEdit(conversationId, change)),
      ).catch((failure) => log.error('Failed to rollback edit in DB:', failure));
    tellPerson(failure.message);
  }

  private async rollbackEdit(conversationId: string, { messageId, before }: MessageChange & { action: 'edit' }) {
    const isEditOfIt = (later: WaitingChange) => later.change.action === 'edit' && later.change.messageId === messageId;
    const next = (await this.waiting.all(conversationId)).find(isEditOfIt);
    // The text has been corrected again: should that be refused too, this is what it goes back to.
    if (next) return this.waiting.replace(next, { ...next.change, before } as MessageChange);
    const stored = await this.device.messages.getMessage(messageId);
    if (!stored || stored.deletedAt) return;
    await this.device.messages.updateMessage(messageId, before);
    await this.device.messages.deleteMessageLinks(messageId);
    showChange(this.device, { id: messageId, conversationId }, { ...before, links: [] });
    events.emit('textsStored', { userId: this.device.userId, conversationId, messages: [{ ...stored, ...before }] });
  }
}

export const editedFields = ({ content, isEdited, editHistory, updatedAt }: Message): EditedFields => ({
  content: content ?? '',
  isEdited: isEdited ?? false,
  editHistory: editHistory ?? [],
  updatedAt,
});
