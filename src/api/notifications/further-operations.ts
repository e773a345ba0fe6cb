import { type ChatNotification, type Ids, mutationHook, queryHooks, SHORT, WITHOUT_MESSAGE } from './notification-operations';

// What else the notification service can be asked for. Nothing in the app does, so none of it is loaded.

type NotificationPage = {
  edges: { cursor: string; node: ChatNotification }[];
  pageInfo: { hasNextPage: boolean; totalPages: number };
};

export const GetChatNotificationDocument = `query GetChatNotification($id: ID!) {
  GetChatNotification(id: $id) { ${WITHOUT_MESSAGE} }
}`;
export const GetChatNotificationsDocument = `query GetChatNotifications($input: FetchChatNotifications!) {
  ChatNotifications(input: $input) { edges { cursor node { ${WITHOUT_MESSAGE} } } pageInfo { hasNextPage totalPages } }
}`;
export const GetChatNotificationsByConversationDocument = `query GetChatNotificationsByConversation(
  $conversationID: String!, $limit: Int!, $before: Int
) {
  GetChatNotificationsByConversation(conversationID: $conversationID, limit: $limit, before: $before) { ${SHORT} }
}`;
export const GetUnreadChatNotificationsCountDocument = 'query GetUnreadChatNotificationsCount { GetUnreadChatNotificationsCount }';
export const DeleteChatNotificationDocument = `mutation DeleteChatNotification($notification: ID!) {
  deleteChatNotification(notification: $notification)
}`;
export const MarkAllChatNotificationsAsReadDocument = 'mutation MarkAllChatNotificationsAsRead { markAllChatNotificationsAsRead }';
export const MarkChatNotificationsAsUnreadDocument = `mutation MarkChatNotificationsAsUnread($notifications: [ID]!) {
  markChatNotificationsAsUnread(notifications: $notifications)
}`;
export const MarkChatNotificationsAsViewedDocument = `mutation MarkChatNotificationsAsViewed($notifications: [ID]!) {
  markChatNotificationsAsViewed(notifications: $notifications)
}`;

export const [useGetChatNotificationQuery, useInfiniteGetChatNotificationQuery] = queryHooks<
  { GetChatNotification: ChatNotification | null },
  { id: string }
>('GetChatNotification', GetChatNotificationDocument);
export const [useGetChatNotificationsQuery, useInfiniteGetChatNotificationsQuery] = queryHooks<
  { ChatNotifications: NotificationPage },
  { input: object }
>('GetChatNotifications', GetChatNotificationsDocument);
export const [useGetChatNotificationsByConversationQuery, useInfiniteGetChatNotificationsByConversationQuery] = queryHooks<
  { GetChatNotificationsByConversation: ChatNotification[] },
  { conversationID: string; limit: number; before?: number }
>('GetChatNotificationsByConversation', GetChatNotificationsByConversationDocument);
export const [useGetUnreadChatNotificationsCountQuery, useInfiniteGetUnreadChatNotificationsCountQuery] = queryHooks<
  { GetUnreadChatNotificationsCount: number },
  undefined
>('GetUnreadChatNotificationsCount', GetUnreadChatNotificationsCountDocument);
export const useDeleteChatNotificationMutation = mutationHook<unknown, { notification: string }>(
  'DeleteChatNotification',
  DeleteChatNotificationDocument,
);
export const useMarkAllChatNotificationsAsReadMutation = mutationHook<unknown, undefined>(
  'MarkAllChatNotificationsAsRead',
  MarkAllChatNotificationsAsReadDocument,
);
export const useMarkChatNotificationsAsUnreadMutation = mutationHook<unknown, Ids>(
  'MarkChatNotificationsAsUnread',
  MarkChatNotificationsAsUnreadDocument,
);
export const useMarkChatNotificationsAsViewedMutation = mutationHook<unknown, Ids>(
  'MarkChatNotificationsAsViewed',
  MarkChatNotificationsAsViewedDocument,
);
