import { getConversationMessages } from '@/api/requests/conversations-api';
import { isNewHere, settleIn } from '@/backup/history/owed-history';
import { EARLIER, type MissingMessageStore } from '@/data/messages/missing-message-store';
import { findSpokenIn, type SpokenIn } from '@/data/messages/older-messages';
import type { MissingMessage } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { wait } from '@/platform/basics/clock';
import { isId, madeAt } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { exclusively } from '@/platform/tabs/exclusively';

/** so many unread messages may still come */
const ON_THEIR_WAY = 20;
const MOST = 100;
/** so long what was written while the device was away may take to come here by itself */
const ARRIVAL_MS = 5000;

type Place = Pick<MissingMessage, 'id' | 'senderId' | 'createdAt'>;

/**
 * Whoever signs in on a device gets there what they haven't read, and what is written from then on. What was said before is in a backup or on
 * another device. So the newest message of that is noted for each conversation, once: should it still not be here after a restore, something
 * is missing at its place. The server's word decides about no more than a line, and how far back other devices clear a chat that is cleared here.
 */
export function earlierMessages(device: OwnDevice, store: MissingMessageStore) {
  const { instance, userId } = device;

  async function newestOf({ id: conversationId, last, readUntil, count }: SpokenIn): Promise<Place | undefined> {
    const isRead = ({ senderId, createdAt }: Place) => senderId === userId || createdAt <= (readUntil ?? '');
    const writtenAt = new Date(madeAt(last) ?? Number.NaN);
    /** Also those that have come and can't be opened yet. */
    const known = async (ids: string[]) =>
      new Set([...(await device.messages.findKnown(ids)).map(({ id }) => id), ...(await store.among(ids))]);
    const isOld = !Number.isNaN(writtenAt.getTime()) && writtenAt.toISOString() <= (readUntil ?? '');
    if (isOld && !(await known([last])).size) return { id: last, senderId: '', createdAt: writtenAt.toISOString() };
    // Among one more than are here, one is missing.
    const { messages } = await getConversationMessages(conversationId, Math.min(MOST, count + ON_THEIR_WAY));
    const read = messages.filter((message) => isId(message.id) && !Number.isNaN(Date.parse(message.createdAt)) && isRead(message));
    const here = await known(read.map(({ id }) => id));
    return read.find(({ id }) => !here.has(id));
  }

  const conversationsAreHere = () =>
    new Promise<void>((here) => {
      const subscription = new AbortController();
      const onChange = async () => {
        if (subscription.signal.aborted || !(await findSpokenIn(instance.powerSync, userId)).length) return;
        subscription.abort();
        here();
      };
      instance.powerSync.onChange({ onChange }, { tables: ['conversations'], signal: subscription.signal, triggerImmediate: true });
    });

  /** Does nothing on a device where the person has been for longer. What is interrupted is done with the next connection. */
  return singleFlight(async () => {
    try {
      if (!(await isNewHere(userId))) return;
      await conversationsAreHere();
      await wait(ARRIVAL_MS);
      await exclusively(`earlier messages:${device.deviceId}`, async () => {
        if (!(await isNewHere(userId))) return;
        for (const conversation of await findSpokenIn(instance.powerSync, userId)) {
          const newest = await newestOf(conversation);
          const common = {
            kind: 'earlier' as const,
            conversationId: conversation.id,
            senderDeviceId: '',
            refusedBy: [],
            tries: 0,
            askAt: null,
          };
          if (!newest) continue;
          await store.keep([{ ...common, ...pick(newest) }]);
        }
        await settleIn(userId);
      });
    } catch (failure) {
      log.warn('[Messages] What was said before is looked for with the next connection:', failure);
    }
  });
}

const pick = ({ id, senderId, createdAt }: Place) => ({ id: id + EARLIER, senderId, createdAt: new Date(createdAt).toISOString() });
