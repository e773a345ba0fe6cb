/*
 * Checks the notification operations, the store and the marking as read against a server started
 * for the run, with two chatting devices, Mara's and Jonas's, in one direct conversation. The
 * tests share that conversation, the store and the feature flags, and their order matters: the
 * second counts on the four messages that the first has written. Where an answer has to be
 * malformed or a session has to end, apiClient.post is mocked, so that the client code above it
 * still runs but the server isn't asked.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { findUnread, setReadUntil, unreadCounts } from '@/data/conversations/unread';
import { events } from '@/platform/basics/events';
import { features } from '@/platform/basics/features';
import { settings } from '@/platform/basics/settings';
import { alerts } from '@/platform/system/alerts';
import { type RunningServer, startServer } from '../../../server/start';
import { request } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { queryClient } from '../query-client';
import { apiClient, SessionOver } from '../requests/api-client';
import { graphqlNotificationClient } from '../requests/graphql-client';
import { saveAuthToken } from '../session/auth-token';
import { clearNotices, fetchNotices } from './conversation-notices';
import * as further from './further-operations';
import * as used from './notification-operations';
import { keepNotices, useNotificationsStore } from './notifications-store';
import { forgetNotificationsOf, markNotificationsAsRead } from './unread-notifications';

/**
 * Both modules in one object, so that a step can name an operation without regard to where it is
 * defined.
 */
const operations = { ...used, ...further };

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let chat: string;

