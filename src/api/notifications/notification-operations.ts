/*
 * Builds React Query hooks for the notification service, each from a GraphQL document. The fetcher
 * behind a hook sends the document and, for queries, passes the answer through a read function, so
 * that screens get lists of notices even when the service sends something else; mutation answers
 * pass unchecked. Hooks carry their fetcher, and query hooks their getKey, as properties, so that
 * code outside a component can send the same requests and reach the same cache entries. The
 * variables in the types have to bear the names that the documents declare.
 */
import {
  type QueryKey,
  type UseInfiniteQueryOptions,
  type UseMutationOptions,
  type UseQueryOptions,
  useInfiniteQuery,
  useMutation,
  useQuery,
} from '@tanstack/react-query';
import { isRecord } from '@/platform/basics/is-record';
import type { GraphQLClient } from '../requests/graphql-client';
import { type InAppNotification, readNotices } from './notifications-store';

/** A notification as the service keeps it. */
export type ChatNotification = InAppNotification & { _id: string; conversationID: string };
export type UnreadNotifications = { conversationID: string; unreadCount: number; notifications: InAppNotification[] };

export const SHORT = `_id userID conversationID senderID senderName senderAvatar messageContent messageType messageTimestamp
    notificationType notificationLevel isRead isViewed createdAt url`;
const rest = `senderName senderAvatar conversationName conversationAvatar isGroupChat messageContent messageType messageTimestamp
    notificationType notificationLevel isRead isViewed createdAt updatedAt url`;
export const WITHOUT_MESSAGE = `_id userID conversationID senderID ${rest}`;
/**
 * Carries messageID, by which an unread notice is found again when its message goes; SHORT and
 * WITHOUT_MESSAGE leave it out.
 */
const FULL = `_id userID conversationID senderID messageID ${rest}`;

export const GetSilentNotificationsByConversationDocument = `query GetSilentNotificationsByConversation(
  $conversationID: String!, $after: Int, $before: Int
) {
  GetSilentNotificationsByConversation(conversationID: $conversationID, after: $after, before: $before) { ${SHORT} }
}`;
export const GetUnreadChatNotificationsDocument = `query GetUnreadChatNotifications($limit: Int!) {
  GetUnreadChatNotifications(limit: $limit) { ${FULL} }
}`;
export const GetUnreadChatNotificationsByConversationsDocument = `query GetUnreadChatNotificationsByConversations(
  $conversationIDs: [String!]!
) {
  GetUnreadChatNotificationsByConversations(conversationIDs: $conversationIDs) { conversationID unreadCount notifications { ${FULL} } }
}`;
export const DeleteChatNotificationsByConversationDocument = `mutation DeleteChatNotificationsByConversation($conversation: String!) {
  deleteChatNotificationsByConversation(conversation: $conversation)
}`;
/**
 * Answers with a count: one known id and one unknown id give 1.
 */
export const MarkChatNotificationsAsReadDocument = `mutation MarkChatNotificationsAsRead($notifications: [ID]!) {
  markChatNotificationsAsRead(notifications: $notifications)
}`;

type Headers = Record<string, string>;

/** Makes of an answer what it should be, whatever it is. */
type Read<Data> = (answer: { [Name in keyof Data]?: unknown }) => Data;

/**
 * Binds in three steps: the document with its reader, then client, variables and headers, then a
 * function without parameters that sends the request when called. React Query can take that last
 * one as it is. Without a reader the answer is merely cast to Data.
 */
const fetcherOf =
  <Data, Variables extends object | undefined>(document: string, read: Read<Data> = (answer) => answer as Data) =>
  (client: GraphQLClient, variables?: Variables, headers?: Headers) =>
  async () =>
    read(await client.request(document, variables, headers));

