import { exclusively } from '@/platform/tabs/exclusively';
import type { SenderKeyAddress } from './sender-key-store';

/**
 * What happens to the keys of one sending device in one conversation happens one after another, whoever builds the services, in whichever
 * tab: two messages at once would use a message key twice. Who asks first is first, so a key that arrives before its message is stored
 * before it.
 */
export const inSenderKeyTurn = <Result>({ conversationId, senderUserId, senderDeviceId }: SenderKeyAddress, task: () => Promise<Result>) =>
  exclusively(`sender-key:${JSON.stringify([conversationId, senderUserId, senderDeviceId])}`, task);
