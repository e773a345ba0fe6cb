import type { Channel } from 'phoenix';
import { getE2EErrorCode } from '@/crypto/e2e-error';
import { wait } from '@/platform/basics/clock';
import { conversationTopic, withTopic } from '../line/topic-registry';
import type { OwnDevice } from '../own-device';

const PAUSES_MS = [500, 1000, 2000, 5000, 10_000];

/**
 * For exchanges that another device waits for: neither side would ask again for what got lost with a connection. What gets no answer is
 * tried again, on the socket that there is by then; a refusal is final.
 */
export async function insist(device: OwnDevice, conversationId: string, exchange: (channel: Channel) => Promise<unknown>) {
  for (const pause of PAUSES_MS) {
    const socket = device.socket();
    try {
      if (socket) return await withTopic(socket, conversationTopic(conversationId), ({ channel }) => exchange(channel));
    } catch (failure) {
      if (getE2EErrorCode(failure) !== 'CHANNEL_PUSH_TIMEOUT') throw failure;
    }
    await wait(pause);
  }
  throw new Error('No connection');
}
