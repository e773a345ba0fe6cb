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

/** The local midnight before the time, or one some days later. By the calendar: when the clocks change, a day has 23 or 25 hours. */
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

// The prefix keeps the key unique: a notice without an id of its own names its message, which is in the list too.
const noticeId = ({ _id, messageID, createdAt }: InAppNotification) => _id || `notification_${messageID || createdAt}`;

function noticeEntries(conversationId: string, notices: InAppNotification[]): NoticeEntry[] {
  const entries = new Map<string, NoticeEntry>();
  for (const notification of notices) {
    const id = noticeId(notification);
    // Duplicate: a notice that was pushed comes again with the list of unread ones.
    if (entries.has(id)) continue;
    // A date that can't be read counts as 0, as for messages: the notice is the oldest entry.
    const createdAt = new Date(toMs(Number(notification.createdAt))).getTime() || 0;
    entries.set(id, { type: 'system_notification', id, createdAt, conversationId, notification, shouldDisplay: true });
  }
  return [...entries.values()];
}

type Contents = {
  /** newest first; where times are equal, the stable sort keeps this order */
  messages: ChatMessage[];
  notices?: InAppNotification[];
  unreadMessageId?: string | null;
  /** Whether the conversation has messages before and after the loaded ones. Notices from those times are left out until they are loaded. */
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
  // The oldest day isn't loaded to its beginning. Its separator would move up with every page, and the reader's position with it.
  return hasOlder ? timeline.slice(0, -1) : timeline;
}
