/*
 * Checks over HTTP and sockets who gets in, when a token or session stops working, what one person
 * can reach of another's, and which ids and names are accepted. The tests share one server,
 * started before the first and closed after the last, so what one of them creates is still there
 * for the next. They sign in under different people and device ids, because a repeated sign-in on
 * the same device ends the earlier session.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { goOnline, request, signIn, soon } from '../test-person';

type Json = Record<string, unknown>;

let server: RunningServer;
beforeAll(async () => {
  server = await startServer();
});
afterAll(() => server.close());

it('lets in by password only, and says what is wrong', async () => {
  const login = (body: object) => request(server, 'POST', '/api/public/auth/login', { deviceId: 'd', ...body });
  const { email, password } = server.people[0] as RunningServer['people'][number];
  const wrong = { status: 401, body: { error: 'Wrong e-mail address or password.' } };
  // One added space must fail: the login route trims the address but not the password.
  expect(await login({ email, password: `${password} ` })).toEqual(wrong);
  // Same status and same text as for a wrong password, so the answer doesn't give away which
  // addresses have an account.
  expect(await login({ email: 'nobody@mivra.example', password })).toEqual(wrong);
  expect((await login({ email })).status).toBe(400);
  // The route doesn't change the case itself, so this relies on how the database compares
  // addresses.
  expect((await login({ email: email.toUpperCase(), password })).status).toBe(200);
  expect((await request(server, 'POST', '/api/public/auth/refresh', { refreshToken: 'made up' })).status).toBe(401);
});

it('tells an expired token from one that is over', async () => {
  const guest = await signIn(server, undefined, 'phone');
  const second = await signIn(server, undefined, 'phone');
  const ask = async (token: string) => request(server, 'GET', '/api/contacts', undefined, token);
  // Plain text, whereas an expired token is answered with a JSON error. The two forms keep
  // "refresh and try again" apart from "sign in again".
  const over = { status: 401, body: 'Invalid token' };

  server.controls.expireTokens();
  expect(await ask(guest.token)).toEqual({ status: 401, body: { error: 'The token has expired.' } });
  const { token } = (await request(server, 'POST', '/api/public/auth/refresh', { refreshToken: guest.refreshToken })).body;
  // These are the demo people whom each guest gets as contacts on creation.
  expect((await ask(token)).body.data).toHaveLength(3);

  // Puts the second guest's id into the claims and keeps the old signature. Both ids are real, so
  // only the check of the signature can notice the change.
  const [header, claims = '', signature] = token.split('.');
  const forged = Buffer.from(Buffer.from(claims, 'base64url').toString().replace(guest.id, second.id)).toString('base64url');
  expect(await ask(`${header}.${forged}.${signature}`)).toEqual(over);
  // The server issued this token itself, but for another use, and it must not open the ordinary
  // routes.
  expect(await ask((await request(server, 'GET', '/api/powersync/token', undefined, token)).body.token)).toEqual(over);

  // Signing out ends the token before its time has run out, and the refresh token with it.
  await request(server, 'POST', '/api/auth/logout', {}, token);
  expect(await ask(token)).toEqual(over);
  expect((await request(server, 'POST', '/api/public/auth/refresh', { refreshToken: guest.refreshToken })).status).toBe(401);
});

it('ends the connection of a session that gave way to another on the same device', async () => {
  const former = await goOnline(server, await signIn(server, 'amina@mivra.example', 'phone'));
  const other = await goOnline(server, await signIn(server, 'amina@mivra.example', 'tablet'));
  await signIn(server, 'amina@mivra.example', 'phone');
  // The server looks for ended sessions on a timer, so the socket closes a little after the
  // sign-in and the test has to wait for it.
  await soon(() => expect(former.socket.isConnected()).toBe(false));
  expect(other.socket.isConnected()).toBe(true);
});

it('keeps what belongs to others out of reach', async () => {
  const [mara, guest] = [await signIn(server, 'mara@mivra.example', 'm'), await signIn(server, undefined, 'g')];
  const [jonas] = server.people.filter((person) => person.firstName === 'Jonas');
  const { body: chat } = await mara.ask('POST', '/api/conversations', { type: 'direct', participants: [jonas?.id] });
  const [contact] = (await mara.ask('GET', '/api/contacts')).body.data;
  const { device } = (await mara.ask('POST', '/api/devices', { device_id: 'm', device_model: 'Web' })).body;
  // One body serves all the attempts that aren't GET; each route picks the fields it knows.
  const reaction = { id: 'r', message_id: 'm', user_id: mara.id, emoji: '👍', conversation_id: chat.id };
  // Things of others mostly answer 404, as if they didn't exist. The last two paths end in a
  // broken percent escape: 404 where no route fits, 400 where it stands for a user id.
  const attempts = [
    ['GET', `/api/conversations/${chat.id}`, 404],
    ['GET', `/api/conversations/${chat.id}/messages`, 404],
    ['PUT', `/api/conversations/${chat.id}/powersync`, 404],
    ['POST', `/api/conversations/${chat.id}/participants`, 404],
    ['PUT', `/api/participants/${chat.participants[0].id}`, 404],
    ['DELETE', `/api/contacts/${contact.id}`, 404],
    ['PUT', `/api/devices/${device.id}`, 404],
    ['POST', '/api/message-reactions', 403],
    ['GET', '/api/%E0%A4%A', 404],
    ['GET', '/api/users/%E0%A4%A', 400],
  ] as const;
  // The path is compared along with the status, so that a failure names the attempt it came from.
  for (const [method, path, status] of attempts)
    expect([
      path,
      (await guest.ask(method, path, method === 'GET' ? undefined : { ...reaction, participant_ids: [guest.id] })).status,
    ]).toEqual([path, status]);
  // Mara owns this participant, so the refusal comes from the null and not from a lack of access.
  expect((await mara.ask('PUT', `/api/participants/${chat.participants[0].id}`, { is_pinned: null })).status).toBe(422);
  // In an SQL LIKE pattern a bare % would match everybody; here it has to count as an ordinary
  // character.
  expect((await guest.ask('POST', '/api/users/search', { query: '%' })).body).toEqual({ users: [] });
});

it('shows an e-mail address to nobody who does not know it', async () => {
  const guest = await signIn(server, undefined, 'g');
  const [person] = server.people.filter(({ firstName }) => firstName === 'Jonas');
  const find = async (query: string) => (await guest.ask('POST', '/api/users/search', { query })).body.users;
  // Parts of an address find nobody, or it could be guessed piece by piece. The name finds Jonas
  // with the address left blank, and only the complete address finds him by it.
  expect([await find('mivra.example'), await find('jonas@')]).toEqual([[], []]);
  expect((await find('jonas')).map((hit: Json) => hit._source)).toEqual([expect.objectContaining({ alias: 'Jonas', email: '' })]);
  expect((await find('Jonas@mivra.example')).map((hit: Json) => hit._id)).toEqual([person?.id]);
  const seen = ['/api/users', `/api/users/${person?.id}`, '/api/search?q=jonas', '/api/contacts'];
  // Searches the whole answer as text, so an address in an unexpected field is caught as well.
  for (const path of seen) expect(JSON.stringify((await guest.ask('GET', path)).body)).not.toContain('@mivra.example');
});

it('takes only ids that every list can hold, and cuts names to what can be drawn', async () => {
  const mara = await signIn(server, 'mara@mivra.example', 'm');
  const create = (body: object) => mara.ask('POST', '/api/conversations', { type: 'group', participants: [], ...body });
  // A control character, a path, a space and an overlong id: each is refused, not cleaned up.
  // Device ids are held to this too.
  for (const id of ['a\u001eb', '../x', 'a b', 'x'.repeat(129)]) expect((await create({ id })).status).toBe(400);
  expect((await request(server, 'POST', '/api/public/auth/guest', { deviceId: 'a\u001fb' })).status).toBe(400);
  const name = async (text: string) => (await create({ name: text })).body.name;
  // Of 100,000 combining accents on one letter, eight stay.
  expect(await name(`Bach${'\u0301'.repeat(100_000)}`)).toBe(`Bach${'\u0301'.repeat(8)}`);
  // Each family is a joined sequence of 11 UTF-16 units, so nine make 99. The cut falls between
  // whole emoji, never inside one.
  expect(await name('👩‍👩‍👧‍👦'.repeat(50))).toBe('👩‍👩‍👧‍👦'.repeat(9));
});