// The settings have to point at the server before the devices are made and go online. The
// conversation needs Jonas's id and Mara's token, so it comes after both devices.
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  Object.assign(settings, { serverUrl: server.url, graphqlUrl: `${server.url}/graphql` });
  Object.assign(features, { notificationService: true });
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  const { userToken } = mara.store.getState();
  chat = (await request(server, 'POST', '/api/conversations', { type: 'direct', participants: [jonas.userId] }, userToken)).body.id;
  for (const device of [mara, jonas]) {
    device.goOnline();
    await vi.waitFor(() => expect(device.connection.getState().isConnected).toBe(true), 5000);
  }
});
// The devices close first, while the server they are connected to is still there.
afterAll(async () => {
  for (const device of [mara, jonas]) await device.close();
  await server.close();
});
// Some tests end the session, so a token is saved anew before each one, and before each row of a
// table.
beforeEach(async () => {
  await saveAuthToken('of who has signed in again');
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

/** What an operation answers to Jonas. */
const ask = (hook: { fetcher: unknown }, variables?: object) =>
  jonas.on(() =>
    (hook.fetcher as typeof operations.useGetUnreadChatNotificationsQuery.fetcher)(graphqlNotificationClient, variables as never)(),
  );

/**
 * What the service counts as unread for Jonas in the chat. A conversation that isn't in the answer
 * counts as 0.
 */
async function told() {
  const answer = await ask(operations.useGetUnreadChatNotificationsByConversationsQuery, { conversationIDs: [chat] });
  const list = (answer as never as { GetUnreadChatNotificationsByConversations: used.UnreadNotifications[] })
    .GetUnreadChatNotificationsByConversations;
  return list[0]?.unreadCount ?? 0;
}
/**
 * The same count from the database on Jonas's device, where a conversation without a row counts as
 * 0 too.
 */
const stored = async () => (await unreadCounts(jonas.powerSync, jonas.userId).execute()).find(({ id }) => id === chat)?.count ?? 0;
/**
 * Changes reach the service and the device at different times, so both are asked afresh in each
 * attempt until they agree on the count.
 */
const bothSay = (count: number) => vi.waitFor(async () => expect([await told(), await stored()]).toEqual([count, count]), 10_000);

it('the service and the device count the same, whoever reads and wherever', async () => {
  const close = mara.openConversation(chat);
  // Mara writes only once her topic is joined; before that there is no line for the messages to go
  // over.
  await vi.waitFor(() => expect(mara.topic(chat)?.isJoined()).toBe(true));
  for (const text of ['one', 'two', 'three']) expect((await mara.write(chat, jonas.userId, text)).reply?.status).toBe('ok');
  await bothSay(3);
  const unread = await findUnread(jonas.powerSync, jonas.userId, chat);
  // Reading is recorded on the device alone, up to the time of the last unread message. The
  // service has to learn of it by itself for both counts to reach 0.
  await setReadUntil(jonas.powerSync, jonas.userId, chat, unread?.last.createdAt ?? '');
  await bothSay(0);
  await mara.write(chat, jonas.userId, 'four');
  // One and not four: the first three messages stay read when another comes.
  await bothSay(1);
  close();
});

it('the service answers each operation, to each person about their own alone', async () => {
  // The service names a notification after its message, with ':notification' added. This is the
  // one for 'four', the only message still unread.
  const one = { id: `${(await jonas.device.messages.getMessagesByConversation(chat, 1))[0]?.id}:notification` };
  // The unknown id must neither fail the request nor be counted, which is why marking these two
  // answers 1.
  const notifications = [one.id, 'unknown'];
  // Each step builds on the state that the earlier ones left. Four notifications at 3 a page make
  // 2 pages. After being marked as read and then as unread, one is unread again, so marking all
  // answers 1. Deleting that one leaves 3 for the last step.
  const steps: [{ fetcher: unknown }, object | undefined, unknown][] = [
    [operations.useGetChatNotificationQuery, one, { GetChatNotification: { _id: one.id, senderID: mara.userId, isRead: false } }],
    [
      operations.useGetChatNotificationsQuery,
      { input: { limit: 3 } },
      { ChatNotifications: { pageInfo: { hasNextPage: true, totalPages: 2 } } },
    ],
    [
      operations.useGetChatNotificationsByConversationQuery,
      { conversationID: chat, limit: 1 },
      { GetChatNotificationsByConversation: [{ _id: one.id }] },
    ],
    [operations.useGetSilentNotificationsByConversationQuery, { conversationID: chat }, { GetSilentNotificationsByConversation: [] }],
    [operations.useGetUnreadChatNotificationsQuery, { limit: 9 }, { GetUnreadChatNotifications: [{ _id: one.id, conversationID: chat }] }],
    [operations.useMarkChatNotificationsAsViewedMutation, { notifications }, { markChatNotificationsAsViewed: 1 }],
    [operations.useMarkChatNotificationsAsReadMutation, { notifications }, { markChatNotificationsAsRead: 1 }],
    [operations.useGetUnreadChatNotificationsCountQuery, undefined, { GetUnreadChatNotificationsCount: 0 }],
    [operations.useMarkChatNotificationsAsUnreadMutation, { notifications }, { markChatNotificationsAsUnread: 1 }],
    [operations.useMarkAllChatNotificationsAsReadMutation, undefined, { markAllChatNotificationsAsRead: 1 }],
    [operations.useDeleteChatNotificationMutation, { notification: one.id }, { deleteChatNotification: 1 }],
    [operations.useGetChatNotificationQuery, one, { GetChatNotification: null }],
    [operations.useDeleteChatNotificationsByConversationMutation, { conversation: chat }, { deleteChatNotificationsByConversation: 3 }],
  ];
  // Asked one after another, as the order counts. toMatchObject ignores further fields, but a list
  // must have exactly the expected length, so [{ _id }] also says that there is just one.
  for (const [hook, variables, answer] of steps) expect(await ask(hook, variables)).toMatchObject(answer as object);
  const others = operations.useGetChatNotificationsQuery.fetcher(graphqlNotificationClient, { input: {} });
  // Mara wrote all the messages, so none of the notifications is hers, and those of Jonas must not
  // show up here.
  expect((await mara.on(others)).ChatNotifications.edges).toEqual([]);
});

it.each([true, false])(
  'whoever clears a chat puts away the lines between its messages, also after a tunnel (service: %s)',
  async (service) => {
    // With the flag off, the lines between messages are fetched and cleared by way of the app's
    // own server.
    Object.assign(features, { notificationService: service });
    const lines = () => useNotificationsStore.getState().notifications.filter((notice) => notice.notificationType === 'MESSAGE_PINNED');
    useNotificationsStore.getState().clearNotifications();
    await mara.on(() => mara.service.sendMessage({ conversationId: chat, content: 'the address', type: 'text' }));
    const [message] = await mara.device.messages.getMessagesByConversation(chat, 1);
    await mara.on(() => mara.service.pinMessage(message?.id ?? ''));
    const read = () => jonas.on(() => fetchNotices(chat));
    // The pin takes a while to become a notice, so Jonas asks again until the line is there.
    await vi.waitFor(async () => {
      await read();
      expect(lines()).not.toEqual([]);
    }, 5000);
    const [kept] = lines();
    // The refusal has to hit the path that clearing uses in this mode, or the clearing would
    // simply succeed.
    server.controls.refuseChanges(503, { path: service ? '/graphql' : `/api/conversations/${chat}/notices` });
    await jonas.on(() => clearNotices(chat));
    // The line leaves the screen although the server has just refused the change.
    expect(lines()).toEqual([]);
    // Another device of his still shows them, until it asks again.
    useNotificationsStore.getState().setNotifications([kept as never]);
    // The line was put back into the store by hand. Asking again must take it out, which also
    // shows that the refused clearing wasn't forgotten.
    await read();
    expect(lines()).toEqual([]);
    // Later tests need the service: without it, markNotificationsAsRead returns before it sends
    // anything, and nothing could be refused.
    Object.assign(features, { notificationService: true });
  },
);

it('whatever the service answers, screens get notices and nothing else', async () => {
  // Has the wrong kind of value in three fields: isRead is no boolean, senderName is no string,
  // and createdAt lies beyond the last date, 8.64e12. Those fields go, while the notice itself
  // stays with its messageTimestamp of 7.
  const notice = { _id: 'n', conversationID: chat, isRead: 'no', senderName: { first: 'Mara' }, createdAt: 1e300, messageTimestamp: 7 };
  // Both the id's beginning and the type are reserved for lines that the device makes itself, so
  // the service can't bring one in.
  const own = { _id: 'missing:m', conversationID: chat, notificationType: 'MESSAGE_LOST' };
  const list = [null, 'text', own, notice];
  const read = [{ _id: 'n', conversationID: chat, messageTimestamp: 7 }];
  const post = vi.spyOn(apiClient, 'post');
  for (const [hook, name, told, result] of [
    [operations.useGetUnreadChatNotificationsQuery, 'GetUnreadChatNotifications', list, read],
    [operations.useGetSilentNotificationsByConversationQuery, 'GetSilentNotificationsByConversation', null, []],
    [
      operations.useGetUnreadChatNotificationsByConversationsQuery,
      'GetUnreadChatNotificationsByConversations',
      [null, { conversationID: chat, unreadCount: 1, notifications: list }],
      [{ conversationID: chat, unreadCount: 1, notifications: read }],
    ],
  ] as const) {
    // The outer data is the body of the response, the inner one the data of the GraphQL answer.
    post.mockResolvedValueOnce({ status: 200, data: { data: { [name]: told } }, request: { headers: {} } } as never);
    expect(await ask(hook)).toEqual({ [name]: result });
  }
  post.mockRestore();
});

it('what was marked as read counts again when the service refuses it', async () => {
  const record = { _id: 'n', conversationID: chat, senderID: mara.userId, userID: jonas.userId, isRead: false };
  const { setNotifications, getUnreadCount } = useNotificationsStore.getState();
  setNotifications([record]);
  server.controls.refuseChanges(500, { path: '/graphql' });
  // Not awaited yet, so that the next line sees the store while the request is still under way:
  // the marking happens before the first await.
  const marking = jonas.on(() => markNotificationsAsRead(chat));
  expect(getUnreadCount(chat, jonas.userId)).toBe(0);
  await marking;
  // The refusal has turned the record back to unread, so it counts once more.
  expect(getUnreadCount(chat, jonas.userId)).toBe(1);
});

it('what was told of a message goes with it, and the lines between messages stay', () => {
  const notice = (messageID: string, notificationLevel = 'IN_APP') => ({
    _id: messageID,
    conversationID: 'c',
    messageID,
    notificationLevel,
  });
  // This key has variables, while the code under test uses the one without. The entry is reached
  // because its key begins the same way.
  const key = used.useGetUnreadChatNotificationsByConversationsQuery.getKey({ conversationIDs: ['c'] });
  const list = (...ids: string[]) => ({
    GetUnreadChatNotificationsByConversations: [
      { conversationID: 'c', unreadCount: ids.length, notifications: ids.map((id) => notice(id)) },
    ],
  });
  queryClient.setQueryData(key, list('gone', 'here'));
  // Two notices of the same message, which differ in their level: the silent one is a line between
  // messages and has to survive.
  useNotificationsStore.getState().setNotifications([notice('gone'), notice('gone', 'SILENT')] as never);
  forgetNotificationsOf(['gone']);
  // The count went from 2 to 1 along with the notice.
  expect(queryClient.getQueryData(key)).toEqual(list('here'));
  expect(useNotificationsStore.getState().notifications).toEqual([notice('gone', 'SILENT')]);
  forgetNotificationsOf(['here']);
  // A conversation with no notices left drops out of the list and doesn't stay with a count of 0.
  expect(queryClient.getQueryData(key)).toEqual({ GetUnreadChatNotificationsByConversations: [] });
});

it('a line between messages stands once, with all that is known of it, and only where it belongs', () => {
  const { setNotifications, getNotificationsByConversation } = useNotificationsStore.getState();
  setNotifications([]);
  keepNotices('c', [{ _id: '1', conversationID: 'c', byName: 'Mara' }]);
  // The same id comes again with another field, and both fields have to end up in one record. The
  // second notice belongs to another conversation and is dropped, though it came in the same
  // answer.
  keepNotices('c', [
    { _id: '1', conversationID: 'c', senderName: 'Bo' },
    { _id: '2', conversationID: 'elsewhere' },
  ]);
  expect(getNotificationsByConversation('c')).toEqual([{ _id: '1', conversationID: 'c', byName: 'Mara', senderName: 'Bo' }]);
  expect(getNotificationsByConversation('elsewhere')).toEqual([]);
});

it('a session that can’t be renewed ends with a word, though nothing was sent', async () => {
  const show = vi.spyOn(alerts, 'show').mockImplementation(() => {});
  // The rejection stands for a session that is over before there is any response, so no status or
  // error code can tell of it.
  const post = vi.spyOn(apiClient, 'post').mockRejectedValue(new SessionOver());
  const ended = vi.fn();
  const stop = events.on('token', ended);
  await expect(mara.on(() => graphqlNotificationClient.request('{ health }'))).rejects.toThrow('Please log in again.');
  expect(show.mock.calls).toEqual([['ERROR! Login Required.', 'ERRCODE: 401 Unauthorized']]);
  // A null on 'token' is how the rest of the app hears that nobody is signed in any more; it must
  // come once.
  expect(ended.mock.calls).toEqual([[null]]);
  stop();
  post.mockRestore();
  show.mockRestore();
});

// The columns are the case, the HTTP status, the codes of the errors, the alert texts and whether
// the person stays signed in. In the last row both errors are shown, and E0001 among them ends the
// session.
it.each([
  ['a passing refusal', 403, [], '', true],
  ['a fault of its own', 200, ['E0007'], 'ERRCODE: E0007 no', true],
  ['an old token', 200, ['E0002'], '', true],
  ['the end of the session', 200, ['E0007', 'E0001'], 'ERRCODE: E0007 no, ERRCODE: E0001 no', false],
])(
  'when the service answers with %s, the person hears of it, and stays signed in unless it is over',
  async (_, status, codes, texts, stays) => {
    const show = vi.spyOn(alerts, 'show').mockImplementation(() => {});
    const ended = vi.fn();
    const stop = events.on('token', ended);
    const errors = codes.map((code) => ({ message: 'no', extensions: { code } }));
    const post = vi.spyOn(apiClient, 'post').mockResolvedValue({ status, data: { errors }, request: { headers: {} } } as never);
    await expect(mara.on(() => graphqlNotificationClient.request('{ health }'))).rejects.toThrow();
    // The texts of all alerts in a row, so that an empty string means that none was shown.
    expect(show.mock.calls.map(([, message]) => message).join(', ')).toBe(texts);
    // The end of the session may come a little after the request has failed, so it is waited for.
    if (stays) expect(ended).not.toHaveBeenCalled();
    else await vi.waitFor(() => expect(ended).toHaveBeenCalledWith(null), 4000);
    stop();
    post.mockRestore();
    show.mockRestore();
  },
);
