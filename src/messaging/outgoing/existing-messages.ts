import { ageOf, EDIT_TIME_LIMIT_MS } from '@/chat/editing';
import type { Queries } from '@/data/database';
import { hideChat } from '@/data/messages/cleared-chats';
import type { Message, MessageChange, WaitingChange } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { hideMessages, showChange } from '@/device/shown-messages';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { type Changes, editedFields } from './changes';
import type { Outbox } from './outbox';
import { tellPerson } from './send-failure';

/** 'done' also when the others will learn of it later; 'refused' when everything is as it was before. */
export type ChangeOutcome = 'done' | 'refused';

const refuse = (text: string): ChangeOutcome => {
  tellPerson(text);
  return 'refused';
};

const PIN = {
  error: 'Error pinning message:',
  notice: 'Failed to pin message',
  deleted: 'Cannot pin deleted messages',
  done: 'Message is already pinned',
};
const UNPIN = {
  error: 'Error unpinning message:',
  notice: 'Failed to unpin message',
  deleted: 'Cannot unpin deleted messages',
  done: 'Message is not pinned',
};

/**
 * What a person does with messages that are there. It holds on this device at once, and is told to the others as soon as there is a
 * connection, after what was written before it. None of it ever fails: a person who has to know is told by a notice.
 */
export class ExistingMessages {
  private readonly changes: Changes;

  constructor(
    private readonly device: OwnDevice,
    private readonly outbox: Outbox,
    /** A message can be changed as soon as it is on the screen, which is before the database has it. */
    private readonly untilStored: (messageId: string) => Promise<unknown>,
  ) {
    this.changes = outbox.changes;
  }

  editMessage = (messageId: string, content: string): Promise<ChangeOutcome> =>
    this.attempt(messageId, { error: 'Error editing message:', notice: 'Failed to edit message' }, async (message) => {
      const text = content.trim();
      if (!text) return refuse('Message content cannot be empty');
      if (!message) return refuse('Message not found');
      if (message.senderId !== this.device.userId) return refuse('You can only edit your own messages');
      if (message.deletedAt) return refuse('Cannot edit deleted messages');
      if (ageOf(message) > EDIT_TIME_LIMIT_MS) return refuse('Edit time limit exceeded (15 minutes)');
      let waiting = undefined as WaitingChange | undefined;
      const before = editedFields(message);
      const row = await this.device.messages.editMessage(messageId, text, async (tx, { editHistory }) => {
        // The server never got this message: a retry sends it with its new text.
        if (message.status === 'failed') return;
        const editedAt = new Date(editHistory?.at(-1)?.editedAt ?? clock.now()).toISOString();
        const edit: MessageChange = { action: 'edit', messageId, content: text, editedAt, before };
        waiting = await this.changes.waiting.keep(message.conversationId, edit, tx);
      });
      if (!row) return refuse('Failed to edit message');
      await this.device.messages.deleteMessageLinks(messageId);
      showChange(this.device, message, { ...editedFields(row), links: [] });
      events.emit('textsStored', { userId: this.device.userId, conversationId: message.conversationId, messages: [row] });
      return waiting ?? 'done';
    });

  deleteMessage = (messageId: string, isDeletedForAll: boolean): Promise<ChangeOutcome> =>
    this.attempt(messageId, { error: 'Error deleting message:', notice: 'Failed to delete message' }, async (message) => {
      const { messages, userId } = this.device;
      if (!message) return refuse('Message not found');
      if (isDeletedForAll && message.senderId !== userId) return refuse('You can only delete your own messages for everyone');
      const isOfIt = ({ change }: WaitingChange) => 'messageId' in change && change.messageId === messageId;
      const overtaken = (await this.changes.waiting.all(message.conversationId)).filter(isOfIt);
      if (message.status === 'failed') {
        for (const change of overtaken) await this.changes.waiting.drop(change);
        await messages.hardDeleteMessage(messageId);
        hideMessages(this.device, message.conversationId, [messageId]);
        // Words that were sent along with a forwarded message have waited for it.
        void this.outbox.sendRest(message.conversationId);
        return 'done';
      }
      let waiting = undefined as WaitingChange | undefined;
      const changed = await messages.softDeleteMessages([messageId], isDeletedForAll, async (tx) => {
        for (const change of overtaken) await this.changes.waiting.drop(change, tx);
        const deletion: MessageChange = { action: 'delete', messageIds: [messageId], deletedAt: clock.iso(), isDeletedForAll };
        waiting = await this.changes.waiting.keep(message.conversationId, deletion, tx);
      });
      for (const row of changed) showChange(this.device, row, row.id === messageId ? { ...row, media: [], links: [] } : row);
      return waiting ?? 'done';
    });

