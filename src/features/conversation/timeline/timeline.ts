import type { InAppNotification } from '@/api/notifications/notifications-store';
import type { ChatMessage } from '@/chat/chat-message';
import { toMs } from '@/chat/formats';
import { timeOf } from '@/chat/message-order';
import { clock } from '@/platform/basics/clock';

type Entry = {
  /** unique within the timeline */
  id: string;
  /** milliseconds */
  createdAt: number;
  conversationId: string;
};

export type MessageEntry = Entry & { type: 'message'; message: ChatMessage };
export type NoticeEntry = Entry & { type: 'system_notification'; notification: InAppNotification; shouldDisplay: true };
export type SeparatorEntry = Entry & { type: 'date_separator'; dateText: string; isUnreadMarker: boolean; unreadMessageId?: string };

/** What a conversation's list consists of. A timeline stands newest first. */
export type TimelineEntry = MessageEntry | NoticeEntry | SeparatorEntry;

const MONTHS = ['January', 'February', 'March', 'April', 'May', 'June', 'July', 'August', 'September', 'October', 'November', 'December'];

/** As "March 05, 2024", whatever language the device speaks. */
export const formatMessageDate = (date: Date) =>
  `${MONTHS[date.getMonth()]} ${String(date.getDate()).padStart(2, '0')}, ${date.getFullYear()}`;

/** Midnight before the time, and the one so many days further on; days differ in length. */
function midnight(time: number, days = 0): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime();
}

function nameDay(time: number): string {
  const today = midnight(clock.now());
  const day = midnight(time);
  if (day === today) return 'Today';
  return day === midnight(today, -1) ? 'Yesterday' : formatMessageDate(new Date(time));
}

/** Puts the name of each day above its oldest entry, and the marker above the first unread message. */
export function insertDateSeparators(entries: TimelineEntry[], unreadMessageId?: string | null): TimelineEntry[] {
  const timeline: TimelineEntry[] = [];
  let dayStart = entries[0] ? midnight(entries[0].createdAt) : 0;
  for (const [index, entry] of entries.entries()) {
    const { createdAt, conversationId } = entry;
    timeline.push(entry);
    if (unreadMessageId && entry.type === 'message' && entry.id === unreadMessageId)
      timeline.push({
        type: 'date_separator',
        id: `unread_marker_${unreadMessageId}`,
        createdAt,
        conversationId,
        dateText: 'Unread Messages',
        isUnreadMarker: true,
        unreadMessageId,
      });
    const older = entries[index + 1];
    if (older && older.createdAt >= dayStart) continue;
    timeline.push({
      type: 'date_separator',
      id: `date_${createdAt}_${new Date(createdAt).toISOString()}`,
      createdAt,
      conversationId,
      dateText: nameDay(createdAt),
      isUnreadMarker: false,
    });
    if (older) dayStart = midnight(older.createdAt);
  }
  return timeline;
}

// A notice that names only its message must not take that message's place in the list.
const noticeId = ({ _id, messageID, createdAt }: InAppNotification) => _id || `notification_${messageID || createdAt}`;

function noticeEntries(conversationId: string, notices: InAppNotification[]): NoticeEntry[] {
  const entries = new Map<string, NoticeEntry>();
  for (const notification of notices) {
    const id = noticeId(notification);
    // One that was pushed may come once more with the list of unread ones.
    if (entries.has(id)) continue;
    // One without a time that can be read stands first, like a message without one.
    const createdAt = new Date(toMs(Number(notification.createdAt))).getTime() || 0;
    entries.set(id, { type: 'system_notification', id, createdAt, conversationId, notification, shouldDisplay: true });
  }
  return [...entries.values()];
}

type Contents = {
  /** newest first, in the one order of all screens, which the sort keeps where times are equal */
  messages: ChatMessage[];
  notices?: InAppNotification[];
  unreadMessageId?: string | null;
  /** Whether there are messages before the first one and after the last one, which aren't held. Notices wait until they are. */
  hasOlder?: boolean;
  hasNewer?: boolean;
};

export function buildTimeline(conversationId: string, contents: Contents): TimelineEntry[] {
  const { messages, notices = [], unreadMessageId, hasOlder, hasNewer } = contents;
  const entries: TimelineEntry[] = messages.map((message) => ({
    type: 'message',
    id: message.id,
    createdAt: timeOf(message.createdAt),
    conversationId,
    message,
  }));
  if (notices.length) {
    const from = (hasOlder && entries.at(-1)?.createdAt) || -Infinity;
    const to = (hasNewer && entries[0]?.createdAt) || Infinity;
    const between = noticeEntries(conversationId, notices).filter(({ createdAt }) => createdAt >= from && createdAt <= to);
    entries.push(...between);
    entries.sort((a, b) => b.createdAt - a.createdAt);
  }
  const timeline = insertDateSeparators(entries, unreadMessageId);
  // The day's first message is yet to come, and the day's name with it. A name that moved would take the reader along.
  return hasOlder ? timeline.slice(0, -1) : timeline;
}
