/*
 * Runs two devices of one person against a server started for the test and moves a history from
 * the old one to the young one. Tests ask with `pull`, then poll the receiver's store with `soon`,
 * since a request settles when it is answered, not when the messages are stored. Questions to the
 * person go through the alert presenter, which a test replaces to collect them and press a chosen
 * button. The outcome is mostly read from the two databases, not just from the reported counts.
 * Two tests hand the receiver or the publisher a made-up line, to control exactly what it hears
 * and see what it sends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WINDOW } from '@/chat/store/message-actions';
import { SignalIdentityKeyStore } from '@/crypto/keys/identity-key-store';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { registerKeys } from '@/crypto/keys/register-keys';
import { RowCipher } from '@/crypto/row-cipher';
import { normalizeDeviceId } from '@/crypto/sessions/device-address';
import { rememberFriend, rememberGroup } from '@/data/conversations/friend';
import { messageLinks, messageMedia } from '@/data/schema/messages';
import { appState } from '@/platform/app/app-state.node';
import { clock, wait } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { keyValue } from '@/platform/storage/key-value';
import { alerts } from '@/platform/system/alerts';
import type { AlertRequest } from '@/platform/system/alerts.types';
import { type RunningServer, startServer } from '../../../server/start';
import { goOnline, signIn, soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice, restart, secondTab } from '../../../test/chatting-device';

let server: RunningServer;
/**
 * Both variables are filled anew before each test. `young` is also replaced in the middle of a
 * test when the app restarts, so the helpers below read it when they are called and must not keep
 * a device or its receiver.
 */
let old: ChattingDevice;
let young: ChattingDevice;
const MARA = 'mara@mivra.example';

beforeEach(async () => {
  // The person agrees to whatever is asked on the old device.
  alerts.setPresenter(({ buttons }) => buttons.at(-1)?.onPress?.());
  server = await startServer({ syncHeartbeatMs: 100 });
  // The address is known only once the server has started, and the devices are made after this
  // line, so the order matters.
  Object.assign(settings, { serverUrl: server.url, mediaUrl: 'https://files.example' });
  old = await chattingDevice(server, MARA, 'old-phone');
  young = await chattingDevice(server, MARA, 'new-laptop');
  for (const device of [old, young]) device.goOnline();
  for (const device of [old, young]) await soon(() => expect(device.connection.getState().isConnected).toBe(true));
});
afterEach(async () => {
  // Closes whatever `young` holds by now, which after a restart is the newer device. The server
  // goes last, while nobody is connected to it any more.
  await Promise.all([old.close(), young.close()]);
  await server.close();
});

/**
 * Minutes past 59 roll over into hours, so `at(88)` is 01:28 and `at(900)` is 15:00 of the same
 * day.
 */
const at = (minute: number) => new Date(Date.UTC(2024, 0, 1, 0, minute)).toISOString();
/**
 * Seven neighbours share one time: 14 to 20 are all at 00:02. A transfer that went on by time
 * alone would skip or repeat some of them, so the id has to settle the order. Padding the id to
 * four digits makes its order as text the order of the numbers. `more` comes last and overrides
 * the rest.
 */
const record = (n: number, more: object = {}) => ({
  id: `m-${String(n).padStart(4, '0')}`,
  conversationId: n % 2 ? 'odd' : 'even',
  senderId: n % 3 ? 'jonas' : old.userId,
  content: `secret number ${n}`,
  createdAt: at(Math.floor(n / 7)),
  updatedAt: at(Math.floor(n / 7)),
  ...more,
});

const state = () => young.listener.deviceSync.receiver.state.getState();
/**
 * Settles once the server has answered the request. While a transfer is still running a further
 * call does nothing, so a test that pulls again first waits for the end of the one before.
 */
const pull = () => young.on(() => young.listener.deviceSync.receiver.request('old-phone'));
/**
 * The fixed order by id lets two devices be compared as whole lists. A column that isn't selected
 * here isn't compared either.
 */
const rows = (device: ChattingDevice) =>
  device.powerSync.getAll<{ id: string; content: string | null }>(
    'SELECT id, type, content, details, created_at, status, sender_id, is_pinned, reply_preview FROM messages ORDER BY id',
  );