  /** Takes what is left of a deleted message off this device. */
  removeMessage = async ({ id, conversationId }: Pick<Message, 'id' | 'conversationId'>) => {
    try {
      await this.device.messages.hardDeleteMessage(id);
      hideMessages(this.device, conversationId, [id]);
    } catch (failure) {
      log.error('Failed to hard delete message:', failure);
    }
  };

  pinMessage = (messageId: string) => this.setPinned(messageId, true);
  unpinMessage = (messageId: string) => this.setPinned(messageId, false);

  private setPinned(messageId: string, isPinned: boolean): Promise<ChangeOutcome> {
    const texts = isPinned ? PIN : UNPIN;
    return this.attempt(messageId, texts, async (message) => {
      const { messages, userId } = this.device;
      if (!message) return refuse('Message not found');
      if (message.deletedAt) return refuse(texts.deleted);
      if (Boolean(message.isPinned) === isPinned) return refuse(texts.done);
      const pinnedAt = clock.iso();
      let waiting = undefined as WaitingChange | undefined;
      const keep = async (tx: Queries) => {
        const change: MessageChange = isPinned ? { action: 'pin', messageId, pinnedAt } : { action: 'unpin', messageId };
        waiting = await this.changes.waiting.keep(message.conversationId, change, tx);
      };
      if (isPinned) await messages.pinMessage(messageId, userId, keep);
      else await messages.unpinMessage(messageId, keep);
      const pin = isPinned ? { isPinned, pinnedAt, pinnedBy: userId } : { isPinned, pinnedAt: null, pinnedBy: null };
      showChange(this.device, message, pin);
      return waiting ?? 'done';
    });
  }

  /** Removes all messages of a conversation from the person's own devices. Ends when the screen is empty and nothing can bring them back. */
  deleteConversationMessages = async (conversationId: string): Promise<ChangeOutcome> => {
    const { instance, store, userId } = this.device;
    if (store.getState().user?.id !== userId) return refuse('User not authenticated');
    if (!conversationId) return refuse('Invalid conversation ID');
    const { messages: windows, setMessages, setWindowEnd } = store.getState();
    const shown = windows[conversationId] ?? [];
    setWindowEnd(conversationId, null);
    setMessages(conversationId, []);
    try {
      if (!(await hideChat(instance.powerSync, conversationId)) && shown.length) throw new Error('Nothing of it is stored');
      void this.device.inOrder(conversationId, () => this.hideRemoved(conversationId));
      // Other devices may hold something even where this one has nothing.
      void this.outbox.clear(conversationId);
      return 'done';
    } catch (failure) {
      setMessages(conversationId, shown);
      log.error('Error deleting conversation messages:', failure);
      return refuse('Failed to delete messages');
    }
  };

  /** What came in once more at the moment of clearing may have been shown after it. */
  private async hideRemoved(conversationId: string) {
    const { messages, store } = this.device;
    const shown = (store.getState().messages[conversationId] ?? []).map(({ id }) => id);
    const gone = (await messages.findKnown(shown).catch(() => [])).flatMap(({ id, isRemoved }) => (isRemoved ? [id] : []));
    if (gone.length) hideMessages(this.device, conversationId, gone);
  }

  private async attempt(
    messageId: string,
    failed: { error: string; notice: string },
    change: (message: Message | undefined) => Promise<ChangeOutcome | WaitingChange>,
  ): Promise<ChangeOutcome> {
    const { store, userId, messages } = this.device;
    if (store.getState().user?.id !== userId) return refuse('User not authenticated');
    if (!messageId) return refuse('Invalid message ID');
    try {
      await this.untilStored(messageId);
      const outcome = await this.changes.ofMessage(messageId, async () => change(await messages.getMessage(messageId)));
      if (typeof outcome === 'string') return outcome;
      return await this.outbox.sendViaChannel(outcome).then(
        () => 'done' as const,
        () => 'refused' as const,
      );
    } catch (failure) {
      log.error(failed.error, failure);
      const stored = await messages.getMessage(messageId);
      if (stored) showChange(this.device, stored, stored);
      return refuse(failed.notice);
    }
  }
}
