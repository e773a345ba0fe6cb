import type { ChatMessage } from '@/chat/chat-message';
import type { OwnDevice } from '@/device/own-device';
import { ExistingMessages } from './existing-messages';
import { NewMessages } from './new-messages';
import { Outbox } from './outbox';

export type MessageService = ReturnType<typeof createMessageService>;

/** What a person does with messages on this device, new ones and old ones. `show` puts messages into the window of their conversation. */
export function createMessageService(device: OwnDevice, show: (messages: ChatMessage[]) => void) {
  const outbox = new Outbox(device);
  const written = new NewMessages(device, outbox, show);
  const existing = new ExistingMessages(device, outbox, written.untilStored);
  const { sendMessage, retryMessage, retryPendingMessages, countUnsent, leavesInClear } = written;
  const { editMessage, deleteMessage, deleteConversationMessages, pinMessage, unpinMessage } = existing;
  return {
    sendMessage,
    retryMessage,
    retryPendingMessages,
    countUnsent,
    leavesInClear,
    editMessage,
    deleteMessage,
    deleteConversationMessages,
    pinMessage,
    unpinMessage,
  };
}
