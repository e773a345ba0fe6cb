import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import { addNewest, readWindow, writeWindow } from '@/chat/message-window';
import { WINDOW } from '@/chat/store/message-actions';
import { type Sent, storeSent } from '@/data/messages/unsent-messages';
import type { Message, MessageStatus } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { showChange } from '@/device/shown-messages';
import { clock } from '@/platform/basics/clock';
import { mergeLocalMessageWithAck } from './acknowledgement';

/** How far the person's messages have come: stored, and on the screen. */
export class Progress {
  constructor(private readonly device: OwnDevice) {}

  /** Marks a message. Gives whether it is stored. */
  async mark({ id, conversationId }: Message, status: MessageStatus, shown = status): Promise<boolean> {
    const statusUpdatedAt = clock.iso();
    // In this tab: the others are told once it is stored.
    showChange({ store: this.device.store }, { conversationId, id }, { status: shown, statusUpdatedAt });
    const row = await this.device.messages.updateMessage(id, { status, statusUpdatedAt });
    this.device.otherTabs.tell({ conversationId, changed: [id] });
    return Boolean(row);
  }

  /** The server has these messages, and everybody has them where it put them. What waits was written after them. */
  async accepted(conversationId: string, taken: { message: Message; record: unknown }[]) {
    const { instance, otherTabs } = this.device;
    const sent: Sent[] = taken.map(({ message: { id, createdAt }, record }) => {
      return { ...mergeLocalMessageWithAck({ id, createdAt }, record), status: 'sent', statusUpdatedAt: clock.iso() };
    });
    const changes = new Map<string, Partial<Message>>(sent.map(({ id, ...fields }) => [id, fields]));
    const moved = await storeSent(instance.powerSync, this.device, conversationId, sent);
    for (const [id, createdAt] of moved) changes.set(id, { createdAt });
    const isPlaced = moved.size > 0 || sent.some(({ createdAt }, at) => createdAt !== taken[at]?.message.createdAt);
    await this.show(conversationId, changes, isPlaced);
    otherTabs.tell({ conversationId, changed: [...changes.keys()] });
  }

  /** All at once: each change of the window draws it anew. */
  private async show(conversationId: string, changes: Map<string, Partial<Message>>, isPlaced: boolean) {
    const { store, messages } = this.device;
    const before = readWindow(store, conversationId);
    if (!before.messages.length) return;
    const ids = new Set(before.messages.map(({ id }) => id));
    const isWhole = before.end || !isPlaced || [...changes.keys()].every((id) => ids.has(id));
    // New dates may have moved messages into the window's range that it didn't hold.
    const newest = isWhole ? [] : await messages.getMessagesByConversation(conversationId, WINDOW);
    // A race: meanwhile its reader may have been taken to a message of long ago.
    const { end, messages: held } = readWindow(store, conversationId);
    const change = (message: ChatMessage) => (changes.has(message.id) ? { ...message, ...changes.get(message.id) } : message);
    writeWindow(store, conversationId, addNewest({ messages: held.map(change).sort(newestFirst), end }, end ? [] : newest));
  }
}
