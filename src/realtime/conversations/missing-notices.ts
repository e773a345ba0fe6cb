import { type InAppNotification, idOf, keepNotices, useNotificationsStore } from '@/api/notifications/notifications-store';
import { getParticipantName } from '@/chat/people-names';
import type { MissingMessage } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { isToldOf } from '../incoming/missing-messages';

const MISSING = 'missing:';

/** The messages have come after all. */
export function endMissing(arrivals: { id: string }[]) {
  const { notifications, removeNotification } = useNotificationsStore.getState();
  const here = new Set(arrivals.map(({ id }) => MISSING + id));
  for (const { _id = '' } of notifications) if (here.has(_id)) removeNotification(_id);
}

/** The lines that stand in place of a conversation's messages which can't be read here: some may still come, others are lost. */
export async function tellMissing({ conversations }: OwnDevice, conversationId: string, missing: MissingMessage[]) {
  const told = missing.filter(isToldOf);
  const { notifications, removeNotification } = useNotificationsStore.getState();
  const shown = notifications.filter((notice) => idOf(notice, 'conversation') === conversationId && notice._id?.startsWith(MISSING));
  for (const { _id = '' } of shown) if (!told.some(({ id }) => _id === MISSING + id)) removeNotification(_id);
  if (!told.length) return;
  const conversation = await conversations.getConversation(conversationId);
  keepNotices(
    conversationId,
    told.map(
      ({ id, kind, senderId, askAt, createdAt }): InAppNotification => ({
        _id: MISSING + id,
        notificationType: kind === 'earlier' ? 'MESSAGES_EARLIER' : askAt === null ? 'MESSAGE_LOST' : 'MESSAGE_AWAITED',
        notificationLevel: 'SILENT',
        conversationId,
        senderID: senderId,
        senderName: getParticipantName(conversation, senderId),
        createdAt: Date.parse(createdAt) / 1000,
        isRead: true,
        isViewed: true,
      }),
    ),
  );
}
