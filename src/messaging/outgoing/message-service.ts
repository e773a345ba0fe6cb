import type { ChatMessage } from '@/chat/chat-message';
import { log } from '@/platform/log';
import type { OwnDevice } from '@/realtime/own-device';
import { ExistingMessages } from './existing-messages';
import { newMessage, type OutgoingMessage, type SendMessageInput } from './new-message';
import { Outbox } from './outbox';
import { serviceNotice } from './send-failure';
import { unstored } from './unstored';

/** What a person does with messages on this device. */
export class MessageService extends ExistingMessages {
  private readonly recovered: Promise<void>;

  /** `show` puts messages into the window of their conversation. */
  constructor(
    device: OwnDevice,
    private readonly show: (messages: ChatMessage[]) => void,
  ) {
    super(device, new Outbox(device));
    this.recovered = this.recover();
  }

  /** Stores what the app was closed upon before the database had it. */
  private async recover() {
    const { messages } = this.device;
    for (const message of unstored.of(this.device)) {
      try {
        if (!(await messages.getMessage(message.id))) {
          await this.store(message);
          this.show([message]);
        }
        unstored.drop(message.id);
      } catch (failure) {
        log.error('A message from before the last end of the app could not be stored:', failure);
      }
    }
    await this.finishClearing();
  }

  private async store(message: OutgoingMessage) {
    // The attachments first, since the message may be on its way as soon as it is stored.
    await this.device.messages.addMediaToMessage(message.id, message.conversationId, message.media);
    await this.device.messages.createMessage(message);
  }

  /**
   * Ends when the server has the message, or when it has to wait, and fails when it can't be sent. Messages leave in the order of the
   * calls, so nobody has to wait for one before writing the next.
   */
  sendMessage = async (input: SendMessageInput): Promise<void> => {
    const { store, userId } = this.device;
    const { user, getComposerForwardContext } = store.getState();
    if (user?.id !== userId) return serviceNotice('User not authenticated');
    const { isForward, composerKey = '' } = input.metadata ?? {};
    const message = newMessage(input, this.device, isForward ? getComposerForwardContext(composerKey) : null);
    // Storing takes longer than a frame, and the writer wants to see the text in the next one.
    unstored.keep(message);
    this.show([message]);
    try {
      await this.store(message);
    } catch (failure) {
      await this.outbox.mark(message, 'failed');
      throw failure;
    } finally {
      unstored.drop(message.id);
    }
    await this.outbox.send(message);
  };

  /** The person tries again with a message that failed. Never fails. */
  retryMessage = async (message: ChatMessage): Promise<void> => {
    const { messages, userId, deviceId } = this.device;
    if (message.senderId !== userId || message.senderDeviceId !== deviceId) return;
    try {
      const isStored = await this.outbox.mark(message, 'sending');
      if (!isStored) await messages.createMessage({ ...message, status: 'sending' });
    } catch {
      await this.outbox.mark(message, 'failed');
      return;
    }
    await this.outbox.send(message).catch((failure) => log.error('Failed to send message via channel:', failure));
  };

  /** Sends what hasn't left yet, in one conversation or in all: to be called with each new connection. Never fails. */
  retryPendingMessages = async (conversationId?: string): Promise<void> => {
    await this.recovered;
    await this.outbox.sendRest(conversationId);
  };
}
