/*
 * Gives components the message service of the signed-in device, or a stand-by with the same
 * operations while there is none.
 */
import { useDeviceService } from '@/device/device-provider';
import { createMessageService, type MessageService } from './outgoing/message-service';
import { SendFailure, tellPerson } from './outgoing/send-failure';

/**
 * Resolves instead of rejecting: the person is told here, and the caller gets 'refused' as a
 * result.
 */
const refuse = async () => {
  tellPerson('Database not available');
  return 'refused' as const;
};

const notReady: MessageService = {
  sendMessage: async () => {
    throw new SendFailure('Database not available');
  },
  retryMessage: async () => {},
  retryPendingMessages: async () => {},
  // Whoever asks before logging out finds nothing waiting.
  countUnsent: async () => 0,
  leavesInClear: async () => false,
  editMessage: refuse,
  deleteMessage: refuse,
  removeMessage: async () => {},
  deleteConversationMessages: refuse,
  pinMessage: refuse,
  unpinMessage: refuse,
};

/** The operations never change their identity while somebody is signed in. */
export const useMessageService = (): MessageService => useDeviceService(createMessageService) ?? notReady;
