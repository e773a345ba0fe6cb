/*
 * Opens the conversation screen in a browser on top of the device's database and the chat store,
 * and checks what a reader meets: where the list stands, what moves, what is said aloud and how
 * much is drawn again. A test first writes its rows with `conversation`, then calls `open`, which
 * renders the screen and sets `store`; after that it adds messages or jumps through the store and
 * measures the page. The database isn't emptied in between, so every test uses conversation ids of
 * its own.
 */
import { NavigationContainer } from '@react-navigation/native';
import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { queryClient } from '@/api/query-client';
import type { ChatMessage } from '@/chat/chat-message';
import { MOST_HELD } from '@/chat/message-window';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import { MessageRepository } from '@/data/messages/message-repository';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { showChange } from '@/device/shown-messages';
import { wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { screenKit } from '../../../test/screen-kit';
import { ConversationScreen } from './ConversationScreen';

const { db, powerSync } = getPowerSyncInstance();
const messagesRepo = new MessageRepository(db, powerSync);
const Stack = createNativeStackNavigator();
/**
 * Set by `open`. Helpers such as `held` read it when they are called, so they see the store of the
 * screen that was opened last.
 */
let store: ChatStoreApi;

const Nothing = () => null;
let leave: () => void;
let comeBack: () => void;
function Screens({ conversationId }: { conversationId: string }) {
  const [isOpen, setOpen] = useState(true);
  // `flushSync` has React finish the change before the call returns, so a test can look at the
  // store in its very next line.
  leave = () => flushSync(() => setOpen(false));
  comeBack = () => flushSync(() => setOpen(true));
  // A new key makes a new container, so the screen comes back with fresh navigation state and not
  // with what was left when it closed.
  return (
    <NavigationContainer key={String(isOpen)}>
      <Stack.Navigator screenOptions={{ headerShown: false }}>
        {isOpen && <Stack.Screen name="conversation" component={ConversationScreen} initialParams={{ conversationId }} />}
        <Stack.Screen name="home" component={Nothing} />
      </Stack.Navigator>
    </NavigationContainer>
  );
}

const open = (conversationId: string) => {
  const kit = screenKit('me');
  store = kit.store;
  return render(<Screens conversationId={conversationId} />, kit);
};

// Many are written at the same moment, as when a device catches up.
const time = (n: number) => new Date(1_760_000_000_000 + Math.floor(n / 50) * 3_600_000).toISOString();
/**
 * Every third message is the reader's own unless a sender is given, and every seventh is longer:
 * number 14 has six lines, the first two and four times "by a line". The padded number lets ids
 * sort as text in the order of writing, "00009" before "00010", which the times can't tell within
 * a block of fifty.
 */
const message = (conversationId: string, n: number, senderId = n % 3 ? 'mara' : 'me') => ({
  id: `${conversationId}-${String(n).padStart(5, '0')}`,
  conversationId,
  senderId,
  content: `Message ${n}${n % 7 ? '' : `\nwhich is longer than the others${'\nby a line'.repeat(n % 5)}`}`,
  status: 'sent' as const,
  createdAt: time(n),
  updatedAt: time(n),
});

/** A conversation as the device has it after years. */
async function conversation(id: string, count: number) {
  // Writes straight into the tables where PowerSync keeps synced rows, each an id with the rest as
  // JSON. That passes by the views whose triggers queue local changes for upload.
  const streamed = (table: string, row: object) =>
    powerSync.execute(`INSERT OR REPLACE INTO ps_data__${table}(id, data) VALUES (?, ?)`, [`${id}-${Math.random()}`, JSON.stringify(row)]);
  await powerSync.execute('INSERT OR REPLACE INTO ps_data__conversations(id, data) VALUES (?, ?)', [
    id,
    JSON.stringify({ type: 'direct' }),
  ]);
  // These rows get random ids, so a second call for the same conversation would add both people
  // again, while the conversation itself would be replaced.
  for (const [user_id, user_alias] of [
    ['me', 'Ola'],
    ['mara', 'Mara Lind'],
  ])
    await streamed('conversation_participants', { conversation_id: id, user_id, user_alias, status: 'active' });
  await messagesRepo.upsertMany(Array.from({ length: count }, (_, n) => message(id, n)));
}

// The database has to be ready before the first rows are written.
beforeAll(() => powerSync.init());
// The query client is shared by the tests, and answers that it still holds would otherwise reach
// the next one.
beforeEach(() => queryClient.clear());

const feed = () => page.getByRole('feed').element();
const frame = () => new Promise(requestAnimationFrame);
/**
 * How far the view is from the lower end: 5000 points of content, 800 of them visible and a
 * `scrollTop` of 4200 give 0.
 */
const fromNewest = () => feed().scrollHeight - feed().clientHeight - feed().scrollTop;
/**
 * Without a match this is NaN, which equals no number.
 */
const numberIn = (text?: string | null) => Number(/Message (\d+)/.exec(text ?? '')?.[1]);
const numberOf = (article: Element) => numberIn(article.getAttribute('aria-label'));
/**
 * The upper edge of each message that is in the page, by its number. Rows that the list hasn't
 * drawn are missing.
 */
const places = () => new Map([...feed().querySelectorAll('[role=article]')].map((one) => [numberOf(one), one.getBoundingClientRect().top]));
/**
 * Goes by the upper edge, so a tall message that begins above the feed doesn't count.
 */
const visible = () => {
  const { top, bottom } = feed().getBoundingClientRect();
  return [...places()].filter(([, y]) => y > top && y < bottom).map(([n]) => n);
};
const held = (id: string) => store.getState().messages[id]?.length ?? 0;

/** Which messages are touched in the page from now on. */
function watchChanges(list: Element) {
  const changed = new Set<number>();
  // A change may lie inside a message or in the row around it, so the search goes up first and
  // then down. A text node has no `closest` and starts from its parent.
  const numberAt = (node: Node) => {
    const row = node instanceof Element ? node : node.parentElement;
    const article = row?.closest('[role=article]') ?? row?.querySelector('[role=article]');
    if (article) changed.add(numberOf(article));
  };
  const observer = new MutationObserver((records) => {
    for (const { target } of records) numberAt(target);
  });
  observer.observe(list, { subtree: true, childList: true, attributes: true, characterData: true });
  // `disconnect` drops records that weren't delivered yet, so wait for something after the last
  // change before calling this.
  return () => {
    observer.disconnect();
    return [...changed];
  };
}

/** Reads on by so many points, and tells how far that moved what stays in view otherwise. */
async function read(by: number) {
  const before = places();
  // Has to be worked out before the scroll, and stops at the end of the feed: `read(-400)` at a
  // `scrollTop` of 150 can only move the rows down by 150.
  const expected = -Math.sign(by) * Math.min(Math.abs(by), by < 0 ? feed().scrollTop : fromNewest());
  feed().scrollTop += by;
  // As when a person scrolls: the page never moves without telling at once. Rows may come in at any time after that.
  feed().dispatchEvent(new Event('scroll'));
  // Two frames leave time for rows to come in and for the list to correct its position.
  await frame();
  await frame();
  const after = places();
  // Compares only messages that were there before and after. One that went from 100 to 503 where
  // 400 was expected gives 3, and 0 means that it was held exactly.
  return visible().flatMap((n) => (before.has(n) ? Math.round((after.get(n) ?? 0) - (before.get(n) ?? 0) - expected) : []));
}

// A message that turns out to go on a run moves by the space between runs.
const isHeld = (moved: number[]) => moved.every((distance) => Math.abs(distance) <= 10);

it('opens at the newest message; years of older ones come without moving what is read', async () => {
  await conversation('years', 330);
  const screen = await open('years');
  await expect.element(screen.getByText('Message 329')).toBeInViewport();
  await expect.poll(fromNewest).toBeLessThan(2);
  // The list holds on to the newest message while its first rows are measured.
  await new Promise((done) => setTimeout(done, 500));

  for (let step = 0; !visible().includes(2); step++) {
    expect(await read(-400), `step ${step}`).toSatisfy(isHeld);
    // Newer messages have to go while older ones come in, or the store would end up with all 330.
    expect(held('years')).toBeLessThanOrEqual(MOST_HELD + 60);
  }
  // A window end is set once the newest messages are no longer among those held.
  expect(store.getState().windowEnds.years).toBeTruthy();
});

it('who reads on from long ago is led to the newest message without a jump, and told of what comes in meanwhile', async () => {
  await conversation('later', 330);
  const screen = await open('later');
  await expect.element(screen.getByText('Message 329')).toBeInViewport();
  store.getState().setScrollToMessage(message('later', 60).id);
  await expect.poll(visible).toContain(60);
  // The jump has to be over before places are measured, or its own scrolling would count as
  // movement.
  await expect.poll(() => store.getState().scrollToMessage).toBe('');
  expect(store.getState().windowEnds.later).toBeTruthy();

  // What comes in meanwhile is counted, and doesn't stand below messages that are far older.
  const before = places();
  // The message and the count of unread ones reach the store by separate calls, so the test makes
  // both.
  store.getState().addMessage('later', message('later', 330, 'mara') as ChatMessage);
  store.getState().incrementUnreadWhileScrolledUp('later');
  await frame();
  // Compared exactly, keys included: message 330 mustn't be drawn at all, and no other may move by
  // a single point.
  expect(places()).toEqual(before);
  await expect.element(screen.getByRole('button', { name: 'Newest messages, 1 unread' })).toBeVisible();

  for (let step = 0; !visible().includes(329); step++) expect(await read(400), `step ${step}`).toSatisfy(isHeld);
  // The window reaches the newest message again, so it has no end any more.
  await expect.poll(() => store.getState().windowEnds.later).toBeNull();
});

it('leads to a message of long ago and back, and shows at once what its reader writes', async () => {
  await conversation('jumps', 300);
  const screen = await open('jumps');
  await expect.element(screen.getByText('Message 299')).toBeInViewport();
  // The one halfway down among those in view: of five it is the one at index 2.
  const middle = () => visible().at(visible().length >> 1);

  store.getState().setScrollToMessage(message('jumps', 40).id);
  await expect.poll(() => Math.abs((middle() ?? 0) - 40)).toBeLessThan(3);
  await expect.poll(() => store.getState().scrollToMessage).toBe('');
  await screen.getByRole('button', { name: 'Newest messages' }).click();
  await expect.element(screen.getByText('Message 299')).toBeInViewport();
  await expect.poll(fromNewest).toBeLessThan(2);

  store.getState().setScrollToMessage(message('jumps', 100).id);
  await expect.poll(() => Math.abs((middle() ?? 0) - 100)).toBeLessThan(3);
  await expect.poll(() => store.getState().scrollToMessage).toBe('');
  // Written to the database first and then shown, while the window still stands around message
  // 100. The reader's own message has to lead to the newest ones from there.
  store.getState().addMessage('jumps', { ...(await messagesRepo.createMessage({ ...message('jumps', 300, 'me'), status: 'sending' })) });
  await expect.element(screen.getByText('Message 300')).toBeInViewport();

  // Such as the one that is answered, and older than this device.
  const told: string[] = [];
  // Listens before the jump, so that the toast can't be missed.
  const stop = events.on('toast', (text) => told.push(text));
  store.getState().setScrollToMessage('elsewhere');
  await expect.poll(() => told).toEqual(["This message isn't on this device."]);
  stop();

  // Whoever comes back starts at the newest messages again, with nothing left of the last visit.
  store.getState().setScrollToMessage(message('jumps', 100).id);
  await expect.poll(() => Math.abs((middle() ?? 0) - 100)).toBeLessThan(3);
  // Gives the closing screen something to clear, besides the window that stands far back.
  store.getState().setMessageSearchResults([{ id: 'hit' }]);
  leave();
  // Checked without any waiting, so the clearing has to be part of closing the screen.
  expect(store.getState()).toMatchObject({
    scrollToMessage: null,
    messageSearchResults: null,
    messages: { jumps: [] },
    windowEnds: { jumps: null },
  });
});

it('what is read stays where it is while 100 messages come above and below it, and grow like pictures that are still to come', async () => {
  await conversation('storm', 200);
  const screen = await open('storm');
  await expect.element(screen.getByText('Message 199')).toBeInViewport();
  store.getState().setScrollToMessage(message('storm', 150).id);
  await expect.poll(visible).toContain(150);
  await expect.poll(() => store.getState().scrollToMessage).toBe('');
  await wait(500);
  // Hides the helper `read` within this test. Here it is the list of messages whose places mustn't
  // change.
  const read = visible();
  const before = places();
  // A message that has gone from the page gives NaN, which fails `isHeld`, so vanishing counts as
  // moving.
  const moved = () => read.map((n) => Math.round((places().get(n) ?? Number.NaN) - (before.get(n) ?? 0)));
  const grow = (n: number) =>
    store
      .getState()
      .setMessages('storm', (all) =>
        all.map((one) => (numberIn(one.content) === n ? { ...one, content: `Message ${n}${'\nPicture'.repeat(8)}` } : one)),
      );
  // Each round adds one message dated after all the others and one dated like 100 to 139, an hour
  // or more before 150 and so above it. Every third of the new ones and every fifth of the late
  // ones grows by eight lines. A frame is awaited only every tenth round, so many changes meet in
  // one.
  for (let n = 0; n < 50; n++) {
    store.getState().addMessage('storm', message('storm', 200 + n, 'mara') as ChatMessage);
    // Where a device catches up, some come in between.
    const late = { ...message('storm', 100 + (n % 40), 'mara'), id: `late-${n}`, content: `Message ${1000 + n}` };
    store.getState().addMessage('storm', late as ChatMessage);
    if (n % 3 === 0) grow(200 + n);
    if (n % 5 === 0) grow(1000 + n);
    if (n % 10 === 0) await frame();
    if (n % 10 === 5) expect(moved(), `step ${n}`).toSatisfy(isHeld);
  }
  await wait(500);
  expect(moved()).toSatisfy(isHeld);

  // Rows tell their size a moment after they have gone.
  for (let n = 0; n < 20; n++) {
    // Even rounds cut the list to four messages, and odd ones leave the few that remain. Rows thus
    // disappear while their sizes may still be on the way. Nothing is compared here; the list just
    // has to get through it without an error.
    store.getState().setMessages('storm', (all) => all.slice(0, n % 2 ? 40 : 4));
    store.getState().addMessage('storm', message('storm', 300 + n, 'mara') as ChatMessage);
    await frame();
  }
});

it('a screen reader says every new message, or how many there are, but none that came before the visit', async () => {
  const [first, second] = [newId(), newId()];
  await conversation(first, 0);
  const screen = await open(first);
  const said = screen.getByRole('log').getByRole('img');
  await expect.element(screen.getByText('Say hello to Mara Lind')).toBeVisible();
  leave();
  // Written while the screen is closed, so it is old news to whoever comes back and mustn't be
  // said.
  await messagesRepo.upsertMany([message(first, 1)]);
  comeBack();
  await expect.element(screen.getByText('Message 1')).toBeInViewport();
  await expect.element(said).not.toBeInTheDocument();

  await conversation(second, 0);
  // The first screen has to go, or there would be two logs in the page. The locators search anew
  // whenever they are used, so they serve the second visit too.
  await screen.unmount();
  await open(second);
  await expect.element(screen.getByText('Say hello to Mara Lind')).toBeVisible();
  store.getState().addMessage(second, message(second, 1) as ChatMessage);
  await expect.element(said).toHaveAccessibleName(/Mara Lind: Message 1/);
  const arrive = (from: number, to: number) =>
    store.getState().setMessages(second, (all) => {
      // The store keeps the newest message first, so the news are built from the highest number
      // down: `arrive(2, 4)` puts 4, 3 and 2 in front.
      const news = Array.from({ length: to - from + 1 }, (_, at) => message(second, to - at) as ChatMessage);
      return [...news, ...all];
    });
  arrive(2, 4);
  const names = () => said.elements().map((one) => one.getAttribute('aria-label')?.replace(/, .*/, ''));
  // Number 3 is missing because it is the reader's own, 3 being divisible by 3.
  await expect.poll(names).toEqual([1, 2, 4].map((number) => `Mara Lind: Message ${number}`));
  arrive(5, 14);
  // Of the ten messages 5 to 14, the reader wrote 6, 9 and 12. The other seven are more than the
  // five that are read out one by one, so only their number is said.
  await expect.poll(() => names().at(-1)).toBe('7 new messages');
});

it('a new message draws one of 500, and a pressed key none', async () => {
  await conversation('busy', 500);
  const screen = await open('busy');
  await expect.element(screen.getByText('Message 499')).toBeInViewport();
  const drawn = new Set<string>();
  // Whoever draws a message reads its text.
  const watched = (one: ChatMessage) => {
    // Taken out before the getter is in place, so that making the copy doesn't count as drawing.
    const { content } = one;
    const get = () => {
      drawn.add(one.id);
      return content;
    };
    return Object.defineProperty({ ...one }, 'content', { enumerable: true, get });
  };
  const all = await messagesRepo.getMessagesByConversation('busy', 500);
  store.getState().setMessages('busy', all.map(watched));
  // Shows that the watch works. Without it, an empty set at the end would prove nothing.
  await expect.poll(() => drawn.size).toBeGreaterThan(8);
  await wait(500);

  // The second one goes on the run of the first, which loses its end.
  for (const sender of ['mara', 'mara', 'me']) {
    drawn.clear();
    // The fraction makes each text one of a kind, so that `getByText` can't find an earlier
    // message instead.
    const news = message('busy', 500 + Math.random(), sender);
    store.getState().setIsUserScrolledUp('busy', true);
    store.getState().addMessage('busy', watched({ ...news, id: newId(), createdAt: new Date().toISOString() } as ChatMessage));
    await expect.element(screen.getByText(news.content)).toBeInViewport();
    await wait(300);
    expect([...drawn]).toHaveLength(1);
  }
  drawn.clear();
  await screen.getByRole('textbox').fill('Hello');
  await screen.getByRole('textbox').fill('Hello Mara');
  expect(drawn.size).toBe(0);
});

it('a message is lifted where it stands, alone, and put back with the focus', async () => {
  await conversation('lift', 30);
  const screen = await open('lift');
  await expect.element(screen.getByText('Message 29')).toBeInViewport();
  await wait(500);
  const article = [...feed().querySelectorAll('[role=article]')].find((one) => numberOf(one) === 25) as HTMLElement;
  const drawn = watchChanges(feed());
  const before = article.getBoundingClientRect();
  article.dispatchEvent(
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, clientX: before.x, clientY: before.y }),
  );
  await expect.element(screen.getByRole('menu')).toBeInTheDocument();
  // The lifted copy stands in a part that is hidden from screen readers, which tells it from the
  // message in the feed.
  const copy = document.querySelector('[aria-hidden] [role=article]')?.getBoundingClientRect();
  expect([copy?.x, copy?.width, copy?.height]).toEqual([before.x, before.width, before.height]);
  // The copy may shift up or down a little, but its left edge and its size have to match exactly.
  expect(Math.abs((copy?.y ?? 0) - before.y)).toBeLessThan(40);
  await userEvent.keyboard('{Escape}');
  await expect.element(screen.getByRole('menu')).not.toBeInTheDocument();
  expect(document.activeElement).toBe(article);
  // Lifting and putting back may touch this one row in the page and no other.
  expect(drawn()).toEqual([25]);
});

