/*
 * Runs the key routes against a real server: Mara's phone registers keys, Jonas and Amina fetch
 * them. All tests share one server and its store, so their order matters: the first expects no
 * keys at all, and prekeys given out in one test stay given out in the next.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { signIn, type TestPerson } from '../test-person';

let server: RunningServer;
let mara: TestPerson;
let jonas: TestPerson;

beforeAll(async () => {
  server = await startServer();
  mara = await signIn(server, 'mara@mivra.example', 'phone');
  jonas = await signIn(server, 'jonas@mivra.example', 'tablet');
});
afterAll(() => server.close());

/**
 * Ids count from 1 in every call, so the same public key can turn up under another id, as it does
 * when a device numbers anew.
 */
const keys = (identityKey: string, ...prekeys: string[]) => ({
  registrationId: 77,
  deviceId: 'phone',
  identityKey,
  signedPrekey: { id: 1, publicKey: `signed by ${identityKey}`, signature: 'signature' },
  prekeys: prekeys.map((publicKey, i) => ({ id: i + 1, publicKey })),
});
/**
 * Each call uses a prekey up, and counts towards what Jonas may have in an hour.
 */
const takePrekey = async () => (await jonas.ask('GET', `/api/keys/bundle/${mara.id}/phone`)).body.oneTimePrekey?.publicKey;

it('gives each prekey out once, also when the device repeats it or numbers anew', async () => {
  expect((await jonas.ask('GET', `/api/keys/bundle/${mara.id}/phone`)).status).toBe(404);
  expect((await jonas.ask('GET', `/api/users/${mara.id}/devices`)).body).toEqual({ devices: [] });
  // Jonas is signed in on the tablet, and these keys name the phone.
  expect((await jonas.ask('POST', '/api/keys/register', keys('forged', 'x'))).status).toBe(403);

  await mara.ask('POST', '/api/keys/register', keys('identity', 'a', 'b'));
  expect((await jonas.ask('GET', `/api/keys/bundle/${mara.id}/phone`)).body).toEqual({
    registrationId: 77,
    identityKey: 'identity',
    signedPrekey: { id: 1, publicKey: 'signed by identity', signature: 'signature' },
    oneTimePrekey: { id: 1, publicKey: 'a' },
  });
  // Only c is new. The repeated a went out with the bundle above and stays used, so b and c are
  // left.
  await mara.ask('POST', '/api/keys/prekeys/replenish', { prekeys: [...keys('', 'a', 'b', 'c').prekeys] });
  expect([await takePrekey(), await takePrekey(), await takePrekey()]).toEqual(['b', 'c', undefined]);

  await mara.ask('POST', '/api/keys/register', keys('identity', 'd', 'e'));
  // The second list drops d, which nobody got. It repeats e, still free, and a, used long ago, so
  // e alone is left.
  await mara.ask('POST', '/api/keys/register', keys('identity', 'e', 'a'));
  expect([await takePrekey(), await takePrekey()]).toEqual(['e', undefined]);
  expect((await jonas.ask('GET', `/api/users/${mara.id}/devices`)).body).toEqual({ devices: [{ deviceId: 'phone' }] });
});

it('knows whether a device is registered, with which identity, and how many prekeys it has left to give out', async () => {
  // The signs +, / and = mean something else in a query unless they are escaped, which
  // URLSearchParams does below.
  await mara.ask('POST', '/api/keys/register', keys('id+/=', 'x', 'y', 'z'));
  await takePrekey();
  const status = async (person: TestPerson, identityKey: string) =>
    (await person.ask('GET', `/api/keys/status?${new URLSearchParams({ deviceId: person.deviceId, identityKey })}`)).body;
  expect(await status(mara, 'id+/=')).toEqual({ registered: true, identityKeyMatches: true, availablePrekeys: 2 });
  expect(await status(mara, 'other')).toEqual({ registered: true, identityKeyMatches: false, availablePrekeys: 2 });
  expect(await status(jonas, 'id+/=')).toEqual({ registered: false, identityKeyMatches: false, availablePrekeys: 0 });
});

it('gives one person a few prekeys of a device only, so that others find some too', async () => {
  // With 15 prekeys, Amina's ten leave five, so her eleventh bundle lacks one because of her limit
  // and not for want of keys. Jonas has had five so far and still gets one.
  const prekeys = Array.from({ length: 15 }, (_, n) => `k${n}`);
  await mara.ask('POST', '/api/keys/register', { ...keys('identity', ...prekeys), deviceId: 'phone' });
  const amina = await signIn(server, 'amina@mivra.example', 'laptop');
  const take = async () => (await amina.ask('GET', `/api/keys/bundle/${mara.id}/phone`)).body;
  for (let i = 0; i < 10; i++) expect((await take()).oneTimePrekey).toBeDefined();
  expect(await take()).toMatchObject({ identityKey: 'identity', signedPrekey: { id: 1 } });
  expect((await take()).oneTimePrekey).toBeUndefined();
  expect(await takePrekey()).toBeDefined();
});
