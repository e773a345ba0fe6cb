/*
 * Tries the topic registry over two real sockets, one for each person in a direct conversation.
 * Server, people and topic are shared by all the tests, while the sockets are new for each, and
 * with them the registries that `topicsOf` gives. What one side pushes as `typing` reaches the
 * other as `user_typing`, which is how the tests see whether a handler is still attached.
 */
import { Socket } from 'phoenix';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Transport } from '@/platform/network/web-socket';
import { type RunningServer, startServer } from '../../server/start';
import { signIn, type TestPerson } from '../../server/test-person';
import { conversationTopic, topicsOf, withTopic } from './topic-registry';

let server: RunningServer;
let people: [TestPerson, TestPerson];
let topic: string;
let sockets: Socket[];

beforeAll(async () => {
  server = await startServer();
  const [first, second] = server.people;
  people = [await signIn(server, first?.email, 'phone'), await signIn(server, second?.email, 'laptop')];
  const { body } = await people[0].ask('POST', '/api/conversations', { type: 'direct', participants: [people[1].id] });
  topic = conversationTopic(body.id);
});
afterAll(() => server.close());

beforeEach(() => {
  sockets = people.map(({ token, deviceId }) => {
    const params = { token, device_id: deviceId };
    const socket = new Socket(`${server.url.replace('http', 'ws')}/socket`, {
      transport: Transport as never,
      params,
      // Short enough for the last test, where a push made after a drop has to get its answer
      // within the usual 5000 ms.
      reconnectAfterMs: () => 20,
    });
    socket.connect();
    return socket;
  });
});
afterEach(() => {
  for (const socket of sockets) socket.disconnect();
});

/**
 * Functions, because `sockets` is filled anew before each test and is still empty when this line
 * runs.
 */
const [mine, theirs] = [() => topicsOf(sockets[0] as Socket), () => topicsOf(sockets[1] as Socket)];

test('an open chat goes on hearing while others use its topic, and the last user leaves it', async () => {
  const heard: unknown[] = [];
  const chat = mine().lend(topic);
  chat.on('user_typing', () => {
    throw new Error('one handler fails');
  });
  chat.on('user_typing', (payload) => void heard.push((payload as { typing: boolean }).typing));
  expect(await chat.joined()).toMatchObject({ status: 'ok' });

  const exchange = await withTopic(sockets[0] as Socket, topic, async (shared) => {
    // While the chat holds the topic, `withTopic` gets the same channel, so its end must not leave
    // the topic under the chat.
    expect(shared.channel).toBe(chat.channel);
    return shared.push('typing', { typing: false });
  });
  expect(exchange).toMatchObject({ status: 'ok' });

  vi.spyOn(console, 'error').mockImplementation(() => {});
  const friend = theirs().lend(topic);
  await friend.push('typing', { typing: true });
  // One `true` shows two things: the handler that throws doesn't stop the one after it, and the
  // `false` this side sent itself doesn't come back.
  await vi.waitFor(() => expect(heard).toEqual([true]));

  chat.giveBack();
  // Giving back a second time has to pass without an error.
  chat.giveBack();
  expect(chat.channel.state).not.toBe('joined');
  const again = mine().lend(topic);
  expect(await again.joined()).toMatchObject({ status: 'ok' });
  expect(again.channel).not.toBe(chat.channel);
  await friend.push('typing', { typing: false });
  // The handlers of the first lending don't move over to the new channel, so the friend's `false`
  // isn't added.
  expect(heard).toEqual([true]);
});

test('whoever watches sees every topic that is opened, and keeps none open', async () => {
  const heard = vi.fn();
  const seen: string[] = [];
  const stop = mine().watch((opened) => {
    seen.push(opened.name);
    opened.on('user_typing', heard);
  });
  const friend = theirs().lend(topic);
  await withTopic(sockets[0] as Socket, topic, async () => {
    await friend.push('typing', { typing: true });
    await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(1));
    // Stops while the topic is still open, so the handler that the watcher attached has to go as
    // well: the second `typing` leaves the count at 1.
    stop();
    await friend.push('typing', { typing: false });
  });
  // The friend's lending of the same topic isn't seen, as it belongs to the registry of another
  // socket.
  expect(seen).toEqual([topic]);
  expect(heard).toHaveBeenCalledTimes(1);
});

test('what was on its way when the last user left is still heard', async () => {
  const heard = vi.fn();
  const stop = mine().watch((opened) => void opened.on('user_typing', heard));
  const socket = sockets[0] as Socket & { onConnMessage(message: unknown): void };
  const chat = mine().lend(topic);
  const friend = theirs().lend(topic);
  // Both joins have to be through before messages are held back, or their answers would be caught
  // too.
  await Promise.all([chat.joined(), friend.joined()]);
  const waiting: unknown[] = [];
  const { onConnMessage } = socket;
  // Holds back what arrives, so that the friend's message is already on this device but not yet
  // handled when the topic is given back.
  socket.onConnMessage = (message) => void waiting.push(message);
  await friend.push('typing', { typing: true });
  await vi.waitFor(() => expect(waiting).toHaveLength(1));
  chat.giveBack();
  socket.onConnMessage = onConnMessage;
  for (const message of waiting) socket.onConnMessage(message);
  // Needs no waiting, since the held message was handed to the socket directly, in the loop above.
  expect(heard).toHaveBeenCalledTimes(1);
  stop();
});

test('a push tells an answer from a refusal and from silence, and never fails', async () => {
  const heard = vi.fn();
  const friend = theirs().lend(topic);
  friend.on('user_typing', heard);
  await friend.joined();
  const chat = mine().lend(topic);
  expect(await chat.push('message:update', { action: 'shout' })).toMatchObject({ status: 'error', response: { code: 'INVALID_ACTION' } });
  server.controls.loseReplies();
  expect(await chat.push('typing', { typing: true }, 50)).toEqual({ status: 'timeout' });

  // The connection that the answer would come over is gone: nobody waits for it any longer.
  server.controls.loseReplies();
  // With a minute to wait, only the dropped connection can settle this push in time.
  const unanswered = chat.push('typing', { typing: false }, 60_000);
  // The second `user_typing` proves that the push had reached the server before the connection is
  // dropped.
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2));
  server.controls.dropSockets();
  expect(await unanswered).toEqual({ status: 'timeout' });
  // What comes next waits for the connection.
  expect(await chat.push('typing', { typing: true })).toMatchObject({ status: 'ok' });

  // Unlike a push, `withTopic` does fail when the join is refused, and its callback's 1 is never
  // given back.
  await expect(withTopic(sockets[0] as Socket, conversationTopic('none'), async () => 1)).rejects.toThrow('Join failed');
});