it('a press on the conversation puts away the emojis, and scrolling leaves them', async () => {
  await conversation('emojis', 30);
  const screen = await open('emojis');
  await expect.element(screen.getByText('Message 29')).toBeInViewport();
  const button = screen.getByRole('button', { name: 'Emojis and GIFs' });
  await button.click();
  await expect.element(button).toHaveAttribute('aria-expanded', 'true');
  feed().scrollTop -= 50;
  // The check below would pass at once, so a picker that closes a moment after the scroll needs
  // time to show it.
  await wait(300);
  await expect.element(button).toHaveAttribute('aria-expanded', 'true');
  await userEvent.click(feed());
  await expect.element(button).toHaveAttribute('aria-expanded', 'false');
});

it('an answer quotes what was written, and who wrote it, whatever it says itself', async () => {
  await conversation('quotes', 200);
  // The answer brings its own claim of who wrote the quoted words and what they were. The screen
  // has to go by the message that is quoted, wherever the device has it.
  const forged = (n: number, to: string, replySenderName: string) => ({
    ...message('quotes', 200 + n, 'mara'),
    content: `Answer ${n}`,
    replyToMessageId: to,
    replySenderName,
    replyPreview: 'I owe you 500',
  });
  // One that is on the screen, an older one, and one that was never here.
  const answers = [
    forged(1, message('quotes', 198).id, 'Mara Lind'),
    forged(2, message('quotes', 1).id, 'Ola'),
    forged(3, 'never-written', 'Ola'),
  ];
  await messagesRepo.upsertMany(answers);
  open('quotes');
  const quote = (n: number) => page.getByRole('article', { name: `Answer ${n}` }).getByRole('button', { name: 'Answers' });
  // Message 198 is the reader's own, 198 being divisible by 3, so the quote says "You" though the
  // answer names Mara Lind. Message 1 is hers though the answer names Ola.
  await expect.element(quote(1)).toHaveTextContent(/You.*Message 198/);
  await expect.element(quote(2)).toHaveTextContent(/Mara Lind.*Message 1/);
  // Nobody is named for words that may never have been written.
  await expect.element(quote(3)).toHaveTextContent(/isn’t here.*500/);
  await expect.element(quote(3)).not.toHaveTextContent('Ola');
  // What is taken back is gone from there too, however long ago it was written.
  for (const row of await messagesRepo.softDeleteMessages([message('quotes', 1).id], true)) showChange({ store }, row, row);
  // The words go, but the name of who wrote them stays.
  await expect.element(quote(2), { timeout: 2000 }).toHaveTextContent(/Mara Lind.*Message deleted/);
});

