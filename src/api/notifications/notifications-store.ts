import type { Channel } from 'phoenix';
import { create } from 'zustand';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { isRecord } from '@/platform/basics/is-record';

export type NotificationLevel = 'IN_APP' | 'PUSH' | 'SILENT';

/** A notice of something that happened in a conversation. Records from the notification service carry its own names of the ids too. */
export type InAppNotification = {
  _id?: string;
  conversationId?: string;
  messageId?: string;
  senderId?: string;
  userId?: string;
  conversationID?: string;
  messageID?: string;
  senderID?: string;
  userID?: string;
  notificationLevel?: NotificationLevel;
  notificationType?: string;
  isRead?: boolean;
  isViewed?: boolean;
  messageTimestamp?: number;
  createdAt?: number;
  [further: string]: unknown;
};

/** How the ids of the lines begin that stand in place of messages which this device can't open. Only the device itself knows of those. */
export const MISSING = 'missing:';
const OWN_TYPES = ['MESSAGES_EARLIER', 'MESSAGE_AWAITED', 'MESSAGE_LOST', 'CORRECTION_LOST', 'TEXT_LATE'];
const FLAGS = ['isRead', 'isViewed', 'isGroupChat'];
const TIMES = ['messageTimestamp', 'createdAt', 'updatedAt'];
/** in seconds; later ones are no dates */
const LAST_DATE = 8.64e12;

function isOfItsKind([name, value]: [string, unknown]) {
  if (FLAGS.includes(name)) return typeof value === 'boolean';
  return typeof value === 'string' || (TIMES.includes(name) && typeof value === 'number' && Math.abs(value) < LAST_DATE);
}

/** What the server or its notification service tells. It may be anything: what no screen could show is left out. */
export function readNotice(told: unknown): InAppNotification | undefined {
  if (!isRecord(told)) return undefined;
  const { _id, notificationId, notificationType } = told;
  if (OWN_TYPES.includes(String(notificationType)) || [_id, notificationId].some((id) => String(id).startsWith(MISSING))) return undefined;
  return Object.fromEntries(Object.entries(told).filter(isOfItsKind));
}

export const readNotices = (told: unknown): InAppNotification[] =>
  (Array.isArray(told) ? told : []).map(readNotice).filter((notice) => notice !== undefined);

/** As the server sends one over the person's line. */
export function notificationOf(payload: InAppNotification, userId: string | undefined): InAppNotification {
  const { notificationId, id, notificationLevel, isRead, isViewed, createdAt } = payload as Record<string, unknown>;
  return {
    ...payload,
    _id: notificationId as string,
    messageId: id as string,
    userId,
    notificationLevel: (notificationLevel as NotificationLevel) || 'IN_APP',
    isRead: Boolean(isRead ?? false),
    isViewed: Boolean(isViewed ?? false),
    messageTimestamp: typeof createdAt === 'string' ? Math.floor(Date.parse(createdAt) / 1000) : (createdAt as number),
  };
}

/** The app and the notification service write the names of ids apart; both are read here. */
export const idOf = (record: InAppNotification, of: 'conversation' | 'message' | 'sender' | 'user'): string | undefined =>
  record[`${of}Id`] ?? record[`${of}ID`];

export const notificationTime = ({ messageTimestamp, createdAt }: InAppNotification) => messageTimestamp || createdAt || 0;

const isNamed = (id: string) => (record: InAppNotification) => record._id === id || idOf(record, 'message') === id;
/** Unread, and from somebody else. */
const isNews = (record: InAppNotification, userId?: string) => !record.isRead && idOf(record, 'sender') !== userId;
const isAudible = (record: InAppNotification) => record.notificationLevel !== 'SILENT';
/** What a conversation's badge counts. */
export const isUnreadFor = (record: InAppNotification, userId?: string) =>
  isNews(record, userId) && isAudible(record) && (!userId || idOf(record, 'user') === userId);