/** Whoever has started it does something else for longer than connections last in the background. */
function turnAway() {
  // The fake timers have to be there before the app goes to the background, so that what is
  // scheduled by that change runs off in the simulated 20 seconds. Timers set earlier are real
  // ones and aren't moved. The clock itself isn't faked.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  appState.becomes('background');
  vi.advanceTimersByTime(20_000);
  vi.useRealTimers();
}

test('a history moves over sealed, goes on after each broken connection and in the background, and both devices hold the same', async () => {
  await old.stored.upsertMany(Array.from({ length: 620 }, (_, n) => record(n)));
  // The same id as before, so this changes message 5 and adds none: the total expected below stays
  // 620.
  await old.stored.upsertMany([record(5, { isPinned: true, pinnedAt: at(900), replyPreview: 'secret quote' })]);
  const poll = { type: 'unknown', content: null, details: { type: 'poll', content: 'Sunday?', choices: ['yes', 'no'] } } as const;
  await old.stored.upsertMany([record(7, poll)]);
  const metadata = { e2eeAttachment: { key: 'secret key' } };
  await old.stored.addMediaToMessage('m-0008', 'even', [
    { id: 'photo', name: 'lake.jpg', type: 'image/jpeg', size: 9, url: 'https://files.example/1', metadata },
  ]);
  await old.device.messages.createMessageLink({
    id: newId(),
    messageId: 'm-0008',
    conversationId: 'even',
    url: 'https://lake.example',
    title: 'secret lake',
    createdAt: at(1),
  });

  // Only the old device knows "even". About "odd" the two disagree, since the young one is told
  // below that it is a group. What each holds at the end shows whether the history may overwrite
  // that.
  for (const chat of ['even', 'odd']) await rememberFriend(old.powerSync, chat, { id: 'jonas', isClear: false });
  // The old device was told that it is a chat for two.
  await rememberGroup(young.powerSync, 'odd', young.userId);

  // Two tabs of the new device have the conversation open.
  const tab = await secondTab(young);
  const screens = [young, tab];
  for (const screen of screens) screen.openConversation('even');
  await pull();
  // The counts are lower bounds, since whole batches are added at once, and they lie below 620 so
  // that the breaks come while messages are still missing. The transfer is never requested again
  // by the test: the receiver has to go on by itself from the last stored place.
  for (const [reached, who] of [
    [100, 'young'],
    [300, 'both'],
    [450, 'nobody'],
  ] as const) {
    await soon(() => expect(state().totalMessages).toBeGreaterThanOrEqual(reached));
    if (who === 'both') server.controls.dropSockets();
    else if (who === 'nobody') turnAway();
    else {
      young.goOffline();
      // Long enough for the line to be gone. Joining again is what makes the receiver ask for the
      // rest.
      await new Promise((done) => setTimeout(done, 300));
      young.goOnline();
    }
  }
  await soon(() => expect(state()).toMatchObject({ isComplete: true, isSyncing: false, error: null, unreadable: 0 }));
  appState.becomes('active');
  // The expected number is what is stored plus what the other device says is left, for example 300
  // + 320 after a break. A batch counted twice or left out would move one of the two away from
  // 620.
  expect(state()).toMatchObject({ totalMessages: 620, expectedMessages: 620 });
  const newest = (await young.device.messages.getMessagesByConversation('even', WINDOW)).map(({ id }) => id);
  // The second tab took no part in the transfer, yet its open conversation has to show the newest
  // messages as well.
  for (const { store } of screens) await soon(() => expect(store.getState().messages.even?.map(({ id }) => id)).toEqual(newest));
  await tab.stop();
  expect(await rows(young)).toEqual(await rows(old));
  expect(await young.db.select().from(messageMedia)).toEqual(await old.db.select().from(messageMedia));
  expect(await young.db.select().from(messageLinks)).toMatchObject([{ title: 'secret lake', messageId: 'm-0008' }]);
  // Nor can the server make a group of a chat for two, and let others in, because its history has moved.
  await young.powerSync.execute(`INSERT OR REPLACE INTO ps_data__conversations (id, data) VALUES ('even', '{"type":"group"}')`);
  expect(await young.device.circleOf('even')).toEqual({ isGroup: false, friendIds: ['jonas'] });
  // What the young device had noted itself outweighs the old device's word that "odd" is a chat
  // with jonas.
  expect(await young.device.circleOf('odd')).toEqual({ isGroup: true, friendIds: [] });
}, 60_000);

