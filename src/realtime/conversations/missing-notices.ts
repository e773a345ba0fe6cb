/*
 * Mirrors one conversation's rows of missing_messages as silent notices in the notifications
 * store. A change of the table leads to a fresh reading of the rows; notices without a row are
 * then removed, and the rest are built anew and handed over together. A notice's id is MISSING
 * followed by the row's id, which is how both ways of removal find it without any list of their
 * own.
 */
import { type InAppNotification, idOf, keepNotices, MISSING, useNotificationsStore } from '@/api/notifications/notifications-store';
import { getParticipantName } from '@/chat/people-names';
import { EDIT } from '@/data/messages/missing-message-store';
import type { MissingMessage } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { log } from '@/platform/basics/log';
import { isToldOf, type MissingMessages } from '../incoming/missing-messages';

/**
 * A kind without an entry here is told by its askAt: null gives MESSAGE_LOST, anything else
 * MESSAGE_AWAITED.
 */
const TYPES: Partial<Record<MissingMessage['kind'], string>> = {
  earlier: 'MESSAGES_EARLIER',
  edit: 'CORRECTION_LOST',
  late: 'TEXT_LATE',
};

/** The messages have come after all. */
export function endMissing(arrivals: { id: string }[]) {
  const { notifications, removeNotification } = useNotificationsStore.getState();
  const here = new Set(arrivals.map(({ id }) => MISSING + id));
  for (const { _id = '' } of notifications) if (here.has(_id)) removeNotification(_id);
}

/**
 * Keeps the lines that stand in place of a conversation's messages which can't be read here in step with the rows, whichever window has
 * found out what is missing. Ends with the returned function.
 */
export function followMissing(device: OwnDevice, conversationId: string, missing: MissingMessages): () => void {
  const subscription = new AbortController();
  const onChange = async () => {
    try {
      await tellMissing(device, conversationId, await missing.toTell(conversationId));
    } catch (failure) {
      log.warn('[Messages] What is missing has no line in its place:', failure);
    }
  };
  // triggerImmediate brings a first pass without any change, for rows that were there before.
  const options = { tables: ['missing_messages'], signal: subscription.signal, throttleMs: 100, triggerImmediate: true };
  device.instance.powerSync.onChange({ onChange }, options);
  return () => subscription.abort();
}

/** Some may still come, others are lost. */
async function tellMissing({ conversations, messages }: OwnDevice, conversationId: string, missing: MissingMessage[]) {
  const told = missing.filter(isToldOf);
  const { notifications, removeNotification } = useNotificationsStore.getState();
  const shown = notifications.filter((notice) => idOf(notice, 'conversation') === conversationId && notice._id?.startsWith(MISSING));
  // Comes before the early return, or the last line would stay when nothing is left to tell.
  for (const { _id = '' } of shown) if (!told.some(({ id }) => _id === MISSING + id)) removeNotification(_id);
  if (!told.length) return;
  const conversation = await conversations.getConversation(conversationId);
  // What is said of a correction stands right below its message.
  const corrected = told.flatMap(({ id, kind }) => (kind === 'edit' || kind === 'late' ? id.slice(0, -EDIT.length) : []));
  // A correction's row has the id of its message plus EDIT: cut off above to find the message,
  // added again here as the key. One millisecond more puts the line below it, so a message at 5000
  // ms gives 5001, and 5.001 once divided into seconds. Without a copy of the message the row's
  // own time is used.
  const copies = new Map(
    (await messages.getMessagesByIds(corrected, conversationId)).map((copy) => [copy.id + EDIT, Date.parse(copy.createdAt) + 1]),
  );
  keepNotices(
    conversationId,
    told.map(
      ({ id, kind, senderId, askAt, createdAt }): InAppNotification => ({
        _id: MISSING + id,
        notificationType: TYPES[kind] ?? (askAt === null ? 'MESSAGE_LOST' : 'MESSAGE_AWAITED'),
        notificationLevel: 'SILENT',
        conversationId,
        senderID: senderId,
        senderName: getParticipantName(conversation, senderId),
        createdAt: (copies.get(id) ?? Date.parse(createdAt)) / 1000,
        isRead: true,
        isViewed: true,
      }),
    ),
  );
}