/** @public */
type NotificationsStore = {
  /** the newest arrival first */
  notifications: InAppNotification[];
  inboxChannel: Channel | null;
  getNotifications(): InAppNotification[];
  setNotifications(notifications: InAppNotification[]): void;
  addNotification(notification: InAppNotification): void;
  /** The id is the notification's own or its message's. */
  updateNotification(id: string, changes: Partial<InAppNotification>): void;
  removeNotification(id: string): void;
  clearNotifications(): void;
  setInboxChannel(channel: Channel | null): void;
  getInboxChannel(): Channel | null;
  getUnreadCount(conversationId: string, userId?: string): number;
  getTotalUnreadCount(userId?: string): number;
  getNotificationsByConversation(conversationId: string): InAppNotification[];
  getNotificationsByLevel(levels: NotificationLevel[]): InAppNotification[];
  getUnreadCountByLevel(conversationId: string, level: NotificationLevel, userId?: string): number;
  getTotalUnreadCountByLevel(level: NotificationLevel, userId?: string): number;
};

export const useNotificationsStore = create<NotificationsStore>()((set, get) => {
  const change = (next: (list: InAppNotification[]) => InAppNotification[]) =>
    set(({ notifications }) => ({ notifications: next(notifications) }));
  const select = (matches: (record: InAppNotification) => boolean) => get().notifications.filter(matches);

  return {
    notifications: [],
    inboxChannel: null,
    getNotifications: () => get().notifications,
    setNotifications: (notifications) => set({ notifications }),
    addNotification: (notification) => change((list) => [notification, ...list]),
    updateNotification: (id, changes) => change((list) => list.map((record) => (isNamed(id)(record) ? { ...record, ...changes } : record))),
    removeNotification: (id) => change((list) => list.filter((record) => !isNamed(id)(record))),
    clearNotifications: () => change(() => []),
    setInboxChannel: (inboxChannel) => set({ inboxChannel }),
    getInboxChannel: () => get().inboxChannel,
    getUnreadCount: (conversationId, userId) =>
      select((record) => idOf(record, 'conversation') === conversationId && isUnreadFor(record, userId)).length,
    getTotalUnreadCount: (userId) => select((record) => isNews(record, userId) && isAudible(record)).length,
    getNotificationsByConversation: (conversationId) => select((record) => idOf(record, 'conversation') === conversationId),
    getNotificationsByLevel: (levels) =>
      select(({ notificationLevel }) => Boolean(notificationLevel && levels.includes(notificationLevel))),
    getUnreadCountByLevel: (conversationId, level, userId) =>
      select((record) => idOf(record, 'conversation') === conversationId && record.notificationLevel === level && isNews(record, userId))
        .length,
    getTotalUnreadCountByLevel: (level, userId) => select((record) => record.notificationLevel === level && isNews(record, userId)).length,
  };
});

/**
 * Adds the lines between a conversation's messages. They come by several ways, each of which may know more of one than the others. Where
 * `told` are all of them, those that were there `before` they were asked for and aren't among them have been put away on another device.
 */
export function keepNotices(conversationId: string, told: InAppNotification[], before: InAppNotification[] = []) {
  // Drops notices of other conversations from the server's answer.
  const own = new Map(
    told.filter((notice) => notice._id && idOf(notice, 'conversation') === conversationId).map((notice) => [notice._id, notice]),
  );
  const isGone = (notice: InAppNotification) =>
    notice.notificationLevel === 'SILENT' &&
    idOf(notice, 'conversation') === conversationId &&
    !own.has(notice._id) &&
    !notice._id?.startsWith(MISSING);
  const gone = new Set(before.filter(isGone).map(({ _id }) => _id));
  const { notifications: all, setNotifications } = useNotificationsStore.getState();
  const notifications = gone.size ? all.filter(({ _id }) => !gone.has(_id)) : all;
  if (!own.size && !gone.size) return;
  const known = new Set(notifications.map(({ _id }) => _id));
  setNotifications([
    ...notifications.map((notice) => (own.has(notice._id) ? { ...notice, ...own.get(notice._id) } : notice)),
    ...[...own.values()].filter(({ _id }) => !known.has(_id)),
  ]);
}

onClearPersonalData('notifications', () => useNotificationsStore.setState({ notifications: [], inboxChannel: null }));
