import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import { addNewest, readWindow, writeWindow } from '@/chat/message-window';
import { WINDOW } from '@/chat/store/message-actions';
import { type Sent, storeSent } from '@/data/messages/unsent-messages';
import type { Message, MessageStatus } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { showChange } from '@/realtime/incoming/message-windows';
import type { OwnDevice } from '@/realtime/own-device';
import { acknowledgedFields } from './acknowledgement';

/** How far the person's messages have come: stored, and on the screen. */
export class Progress {
  constructor(private readonly device: OwnDevice) {}

  /** Marks a message. Gives whether it is stored. */
  async mark({ id, conversationId }: Message, status: MessageStatus, shown = status): Promise<boolean> {
    const statusUpdatedAt = clock.iso();
    this.show(conversationId, id, { status: shown, statusUpdatedAt });
    const row = await this.device.messages.updateMessage(id, { status, statusUpdatedAt });
    this.device.otherTabs.tell({ conversationId, changed: [id] });
    return Boolean(row);
  }

  /** In this tab: the others are told once it is stored. */
  private show(conversationId: string, id: string, changes: Partial<Message>) {
    showChange({ store: this.device.store }, { conversationId, id }, changes);
  }

  /** The server has these messages, and everybody has them where it put them. What waits was written after them. */
  async accepted(conversationId: string, taken: { message: Message; record: unknown }[]) {
    const { instance, otherTabs } = this.device;
    const sent: Sent[] = taken.map(({ message: { id, createdAt }, record }) => {
      return { id, createdAt, ...acknowledgedFields(record), status: 'sent', statusUpdatedAt: clock.iso() };
    });
    for (const { id, createdAt: _, ...changes } of sent) this.show(conversationId, id, changes);
    const dates = await storeSent(instance.powerSync, this.device, conversationId, sent);
    for (const [at, { id, createdAt }] of sent.entries()) if (createdAt !== taken[at]?.message.createdAt) dates.set(id, createdAt);
    if (dates.size) await this.place(conversationId, dates);
    otherTabs.tell({ conversationId, changed: [...new Set([...sent.map(({ id }) => id), ...dates.keys()])] });
  }

  private async place(conversationId: string, dates: Map<string, string>) {
    const { store, messages } = this.device;
    const before = readWindow(store, conversationId);
    if (!before.messages.length) return;
    const ids = new Set(before.messages.map(({ id }) => id));
    const isWhole = before.end || [...dates.keys()].every((id) => ids.has(id));
    // Some have moved in among the newest ones that the window didn't hold.
    const newest = isWhole ? [] : await messages.getMessagesByConversation(conversationId, WINDOW);
    // Meanwhile its reader may have been taken to a message of long ago.
    const { end, messages: held } = readWindow(store, conversationId);
    const inPlace = (message: ChatMessage) => ({ ...message, createdAt: dates.get(message.id) as string });
    const placed = held.map((message) => (dates.has(message.id) ? inPlace(message) : message)).sort(newestFirst);
    writeWindow(store, conversationId, addNewest({ messages: placed, end }, end ? [] : newest));
  }
}
