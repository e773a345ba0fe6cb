import { useMessageService } from '@/messaging/use-message-service';
import { useDeviceListener } from '@/realtime/channels-provider';

/** Sends the messages that were held back until the person accepted a contact's new identity. */
export function useRelease() {
  const listener = useDeviceListener();
  const { retryPendingMessages } = useMessageService();
  return (userId: string) => {
    listener?.releaseFor(userId);
    void retryPendingMessages();
  };
}