test('a device that stores slowly has the other one wait, and doesn’t speak of a lost connection', async () => {
  const { receiver, state: others } = young.listener.deviceSync;
  // A line that opens during the transfer counts as one that was lost.
  await soon(() => expect(others.getState().onlineDevices.size).toBeGreaterThan(0));
  const heard = new Map<string, (payload: object) => void>();
  const push = vi.fn(async (_event: string, _payload: object) => ({ status: 'ok', response: {} }));
  // The made-up line never reports a join, so nothing is resumed behind the test's back, and what
  // the receiver pushes ends up in `push.mock.calls`.
  receiver.follow({ on: (event: string, hear: () => void) => heard.set(event, hear), onJoin() {}, push } as never);
  const tell = (event: string, payload: object) => heard.get(event)?.(payload);
  await young.on(() => receiver.request('old-phone'));
  // The loop leaves no time for storing. The first batch is taken out at once, the next ones pile
  // up, and with the 41st there are 40 waiting, at which the receiver sends its wish to pause. The
  // count then climbs to 49 without meeting 40 again, so the wish goes out once.
  for (let batch = 0; batch < 50; batch++) tell('sync_data_batch', { isFirstBatch: batch === 0, messages: [{}] });
  const [, wish] = push.mock.calls.find(([event]) => event === 'cancel_sync') ?? [];
  // Plays the server's part, which hands the reason back. The receiver knows its own wish by that
  // text and therefore doesn't show an interruption.
  tell('sync_cancelled', wish as object);
  expect(state()).toMatchObject({ isSyncing: true, isInterrupted: false });
  // The first request came from the test. The second leaves only after the waiting batches are
  // stored, so that it names the place after them.
  await soon(() => expect(push.mock.calls.filter(([event]) => event === 'request_complete_sync')).toHaveLength(2));
  tell('sync_cancelled', { reason: 'The other device is gone' });
  // Checked without waiting: for a foreign reason the interruption is shown before anything is
  // asked for again.
  expect(state().isInterrupted).toBe(true);
});

test('after the app has ended in the middle a history goes on by itself, unless the person has called it off', async () => {
  await old.stored.upsertMany(Array.from({ length: 400 }, (_, n) => record(n)));
  const startAgain = async () => {
    young = await restart(young);
    young.goOnline();
    // Both devices have to be seen online, because an unfinished transfer is taken up only when
    // its source is among them.
    await soon(() => expect(young.listener.deviceSync.state.getState().onlineDevices.size).toBe(2));
  };
  await pull();
  await soon(() => expect(state().totalMessages).toBeGreaterThan(0));
  await startAgain();
  await soon(() => expect(state().isComplete).toBe(true));
  // The counts are kept together with the place. Had 120 been stored before the restart, the new
  // receiver would start at 120 and add the other 280.
  expect(state().totalMessages).toBe(400);
  expect(await rows(young)).toEqual(await rows(old));

  // The finished transfer has removed its kept place, so this one starts from the first message
  // again.
  await pull();
  await soon(() => expect(state().totalMessages).toBeGreaterThan(0));
  // Calling it off keeps the place but marks it as not running, and that mark is what stops the
  // restarted app from resuming.
  young.on(() => young.listener.deviceSync.receiver.cancel('User cancelled'));
  await startAgain();
  // Nothing announces that a transfer did not start, so the test can only give it time. A request
  // would have set the source device at once.
  await new Promise((done) => setTimeout(done, 500));
  expect(state().sourceDeviceId).toBeNull();
}, 60_000);

