/*
 * Exercises the conversation, participant and user-search requests against a started server, from
 * creating chats to muting them, and then their behaviour when an answer is lost or the session
 * can't be renewed. The server lives through the whole run, so what one test creates is still
 * there for the next. A new sign-in as the first person comes before each test, and the ids of the
 * first three people are read once at the start.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { ChatConversation } from '@/chat/chat-message';
import { clock } from '@/platform/basics/clock';
import { apiUrl, settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { signInWithPassword } from '../session/auth-requests';
import { storeUserSession } from '../session/session';
import { apiClient } from './api-client';
import * as conversations from './conversations-api';
import * as participants from './participants-api';
import { findUserByAlias } from './user-search';

let server: RunningServer;
/**
 * Filled in `beforeAll`, in the order in which the server lists its people; the first is the one
 * who signs in.
 */
let [ownId, jonasId, aminaId] = ['', '', ''];

beforeAll(async () => {
  server = await startServer({ port: 0 });
  settings.serverUrl = server.url;
  [ownId = '', jonasId = '', aminaId = ''] = server.people.map(({ id }) => id);
});
afterAll(() => server.close());

beforeEach(async () => {
  const [{ email, password } = { email: '', password: '' }] = server.people;
  // The session is stored anew for each test, so none depends on the state in which another left
  // it.
  await storeUserSession(await signInWithPassword(email, password));
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/**
 * Fails the test at once when the row is missing, so callers get a participant and needn't check
 * for undefined.
 */
const ownRow = ({ participants: people }: ChatConversation) =>
  people?.find(({ userId }) => userId === ownId) ?? expect.fail('one takes part in one’s own conversation');

it('finds a person by alias and opens a conversation with them', async () => {
  // The spaces, the "@" and the capitals fall away in the comparison. 'jon' below is only a part
  // of the alias, so it finds nobody.
  const found = await findUserByAlias(' @JONAS ');
  expect(found?._id).toBe(jonasId);
  expect(await findUserByAlias('jon')).toBeNull();
  const created = await conversations.createConversation({ type: 'direct', participants: [jonasId] });
  expect(created.participants?.find(({ userId }) => userId === jonasId)?.contact?.firstName).toBe('Jonas');
  expect(await conversations.getConversation(created.id)).toEqual(created);
  expect(await conversations.getConversationMessages(created.id, 20)).toMatchObject({ messages: [], hasMore: false });
  // Put into a path as it stands, this id would lead out of the conversations, so the call has to
  // end in the conversation error.
  await expect(conversations.getConversation('../users')).rejects.toThrow('Failed to fetch conversation');
});

it('a group takes its settings and its people, and its epoch moves with them', async () => {
  const group = await conversations.createConversation({
    type: 'group',
    name: 'Hike',
    participants: [jonasId],
    settings: { canAddMembers: false },
  });
  expect(group).toMatchObject({ name: 'Hike', isEncrypted: true, canAddMembers: false });
  const change = { id: group.id, name: 'Climb', requireAdminApproval: true };
  // `toMatchObject` looks only at the fields named in `change`; others in the answer may differ.
  expect(await conversations.updateConversation({ conversation: change })).toMatchObject(change);
  // Read before anybody is added: the test asks only that the number grows, not by how much.
  const epoch = await conversations.fetchGroupEpoch(group.id);
  await participants.addParticipants(group.id, [aminaId]);
  expect(await conversations.fetchGroupEpoch(group.id)).toBeGreaterThan(epoch);
  const people = await participants.fetchGroupParticipantsWithDevices(group.id);
  // Both sides are sorted because the order of the people doesn't matter. The creator is among
  // them without having been named in the request.
  expect(people.map(({ userId }) => userId).sort()).toEqual([ownId, jonasId, aminaId].sort());
  await expect(conversations.fetchGroupEpoch('unknown')).rejects.toThrow('Failed to fetch group epoch');
});

it('mutes for a time, until then, or until it is ended by hand', async () => {
  const { id, ...conversation } = await conversations.createConversation({ type: 'direct', participants: [jonasId] });
  // Muting goes by the id of one's own participant row, not by that of the conversation.
  const own = ownRow({ id, ...conversation });
  // The device's clock stands still at 10:00 UTC, which gives the end times below fixed values to
  // be compared with.
  const now = vi.spyOn(clock, 'now').mockReturnValue(Date.parse('2026-05-01T10:00:00Z'));
  // Waits for the change, then reads the conversation from the server again, so the result shows
  // what was stored and not what the request answered. The end is rounded to whole seconds, and a
  // missing one stays null.
  const muted = async (change: Promise<unknown>) => {
    await change;
    const { isMuted, mutedUntil } = ownRow(await conversations.getConversation(id));
    // The server's clock counts, which this device knows but for a moment.
    return [isMuted, mutedUntil && new Date(Math.round(Date.parse(mutedUntil) / 1000) * 1000).toISOString()];
  };
  // 10:00 and three hours make 13:00. Without a set end, as in the next case, the mute holds while
  // `mutedUntil` is null.
  expect(await muted(participants.muteConversation(own.id, '3hours'))).toEqual([true, '2026-05-01T13:00:00.000Z']);
  expect(await muted(participants.muteConversation(own.id, 'until_manual'))).toEqual([true, null]);
  expect(await muted(participants.muteConversation(own.id, '2026-06-01T00:00:00Z'))).toEqual([true, '2026-06-01T00:00:00.000Z']);
  expect(await muted(participants.unmuteConversation(own.id))).toEqual([false, null]);
  now.mockRestore();
});

it('a group whose answer was lost is the same one when it is asked for again', async () => {
  const create = () => conversations.createConversation({ type: 'group', name: 'Once', participants: [jonasId] });
  server.controls.loseAnswers();
  // The caller sees a failure although the server has made the group; the next call must find that
  // group and not make a second one.
  await expect(create()).rejects.toThrow();
  const { id } = await create();
  const found = async () => (await apiClient.get(`${apiUrl()}/search?q=Once&types[]=conversation`)).data.conversations;
  // An array has to match in length too, so this also proves that there is exactly one group of
  // that name.
  expect(await found()).toMatchObject([{ id }]);
  // Once an answer has arrived, the same request means a new group. Only the unanswered one is
  // taken up again.
  expect((await create()).id).not.toBe(id);
});

it('nothing goes out under a token that can’t be renewed, and the reason is told', async () => {
  // Ends the session at the server while the device still holds its record, so a renewal will be
  // refused.
  await apiClient.post(`${apiUrl()}/auth/logout`, {});
  // One hour ahead (3,600,000 ms), the stored access token counts as run out and has to be renewed
  // before a request.
  const now = vi.spyOn(clock, 'now').mockReturnValue(Date.now() + 3_600_000);
  // Set up after the logout, so that only the attempts below are counted. The renewal itself goes
  // through `fetch` and not through `send`.
  const send = vi.spyOn(apiClient, 'send');
  const create = () => conversations.createConversation({ type: 'direct', participants: [jonasId] });
  await expect(create()).rejects.toThrow('Authentication failed. Please log in again.');
  // Nothing answers at this address, so the renewal fails for another reason, and the message must
  // tell that one instead of asking for a new sign-in.
  settings.serverUrl = 'http://127.0.0.1:1';
  await expect(create()).rejects.toThrow("Couldn't reach the server.");
  settings.serverUrl = server.url;
  expect(send).not.toHaveBeenCalled();
  send.mockRestore();
  now.mockRestore();
});