/** The hook that reads once, and the one that reads page by page. What the caller's options say holds. */
export function queryHooks<Data, Variables extends object | undefined>(name: string, document: string, read?: Read<Data>) {
  // Without variables the key is just [operation]. React Query matches keys by their beginning, so
  // this short key also reaches [operation, { limit: 9 }] and entries with other variables. The
  // pages' keys begin with another string and stay out of such a match, as their data has another
  // shape.
  const keyOf =
    (operation: string) =>
    (variables?: Variables): QueryKey =>
      variables === undefined ? [operation] : [operation, variables];
  const fetcher = fetcherOf<Data, Variables>(document, read);
  const getKey = keyOf(name);
  const getPagesKey = keyOf(`${name}.infinite`);

  const useOperation = (client: GraphQLClient, variables?: Variables, options?: Partial<UseQueryOptions<Data>>, headers?: Headers) =>
    useQuery<Data>({ queryKey: getKey(variables), queryFn: fetcher(client, variables, headers), ...options });
  // The queryKey stands after the spread options, so that an undefined one among them still falls
  // back to the default key.
  const usePages = (
    client: GraphQLClient,
    variables: Variables | undefined,
    options: Omit<UseInfiniteQueryOptions<Data>, 'queryKey'> & { queryKey?: QueryKey },
    headers?: Headers,
  ) =>
    useInfiniteQuery<Data>({
      // What the page brings goes over the common variables: { limit: 5 } with a pageParam of {
      // limit: 9 } sends 9. An undefined pageParam changes nothing.
      queryFn: ({ pageParam }) => fetcher(client, { ...variables, ...(pageParam as object | undefined) } as Variables, headers)(),
      ...options,
      queryKey: options.queryKey ?? getPagesKey(variables),
    });
  return [Object.assign(useOperation, { getKey, fetcher }), Object.assign(usePages, { getKey: getPagesKey })] as const;
}

export function mutationHook<Data, Variables extends object | undefined>(name: string, document: string) {
  const fetcher = fetcherOf<Data, Variables>(document);
  const useOperation = (client: GraphQLClient, options?: UseMutationOptions<Data, Error, Variables>, headers?: Headers) =>
    useMutation<Data, Error, Variables>({
      mutationKey: [name],
      // The variables arrive with the call of mutate, so the fetcher is bound and run here in one
      // go.
      mutationFn: (variables) => fetcher(client, variables, headers)(),
      ...options,
    });
  return Object.assign(useOperation, { fetcher });
}

/**
 * Anything but an array becomes an empty list, and entries that aren't records are dropped. A
 * count sent as '3' becomes 3.
 */
const readUnread = (told: unknown): UnreadNotifications[] =>
  (Array.isArray(told) ? told.filter(isRecord) : []).map(({ conversationID, unreadCount, notifications }) => ({
    conversationID: String(conversationID),
    unreadCount: Number(unreadCount),
    notifications: readNotices(notifications),
  }));

export type Ids = { notifications: string[] };

/** @public */
export const [useGetSilentNotificationsByConversationQuery, useInfiniteGetSilentNotificationsByConversationQuery] = queryHooks<
  { GetSilentNotificationsByConversation: InAppNotification[] },
  { conversationID: string; after?: number; before?: number }
>('GetSilentNotificationsByConversation', GetSilentNotificationsByConversationDocument, (answer) => ({
  GetSilentNotificationsByConversation: readNotices(answer.GetSilentNotificationsByConversation),
}));
/** @public */
export const [useGetUnreadChatNotificationsQuery, useInfiniteGetUnreadChatNotificationsQuery] = queryHooks<
  { GetUnreadChatNotifications: InAppNotification[] },
  { limit: number }
>('GetUnreadChatNotifications', GetUnreadChatNotificationsDocument, (answer) => ({
  GetUnreadChatNotifications: readNotices(answer.GetUnreadChatNotifications),
}));
/** @public */
export const [useGetUnreadChatNotificationsByConversationsQuery, useInfiniteGetUnreadChatNotificationsByConversationsQuery] = queryHooks<
  { GetUnreadChatNotificationsByConversations: UnreadNotifications[] },
  { conversationIDs: string[] }
>('GetUnreadChatNotificationsByConversations', GetUnreadChatNotificationsByConversationsDocument, (answer) => ({
  GetUnreadChatNotificationsByConversations: readUnread(answer.GetUnreadChatNotificationsByConversations),
}));

/**
 * The variable is conversation here, not conversationID as in the queries, because the document
 * declares $conversation.
 */
export const useDeleteChatNotificationsByConversationMutation = mutationHook<unknown, { conversation: string }>(
  'DeleteChatNotificationsByConversation',
  DeleteChatNotificationsByConversationDocument,
);
export const useMarkChatNotificationsAsReadMutation = mutationHook<unknown, Ids>(
  'MarkChatNotificationsAsRead',
  MarkChatNotificationsAsReadDocument,
);
