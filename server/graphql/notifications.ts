/*
 * Holds the GraphQL schema for a person's chat notifications and the resolvers behind it. The
 * engine finds a root field by its name, so the keys of the returned object must match the schema.
 * The resolvers tidy limits, nulls and repeated ids, then pass the caller's own id to
 * `notifications`, which does the selecting and changing.
 */
import type { Notifications } from '../conversations/notifications';
import type { GraphQLRequest } from './request';

/** Times are seconds. */
export const notificationSchema = `
  enum NotificationLevel { IN_APP PUSH SILENT }
  type ChatNotification {
    _id: ID!, userID: String!, conversationID: String!, senderID: String, messageID: String, senderName: String, senderAvatar: String
    conversationName: String, conversationAvatar: String, isGroupChat: Boolean, messageContent: String, messageType: String
    messageTimestamp: Float, notificationType: String!, notificationLevel: NotificationLevel!, isRead: Boolean!, isViewed: Boolean!
    createdAt: Float!, updatedAt: Float, url: String
  }
  type ChatNotificationEdge { cursor: String!, node: ChatNotification! }
  type PageInfo { hasNextPage: Boolean!, totalPages: Int! }
  type ChatNotifications { edges: [ChatNotificationEdge!]!, pageInfo: PageInfo! }
  type UnreadNotifications { conversationID: String!, unreadCount: Int!, notifications: [ChatNotification!]! }
  "Pages begin at 1."
  input FetchChatNotifications { page: Int, limit: Int }

  extend type Query {
    GetChatNotification(id: ID!): ChatNotification
    ChatNotifications(input: FetchChatNotifications!): ChatNotifications!
    GetChatNotificationsByConversation(conversationID: String!, limit: Int!, before: Int): [ChatNotification!]!
    GetSilentNotificationsByConversation(conversationID: String!, after: Int, before: Int): [ChatNotification!]!
    GetUnreadChatNotifications(limit: Int!): [ChatNotification!]!
    GetUnreadChatNotificationsByConversations(conversationIDs: [String!]!): [UnreadNotifications!]!
    GetUnreadChatNotificationsCount: Int!
  }
  # Each answers how many notifications it has changed.
  extend type Mutation {
    deleteChatNotification(notification: ID!): Int!
    deleteChatNotificationsByConversation(conversation: String!): Int!
    markAllChatNotificationsAsRead: Int!
    markChatNotificationsAsRead(notifications: [ID]!): Int!
    markChatNotificationsAsUnread(notifications: [ID]!): Int!
    markChatNotificationsAsViewed(notifications: [ID]!): Int!
  }
`;

const MOST = 1000;
/**
 * A missing limit becomes `usual`, and any other is brought into 1 to 1000: 0 gives 1, 5000 gives
 * 1000.
 */
const within = (limit: number | null | undefined, usual = MOST) => Math.min(Math.max(limit ?? usual, 1), MOST);

type Range = { conversationID: string; limit: number; after?: number | null; before?: number | null };
type Ids = { notifications: (string | null)[] };

export function notificationFields(notifications: Notifications) {
  // Makes one resolver for each pair of mark and value. The schema allows nulls inside the list,
  // so they are taken out before the cut and use up none of the 1000 places; ids beyond those are
  // left unchanged.
  const marker =
    (mark: 'is_read' | 'is_viewed', value: boolean) =>
    ({ notifications: ids }: Ids, { caller }: GraphQLRequest) =>
      notifications.mark(caller.userId, ids.filter((id) => id !== null).slice(0, MOST), mark, value);
  return {
    GetChatNotification: ({ id }: { id: string }, { caller }: GraphQLRequest) => notifications.one(caller.userId, id),
    ChatNotifications({ input }: { input: { page?: number | null; limit?: number | null } }, { caller }: GraphQLRequest) {
      const limit = within(input.limit, 50);
      const page = Math.max(input.page ?? 1, 1);
      // With a count of 120 and a limit of 50 there are 3 pages: page 2 skips 50 and has a next
      // one, page 3 skips 100 and has none. A count of 0 gives 0 pages, and page 1 then has no
      // next one either.
      const totalPages = Math.ceil(notifications.count(caller.userId) / limit);
      const found = notifications.page(caller.userId, limit, (page - 1) * limit);
      return { edges: found.map((node) => ({ cursor: node._id, node })), pageInfo: { hasNextPage: page < totalPages, totalPages } };
    },
    // GraphQL hands on an explicit null as null and leaves out what was not sent; `??` turns both
    // into undefined.
    GetChatNotificationsByConversation: ({ conversationID, limit, before }: Range, { caller }: GraphQLRequest) =>
      notifications.before(caller.userId, conversationID, within(limit), before ?? undefined),
    GetSilentNotificationsByConversation: ({ conversationID, after, before }: Range, { caller }: GraphQLRequest) =>
      notifications.silent(caller.userId, conversationID, after ?? undefined, before ?? undefined),
    GetUnreadChatNotifications: ({ limit }: Range, { caller }: GraphQLRequest) => notifications.unread(caller.userId, within(limit)),
    // A conversation named twice is answered once, and one with nothing unread is left out. Asking
    // for a, b and a, with unread ones in b alone, gives a single entry.
    GetUnreadChatNotificationsByConversations: ({ conversationIDs }: { conversationIDs: string[] }, { caller }: GraphQLRequest) =>
      [...new Set(conversationIDs)].flatMap((conversationID) => {
        const unread = notifications.unreadIn(caller.userId, conversationID);
        return unread.length ? [{ conversationID, unreadCount: unread.length, notifications: unread }] : [];
      }),
    // The -1 goes straight to `unread`, since `within` would raise it to 1.
    GetUnreadChatNotificationsCount: (_: object, { caller }: GraphQLRequest) => notifications.unread(caller.userId, -1).length,

    // Deleting sets a mark like the others, through the same call, so its answer is the same kind
    // of number.
    deleteChatNotification: ({ notification }: { notification: string }, { caller }: GraphQLRequest) =>
      notifications.mark(caller.userId, [notification], 'is_deleted', true),
    deleteChatNotificationsByConversation: ({ conversation }: { conversation: string }, { caller }: GraphQLRequest) =>
      notifications.clear(caller.userId, conversation),
    // The unread ids are collected first and then marked by id, without the cut to 1000 that
    // `marker` makes.
    markAllChatNotificationsAsRead: (_: object, { caller }: GraphQLRequest) =>
      notifications.mark(
        caller.userId,
        notifications.unread(caller.userId, -1).map(({ _id }) => _id),
        'is_read',
        true,
      ),
    markChatNotificationsAsRead: marker('is_read', true),
    markChatNotificationsAsUnread: marker('is_read', false),
    markChatNotificationsAsViewed: marker('is_viewed', true),
  };
}
