/*
 * Runs the push-token functions against a started server with one signed-in device, checking what
 * is posted for each token and how a slow push service is handled. Both tests share the server and
 * the device, which are opened once and closed at the end. The spy on `pushMessages.token` gets
 * its answers in the second test.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { settings } from '@/platform/basics/settings';
import { pushMessages } from '@/platform/system/push-messages';
import { type RunningServer, startServer } from '../../../server/start';
import { type SignedInDevice, signedInDevice } from '../../../test/signed-in-device';
import { apiClient } from './api-client';
import { fetchPushToken, keepPushToken, updateUserFcmToken } from './push-token';

let server: RunningServer;
let phone: SignedInDevice;
const tokens = vi.spyOn(pushMessages, 'token');

beforeAll(async () => {
  server = await startServer();
  settings.serverUrl = server.url;
  settings.graphqlUrl = `${server.url}/graphql`;
  phone = await signedInDevice(server, 'mara@mivra.example', 'mara-phone');
});
afterAll(async () => {
  await phone.close();
  await server.close();
});

test('the server is told of the last token when there is a new one, and takes none for somebody else', async () => {
  // `keepPushToken` catches a refusal from the server and only logs it, so this spy is how the
  // test learns whether a change was accepted.
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(apiClient, 'post');
  const keep = (token: string, userId = phone.userId) => phone.on(() => keepPushToken(userId, token, updateUserFcmToken));
  for (const token of ['first', 'first', 'second']) await keep(token);
  expect(failed).not.toHaveBeenCalled();
  const told = vi.mocked(apiClient.post).mock.calls.map(([, body]) => (body as { variables: { input: object } }).variables.input);
  // The second 'first' finds the same token stored, so nothing is to be removed. Only 'second'
  // differs from what is stored and names 'first' for removal.
  expect(told).toEqual([
    { userID: phone.userId, insertFcmToken: 'first', removeFcmToken: '' },
    { userID: phone.userId, insertFcmToken: 'first', removeFcmToken: '' },
    { userID: phone.userId, insertFcmToken: 'second', removeFcmToken: 'first' },
  ]);
  // Were there no second person, the id would be undefined and the default, the phone's own user,
  // would step in: then no refusal would come.
  await keep('third', server.people[1]?.id);
  expect(failed).toHaveBeenCalledOnce();
});

test('a service that needs a moment is asked again, but not for ever', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  pushMessages.tokenTries = 2;
  tokens.mockRejectedValueOnce(new Error('not yet')).mockResolvedValueOnce('here');
  expect(await fetchPushToken()).toBe('here');
  // An empty token counts as a failed try just as a rejection does. With two tries there is one
  // wait of 500 ms, and none after the last.
  tokens.mockResolvedValue('');
  await expect(fetchPushToken()).rejects.toThrow('Unable to fetch FCM token after retries');
});