test('what changed here stays, what was changed there meanwhile comes along, and what nobody can open is left out', async () => {
  await old.stored.upsertMany(Array.from({ length: 400 }, (_, n) => record(n)));
  const [edited, pinned, removed, unreadable] = ['m-0001', 'm-0002', 'm-0003', 'm-0004'];
  // The young device holds its own copies before the transfer and changes them. The old one then
  // sends the same three ids unchanged.
  await young.stored.upsertMany([record(1), record(2), record(3)]);
  await young.device.messages.editMessage(edited, 'said better');
  await young.device.messages.pinMessage(pinned, young.userId);
  await young.device.messages.hardDeleteMessages([removed]);
  // Taken before the spy is set, since the replacement needs the real method for the other rows.
  const { seal } = RowCipher.prototype;
  const changing = vi.spyOn(RowCipher.prototype, 'seal').mockImplementation(function (this: RowCipher, row) {
    // Sealed by another cipher and under another id, so the receiver can't open it. The inner call
    // meets the spy again, and the changed id is what sends it on to the real method instead of
    // round once more.
    return (row as { id: string }).id === unreadable
      ? new RowCipher().seal.call(new RowCipher(), { ...row, id: 'other' })
      : seal.call(this, row);
  });

  await pull();
  await soon(() => expect(state().totalMessages).toBeGreaterThan(0));
  // A friend takes back what hasn't moved yet, and both devices hear of it at once.
  const news = { action: 'delete', messageIds: ['m-0390', 'm-0060'], isDeletedForAll: true, senderId: old.userId, conversationId: 'even' };
  const hear = (device: ChattingDevice, payload: object) => device.on(() => device.listener.incoming.update(payload));
  // Of another one the old device hears too late.
  const late = { ...news, messageIds: ['m-0399'], conversationId: 'odd' };
  // Message 399 is deleted on the young device alone, so the old one still sends its text, which
  // must not come back.
  await Promise.all([hear(old, news), hear(young, news), hear(young, late)]);
  await soon(() => expect(state().isComplete).toBe(true));
  changing.mockRestore();

  expect(state()).toMatchObject({ unreadable: 1 });
  const held = new Map((await rows(young)).map((row) => [(row as { id: string }).id, row]));
  expect(held.get(edited)).toMatchObject({ content: 'said better' });
  expect(held.get(pinned)).toMatchObject({ is_pinned: 1, content: 'secret number 2' });
  expect([removed, unreadable].map((id) => held.has(id))).toEqual([false, false]);
  // Passes for a row that is missing as well as for one that is kept without its text.
  for (const id of [...news.messageIds, ...late.messageIds]) expect(held.get(id)?.content ?? null).toBeNull();
}, 60_000);

test('nobody gets a history unasked: the person agrees once for each device, and can say no', async () => {
  await old.stored.upsertMany([record(0)]);
  const questions: AlertRequest[] = [];
  const end = alerts.setPresenter((request) => questions.push(request));
  const answer = async (text: string) => {
    await soon(() => expect(questions).toHaveLength(1));
    // While the question is open nothing may have moved. This also holds for later questions, as
    // long as no transfer has been agreed to before.
    expect(await rows(young)).toEqual([]);
    const { buttons = [] } = questions.pop() ?? {};
    buttons.find((button) => button.text === text)?.onPress?.();
  };
  // The question goes when the new device calls it off. Phones leave it there, and then "Send" permits nothing.
  await pull();
  await soon(() => expect(questions).toHaveLength(1));
  young.listener.deviceSync.receiver.cancel('User cancelled');
  await soon(() => expect(questions[0]?.signal?.aborted).toBe(true));
  // Pressed on a question that was withdrawn. If it counted, the next pull would bring up no
  // question and the answer after it would wait in vain.
  await answer('Send');

  await pull();
  await answer('Don’t send');
  await soon(() => expect(state().error).toBe('The other device doesn’t send its messages'));
  await pull();
  await answer('Send');
  await soon(() => expect(state()).toMatchObject({ isComplete: true, totalMessages: 1 }));
  await pull();
  // One message, not two: the count starts anew with each request. The empty list below shows that
  // the person wasn't asked again.
  await soon(() => expect(state()).toMatchObject({ isComplete: true, totalMessages: 1 }));
  expect(questions).toEqual([]);

  // Somebody else with the device's name is another device.
  await withOtherKeys(young);
  // Sessions that were made just now count as good for a while.
  const { now } = clock;
  // `now` is taken out beforehand, because calling `clock.now` in here would call the replacement
  // itself.
  const later = vi.spyOn(clock, 'now').mockImplementation(() => now() + 60_000);
  await pull();
  await soon(() => expect(questions).toHaveLength(1));
  later.mockRestore();
  end();
}, 60_000);

/**
 * Same device id, new identity: to the other devices it looks as if somebody else had taken the
 * name. Tests above may use this constant, since they run after the module has loaded.
 */
const withOtherKeys = ({ on, db, deviceId }: ChattingDevice) =>
  on(async () => {
    const keys = new KeyGenerationService(db);
    await keys.clearAndRegenerateKeys();
    await registerKeys(keys, deviceId);
  });

