import { workQueue } from '@/platform/work-queue';
import type { SenderKeyAddress } from './sender-key-store';

const queue = workQueue();

/**
 * What happens to the keys of one sending device in one conversation happens one after another, whoever builds the services: two messages
 * at once would use a message key twice. Who asks first is first, so a key that arrives before its message is stored before it.
 */
export const inSenderKeyTurn = <Result>({ conversationId, senderUserId, senderDeviceId }: SenderKeyAddress, task: () => Promise<Result>) =>
  queue(JSON.stringify([conversationId, senderUserId, senderDeviceId]), task);
