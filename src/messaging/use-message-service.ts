import { useDeviceListener } from '@/realtime/channels-provider';
import type { DeviceListener } from '@/realtime/device-listener';
import { createMessageService, type MessageService } from './outgoing/message-service';
import { SendFailure, tellPerson } from './outgoing/send-failure';

/** One for each signed-in device, whoever asks: two would race, and send duplicates. */
const services = new WeakMap<DeviceListener, MessageService>();

function serviceOf(listener: DeviceListener): MessageService {
  const service = services.get(listener) ?? createMessageService(listener.device, listener.conversations.written);
  services.set(listener, service);
  return service;
}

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
  countUnsent: async () => 0,
  leavesInClear: async () => false,
  editMessage: refuse,
  deleteMessage: refuse,
  deleteConversationMessages: refuse,
  pinMessage: refuse,
  unpinMessage: refuse,
};

/** The operations never change their identity while somebody is signed in. */
export function useMessageService(_composerKey: string): MessageService {
  const listener = useDeviceListener();
  return listener ? serviceOf(listener) : notReady;
}