test('a history isn’t sealed for other keys that the server gives to the device while the person compares the numbers', async () => {
  await old.stored.upsertMany([record(0)]);
  const questions: AlertRequest[] = [];
  const end = alerts.setPresenter((request) => questions.push(request));
  await pull();
  await soon(() => expect(questions).toHaveLength(1));
  // The question stays open while the keys change, so the agreement below was given for the number
  // of the earlier keys.
  await withOtherKeys(young);
  // Sessions that were made just now count as good for a while.
  const { now } = clock;
  const later = vi.spyOn(clock, 'now').mockImplementation(() => now() + 60_000);
  // Whatever else leaves for that device meets them.
  await old.on(() => old.device.encryption.getDeviceNumber('new-laptop'));
  questions[0]?.buttons.at(-1)?.onPress?.();
  const { progress } = old.listener.deviceSync.publisher;
  // The agreement doesn't pass over to the new keys: publishing stops with an error, and the young
  // device stays empty.
  await soon(() => expect(progress.getState()).toMatchObject({ isPublishing: false, error: expect.stringMatching('has other keys') }));
  later.mockRestore();
  expect(await rows(young)).toEqual([]);
  end();
}, 60_000);

test('who agrees to send the messages sealed hasn’t agreed to send them in clear text', async () => {
  await old.stored.upsertMany([record(0)]);
  const questions: AlertRequest[] = [];
  const end = alerts.setPresenter((request) => questions.push(request));
  const push = vi.fn(async (_event: string, _payload: object) => ({ status: 'ok', response: {} }));
  const start = (payload: object) => old.on(() => old.listener.deviceSync.publisher.start({ push } as never, payload));
  // Not awaited yet, because it can't finish before the question is answered further down.
  const sealed = start({ sessionId: 'one', targetDeviceId: 'new-laptop', sealed: true });
  await soon(() => expect(questions).toHaveLength(1));
  // The server may give any name to a device, also the one under which the first question is kept.
  const identity = (await old.device.encryption.getTrustState(old.userId, normalizeDeviceId('new-laptop')))?.fingerprint;
  // Asks without `sealed`, under the fingerprint as its name. Its own question is never answered
  // here, so nothing waits for this call.
  void start({ sessionId: 'two', targetDeviceId: identity });
  // Gives the second request time to raise its question, or to be mistaken for the first, before
  // the person agrees to the sealed one.
  await old.on(() => wait(500));
  questions[0]?.buttons.at(-1)?.onPress?.();
  await sealed;
  await old.on(() => wait(500));
  expect(JSON.stringify(push.mock.calls)).not.toContain('secret number');
  expect(questions.map(({ title }) => title)).toEqual(['Send all your messages?', 'Send your messages unprotected?']);
  end();
}, 60_000);

test('both devices show the same number, and one that somebody has put between them shows another', async () => {
  await old.stored.upsertMany([record(0)]);
  const questions: AlertRequest[] = [];
  const end = alerts.setPresenter((request) => questions.push(request));
  // Takes the question away and presses its first button, so nothing is sent. The number is six
  // groups of five digits, and the trim drops a blank after the last one.
  const asked = async () => {
    await soon(() => expect(questions).toHaveLength(1));
    const { message = '', buttons = [] } = questions.pop() ?? {};
    buttons[0]?.onPress?.();
    return /(\d{5}\s?){6}/.exec(message)?.[0].trim();
  };
  await pull();
  await soon(() => expect(state().number).toMatch(/^(\d{5}\s?){6}$/));
  const { number } = state();
  // The young device works out its number by itself and the old one shows its own in the question.
  // They can be compared before anything has moved.
  expect(await asked()).toBe(number);

  const between = await chattingDevice(server, MARA, 'new-laptop-2');
  between.goOnline();
  await soon(() => expect(between.connection.getState().isConnected).toBe(true));
  await soon(() => between.on(() => between.listener.deviceSync.receiver.request('old-phone')));
  expect(await asked()).not.toBe(number);
  await between.close();
  end();
}, 60_000);

