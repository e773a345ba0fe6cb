/*
 * Draws the conversation hooks in a browser with the app's own providers and a real local
 * database, while requests to the server are mocked. Tests write rows straight into the tables
 * behind the database's views and wait for the screen to follow. The query cache and the mocks are
 * reset between tests, but the rows stay, so each test works with ids of its own.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { memo, type ReactNode, useEffect } from 'react';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { getConversationName } from '@/chat/people-names';
import { ChatStoreProvider, useSetUser } from '@/chat/store/chat-store';
import type { UserData } from '@/chat/user-data';
import { useConversationMediaQuery } from '@/data/conversations/conversation-queries';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { type ConversationWithNotifications, useConversationsWithNotifications } from '@/features/home/home-conversations';
import { PowerSyncProvider } from '@/sync/sync-provider';
import { queryClient } from '../query-client';
import { apiClient } from '../requests/api-client';
import { useConversationQuery, useUpdateConversation, useUpdateParticipantStatus } from './server-conversation';

const { powerSync } = getPowerSyncInstance();

/** Rows as the sync stream writes them. */
const stream = (table: string, rows: [id: string, row: object][]) =>
  powerSync.executeBatch(
    `INSERT OR REPLACE INTO ps_data__${table}(id, data) VALUES (?, ?)`,
    rows.map(([id, row]) => [id, JSON.stringify(row)]),
  );

/**
 * Signs a person in for the screen below. The id "me" is what the participant rows refer to, and
 * the effect sets it only after the first draw, so screens have to cope with nobody being signed
 * in at first.
 */
function Mara({ children }: { children: ReactNode }) {
  const setUser = useSetUser();
  useEffect(() => setUser({ id: 'me' } as UserData & { id: string }), [setUser]);
  return children;
}
/**
 * The signing-in sits inside the chat store's provider because it writes to that store.
 */
const open = (screen: ReactNode) =>
  render(
    <QueryClientProvider client={queryClient}>
      <ChatStoreProvider>
        <PowerSyncProvider>
          <Mara>{screen}</Mara>
        </PowerSyncProvider>
      </ChatStoreProvider>
    </QueryClientProvider>,
  );

beforeAll(() => powerSync.init());
// The client is shared by the whole file, and a copy cached by one test would otherwise answer the
// next.
beforeEach(() => queryClient.clear());
afterEach(() => vi.restoreAllMocks());

it('shows the server’s copy of a conversation until the device has its own, whatever becomes of the request', async () => {
  const get = vi
    .spyOn(apiClient, 'get')
    .mockResolvedValue({ data: { id: 'c', type: 'group', name: 'From the server', participants: [] } } as never);
  // Shows the role only when there is one. The server's copy has no participants, so a role on the
  // screen proves that the device's rows were joined.
  function Screen({ id }: { id: string }) {
    const { data, isPending } = useConversationQuery(id);
    const [participant] = data?.participants ?? [];
    const role = participant?.conversationRole?.name;
    return <p>{isPending ? 'loading' : `${getConversationName(data, 'me') ?? 'none'}${role ? `, ${role}` : ''}`}</p>;
  }
  const screen = await open(<Screen id="c" />);
  await expect.element(screen.getByText('From the server')).toBeVisible();
  // From here on requests fail, which must neither hide the copy already shown nor keep the
  // device's rows from replacing it.
  get.mockRejectedValue(new Error('offline'));
  // The conversation's own row comes last. Until then the device has no such conversation, and
  // once it appears, the role and the participant are already there to be joined.
  await stream('conversation_roles', [['r', { conversation_id: 'c', name: 'Admin' }]]);
  await stream('conversation_participants', [['p', { conversation_id: 'c', user_id: 'me', role_id: 'r', status: 'active' }]]);
  await stream('conversations', [['c', { type: 'group', name: 'On the device' }]]);
  await expect.element(screen.getByText('On the device, Admin')).toBeVisible();
});

// No row with the id "new" or "own" is ever written, so the local update finds nothing to change
// and both hooks turn to the server.
it('a group that was just made is renamed and left though its rows are still to come', async () => {
  const group = (name: string) => ({ id: 'new', type: 'group', name, participants: [] });
  // This keeps answering with the old name, so the new one can reach the screen only through the
  // change and not by another fetch.
  vi.spyOn(apiClient, 'get').mockResolvedValue({ data: group('Quire') } as never);
  const put = vi.spyOn(apiClient, 'put').mockResolvedValue({ data: { data: group('Choir') } } as never);
  function Screen() {
    const { data } = useConversationQuery('new');
    const { mutate: update, isError } = useUpdateConversation();
    const { mutate: leave } = useUpdateParticipantStatus();
    return (
      <>
        <p>{isError ? 'refused' : data?.name}</p>
        <button type="button" onClick={() => update({ id: 'new', updates: { name: 'Choir' } })}>
          Save
        </button>
        <button type="button" onClick={() => leave({ participantId: 'own', status: 'left' })}>
          Leave
        </button>
      </>
    );
  }
  const screen = await open(<Screen />);
  await expect.element(screen.getByText('Quire')).toBeVisible();
  await screen.getByText('Save').click();
  await expect.element(screen.getByText('Choir')).toBeVisible();
  await screen.getByText('Leave').click();
  // Leaving has no visible effect here, so the request itself is checked: the path ends in the
  // participant's id and the body holds only the status.
  await expect.poll(() => put.mock.lastCall).toEqual([expect.stringMatching(/participants\/own$/), { status: 'left' }]);
  // The request function only logs a failure and returns nothing. The hook has to turn that into
  // an error, or the person would take the change for saved.
  put.mockRejectedValue(new Error('offline'));
  await screen.getByText('Save').click();
  await expect.element(screen.getByText('refused')).toBeVisible();
});

