/*
 * Runs the thread screen in a real browser, on a real navigation stack and a local database. One
 * group with a parent message, two replies and an unrelated message is seeded once, and the tests
 * only read it. Each test mounts its own stack through `open`, either directly on a thread or on a
 * message that links to one.
 */
import { NavigationContainer } from '@react-navigation/native';
import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { useEffect, useState } from 'react';
import { Text } from 'react-native';
import { beforeAll, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { ChatMessage } from '@/chat/chat-message';
import { MessageRepository } from '@/data/messages/message-repository';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import MessageBox from '@/features/message/box/MessageBox';
import { navigationRef } from '@/navigation/navigation-ref';
import { screenKit } from '../../../test/screen-kit';
import { ThreadScreen } from './ThreadScreen';

const { db, powerSync } = getPowerSyncInstance();
const Stack = createNativeStackNavigator();

const Home = () => <Text>Home</Text>;

/**
 * Renders nothing until the message is read. A `null` from the repository becomes `undefined`,
 * which the state type asks for.
 */
function Conversation() {
  const [message, setMessage] = useState<ChatMessage>();
  useEffect(() => {
    void new MessageRepository(db, powerSync).getMessage('parent').then((found) => setMessage(found ?? undefined));
  }, []);
  return message && <MessageBox message={message} />;
}

/**
 * With a thread id the stack starts as home and then thread, so there is a screen to go back to.
 * Without one it starts on home alone, which then shows the parent message instead of the plain
 * text.
 */
const open = (threadId?: string, userId?: string) =>
  render(
    <NavigationContainer
      ref={navigationRef}
      initialState={{
        routes: [{ name: 'home' }, ...(threadId ? [{ name: 'thread', params: { conversationId: 'hike', threadId } }] : [])],
      }}
    >
      <Stack.Navigator screenOptions={{ headerShown: false }}>
        <Stack.Screen name="home" component={threadId ? Home : Conversation} />
        <Stack.Screen name="thread" component={ThreadScreen} />
      </Stack.Navigator>
    </NavigationContainer>,
    screenKit(userId),
  );

beforeAll(async () => {
  await powerSync.init();
  // Writes straight to PowerSync's own data tables, past the views whose triggers would queue an
  // upload. The table is put into the string because SQL takes no placeholder for a name. OR
  // REPLACE lets the seed run again over a database that was kept.
  const row = (table: string, id: string, data: object) =>
    powerSync.execute(`INSERT OR REPLACE INTO ps_data__${table}(id, data) VALUES (?, ?)`, [id, JSON.stringify(data)]);
  await row('conversations', 'hike', { type: 'group', name: 'Hike', is_encrypted: 1 });
  for (const [user_id, user_alias] of Object.entries({ me: 'Ola', mara: 'Mara' }))
    await row('conversation_participants', `hike-${user_id}`, { conversation_id: 'hike', user_id, user_alias, status: 'active' });
  // Minutes set the order: 'second' lies 3 × 60,000 = 180,000 ms after 'parent'. `more` is spread
  // last, so 'first' can replace the sender.
  const message = (id: string, minute: number, more: object) => {
    const at = new Date(1_760_000_000_000 + minute * 60_000).toISOString();
    return { id, conversationId: 'hike', senderId: 'mara', status: 'sent' as const, createdAt: at, updatedAt: at, ...more };
  };
  // The thread is opened by 't', while the replies point to the message id 'parent'. 'apart'
  // points to nothing and so must not turn up in the thread.
  await new MessageRepository(db, powerSync).upsertMany([
    message('parent', 0, { content: 'Who brings the map?', threadInfo: { threadID: 't', replyCount: 2 } }),
    message('first', 1, { content: 'I do', senderId: 'me', replyToMessageId: 'parent' }),
    message('apart', 2, { content: 'Rain on Sunday' }),
    message('second', 3, { content: 'Thanks!', replyToMessageId: 'parent' }),
  ]);
});

it('a thread stands without a connection, newest reply lowest, above what it is about', async () => {
  await open('t', 'me');
  await expect.element(page.getByRole('heading', { name: 'Thread in Hike' })).toBeVisible();
  // Tops such as 100, 160 and 240 equal their sorted copy, so the texts stand in the order of this
  // array. The comparison is numeric because a plain `sort` would put 1000 before 200.
  const tops = ['I do', 'Thanks!', 'Who brings the map?'].map((text) => page.getByText(text).element().getBoundingClientRect().top);
  expect(tops).toEqual([...tops].sort((a, b) => a - b));
  expect(page.getByText('Rain on Sunday').elements()).toEqual([]);
  await page.getByRole('button', { name: 'Back' }).click();
  await expect.element(page.getByText('Home')).toBeVisible();
});

it('a message leads to the replies that hang off it', async () => {
  await open(undefined, 'me');
  await page.getByRole('link', { name: 'Thread' }).click();
  await expect.element(page.getByRole('heading', { name: 'Thread in Hike' })).toBeVisible();
  await expect.element(page.getByText('Thanks!')).toBeVisible();
});

// Each case breaks one thing: the first has a user but no such thread, the second an existing
// thread but no user.
it.each([
  ['a message that isn’t there', 'unknown', 'me'],
  ['nobody who is signed in', 't', undefined],
])('with %s the screen leaves by itself', async (_, threadId, userId) => {
  await open(threadId, userId);
  await expect.element(page.getByText('Home')).toBeVisible();
  // Home draws no heading, so one found here would belong to a thread screen that is still there.
  expect(page.getByRole('heading').elements()).toEqual([]);
});