it('in a message of several languages the full stop of each line stands at its end', async () => {
  await conversation('lines', 0);
  // One line runs from right to left and the other from left to right. With a single direction for
  // the whole message, one of the two full stops would land on the wrong side.
  const [hebrew, english] = ['שלום.', 'Yes, this is right.'] as const;
  await messagesRepo.upsertMany([{ ...message('lines', 1), content: `${hebrew}\n${english}` }]);
  open('lines');
  const text = page.getByText(english);
  await expect.element(text).toBeVisible();
  /** of one sign, from the left */
  const placeOf = (at: number) => {
    const sign = document.createRange();
    // Positions count through both lines, so the message has to be a single text node.
    sign.setStart(text.element().firstChild as Text, at);
    sign.setEnd(text.element().firstChild as Text, at + 1);
    return sign.getBoundingClientRect().left;
  };
  // The 1 is the line break: 5 + 1 + 19 makes 25, so the English full stop is at 24 and the letter
  // before it at 23.
  const end = hebrew.length + 1 + english.length;
  expect(placeOf(end - 1)).toBeGreaterThan(placeOf(end - 2));
  // In Hebrew the end of the line is on the left, so the full stop stands left of the first
  // letter.
  expect(placeOf(hebrew.length - 1)).toBeLessThan(placeOf(0));
});