// Guards the cost of a change: list items whose conversation stayed the same must remain the same
// objects, or all 1,000 rows would be drawn for one message.
it('a new message in one of 1,000 conversations draws one row', async () => {
  // Adding 1000 keeps the fraction at four digits, so that the times sort as text in the order of
  // the numbers: 5 gives 1005 and 999 gives 1999.
  const conversation = (n: number, name = `Chat ${n}`) => ({ type: 'group', name, updated_at: `2026-01-01T00:00:00.${1000 + n}Z` });
  const numbers = Array.from({ length: 1000 }, (_, n) => n);
  await stream(
    'conversations',
    numbers.map((n) => [`c${n}`, conversation(n)]),
  );
  // Three people in each conversation make 3,000 rows, with the number in the id to keep them
  // apart.
  await stream(
    'conversation_participants',
    numbers.flatMap((n) =>
      ['me', 'bo', 'ada'].map((user): [string, object] => [`${user}${n}`, { conversation_id: `c${n}`, user_id: user, status: 'active' }]),
    ),
  );
  let drawn = 0;
  // memo skips a row whose item is the identical object, so the counter rises only for items that
  // were built anew or drawn for the first time.
  const Row = memo(({ item }: { item: ConversationWithNotifications }) => {
    drawn++;
    return <li>{item.name}</li>;
  });
  function List() {
    const { conversationsWithNotifications: items } = useConversationsWithNotifications();
    return (
      <ul style={{ overflow: 'auto' }}>
        {items.map((item) => (
          <Row key={item.id} item={item} />
        ))}
      </ul>
    );
  }
  const screen = await open(<List />);
  await expect.element(screen.getByText('Chat 999')).toBeInTheDocument();
  // The first drawing of the list is not what is measured, so counting starts again once the last
  // conversation is on the screen.
  drawn = 0;
  await stream('conversations', [['c500', { ...conversation(500, 'Chat with news'), updated_at: '2026-01-02' }]]);
  await expect.element(screen.getByText('Chat with news')).toBeInTheDocument();
  // Only the item of c500 may have been replaced; a second count would mean that another item lost
  // its identity or this one was drawn twice.
  expect(drawn).toBe(1);
});

it('an album on the edge of two pages loses no picture, and at once the one that is taken back', async () => {
  // All seven pictures have the same time, so time alone can't say where a page ends. Without a
  // second criterion a picture at the edge could be skipped or come twice.
  const album = Array.from({ length: 7 }, (_, n) => [
    `a${n}`,
    { conversation_id: 'album', type: 'image/png', name: 'x', size: 1, created_at: '2026-01-01' },
  ]);
  await powerSync.executeBatch(
    'INSERT OR REPLACE INTO ps_data_local__message_media(id, data) VALUES (?, ?)',
    album.map(([id, row]) => [id, JSON.stringify(row)]),
  );
  function Pictures() {
    const { data, hasNextPage, fetchNextPage } = useConversationMediaQuery({ conversationId: 'album', limit: 3, mediaTypes: ['image'] });
    // The button compares distinct ids with all ids: a picture that came twice would read "7 of
    // 8", a lost one "6 of 6".
    const ids = data?.pages.flat().map(({ id }) => id) ?? [];
    return (
      <button type="button" onClick={() => fetchNextPage()}>
        {hasNextPage ? 'more' : `${new Set(ids).size} of ${ids.length}`}
      </button>
    );
  }
  const screen = await open(<Pictures />);
  // With three to a page the seven pictures make pages of 3, 3 and 1, so two clicks load the rest.
  for (let page = 0; page < 2; page++) {
    await expect.element(screen.getByText('more')).toBeVisible();
    await screen.getByText('more').click();
  }
  await expect.element(screen.getByText('7 of 7')).toBeVisible();
  // The fourth picture lies in a page that is already loaded. It has to vanish without another
  // click, and the pages must close up without losing or repeating a neighbour.
  await powerSync.execute("DELETE FROM message_media WHERE id = 'a3'");
  await expect.element(screen.getByText('6 of 6')).toBeVisible();
});