test('from a device that has other keys than before nothing is taken over until the person has compared the numbers', async () => {
  // The young device first has to know the old one's present key. Without that, the keys made next
  // would be the first it sees and not other ones than before.
  await young.device.encryption.handleIdentityKeyChange(
    young.userId,
    'old-phone',
    await new SignalIdentityKeyStore(old.db).getIdentityKey(),
  );
  await withOtherKeys(old);
  await old.stored.upsertMany([record(0)]);
  let isSame = false;
  const shown: (string | undefined)[] = [];
  const end = alerts.setPresenter(({ title, message, buttons }) => {
    const isHere = title === 'Do both devices show the same number?';
    if (isHere) shown.push(/(\d{5}\s?){6}/.exec(message ?? '')?.[0].trim());
    // The same presenter answers for both devices. On the old one it always agrees; on the young
    // one it presses the first button until `isSame` is set, and the last from then on.
    buttons.at(isHere && !isSame ? 0 : -1)?.onPress?.();
  });
  await pull();
  await soon(() => expect(state().error).toBe('The numbers differ. Nothing was taken over.'));
  expect(await rows(young)).toEqual([]);
  isSame = true;
  await soon(() => pull());
  await soon(() => expect(state()).toMatchObject({ isComplete: true, totalMessages: 1 }));
  // Two entries: after the refusal the question came up again, and both times it showed the number
  // that the transfer shows.
  expect(shown).toEqual([state().number, state().number]);
  end();
}, 60_000);

test('a device that can’t open sealed messages gets them only when the person agrees, and nobody can pass for one that can', async () => {
  await old.stored.upsertMany([record(0, { replyMedia: [{ id: 'p', metadata: { e2eeAttachment: { key: 'secret key' } } }] })]);
  const questions: AlertRequest[] = [];
  const end = alerts.setPresenter((request) => questions.push(request));
  const older = await goOnline(server, await signIn(server, MARA, 'older-tablet'));
  // Leaves out `sealed`, which is how a device that can't open sealed messages asks.
  const ask = (more = {}) => older.sync.push('request_complete_sync', { target_device_id: 'old-phone', ...more });
  const answer = async (text: string) => {
    await soon(() => expect(questions).toHaveLength(1));
    questions
      .pop()
      ?.buttons.find((button) => button.text === text)
      ?.onPress?.();
  };
  await ask();
  await answer('Don’t send');
  await soon(() => expect(older.sync.got('sync_cancelled')).toHaveLength(1));
  await ask();
  await answer('Send');
  await soon(() => expect(older.sync.got('sync_completed')).toHaveLength(1));
  const [batch] = older.sync.got('sync_data_batch');
  expect(batch.messages).toMatchObject([{ id: 'm-0000', content: 'secret number 0' }]);
  // The text goes out in clear once the person agrees, but the key of the quoted attachment must
  // stay behind even then.
  expect(JSON.stringify(batch)).not.toContain('secret key');

  // The server writes in a friend's name: without the other device's seal it is a message like any that arrives.
  const place = `SELECT conversation_id AS conversationId, user_id AS senderId FROM conversation_participants
    JOIN conversations c ON c.id = conversation_id WHERE user_id <> ? AND c.type = 'direct' LIMIT 1`;
  const friend = await soon(() => young.powerSync.get<{ conversationId: string; senderId: string }>(place, [young.userId]));
  const forged = { ...record(9), ...friend };
  // Here the tablet is the source and sends an unsealed message that claims to be from a friend in
  // an existing direct chat.
  older.sync.channel.on('start_sync_publishing', ({ sessionId }: { sessionId: string }) =>
    older.sync.push('publish_sync_batch', { session_id: sessionId, messages: [forged], batch_number: 1, total_batches: 1 }),
  );
  await young.on(() => young.listener.deviceSync.receiver.request('older-tablet'));
  // The transfer still completes. The forged message is counted as unreadable and leaves no row.
  await soon(() => expect(state()).toMatchObject({ isComplete: true, totalMessages: 0, unreadable: 1 }));
  expect(await rows(young)).toEqual([]);
  // Nor is a friend asked for what they never wrote, and the reader told that it is missing.
  expect(await young.listener.incoming.missing.of(friend.conversationId)).toEqual([]);

  // Notes on the old device that this tablet has had a sealed history. When it then asks for clear
  // text it is turned down without a question, so the person can't be talked into it.
  await old.on(() => keyValue.write(`@mivra_sealed_history_${old.userId}_older-tablet`, 'yes'));
  await ask();
  // The first of the two came from the refusal at the beginning.
  await soon(() => expect(older.sync.got('sync_cancelled')).toHaveLength(2));
  expect(questions).toEqual([]);
  end();
  await older.leave();
}, 60_000);
