import type { OwnDevice } from '@/device/own-device';
import { ExistingMessages } from './existing-messages';
import { NewMessages } from './new-messages';
import { Outbox } from './outbox';
import { sendOutOfSight } from './send-out-of-sight';

export type MessageService = ReturnType<typeof createMessageService>;

/** What a person does with messages on this device, new ones and old ones. */
export function createMessageService(device: OwnDevice) {
  const outbox = new Outbox(device);
  const written = new NewMessages(device, outbox);
  sendOutOfSight(written.countUnsent);
  const existing = new ExistingMessages(device, outbox, written.untilStored);
  const { sendMessage, retryMessage, retryPendingMessages, countUnsent, leavesInClear } = written;
  const { editMessage, deleteMessage, removeMessage, deleteConversationMessages, pinMessage, unpinMessage } = existing;
  return {
    sendMessage,
    retryMessage,
    retryPendingMessages,
    countUnsent,
    leavesInClear,
    editMessage,
    deleteMessage,
    removeMessage,
    deleteConversationMessages,
    pinMessage,
    unpinMessage,
  };
}
