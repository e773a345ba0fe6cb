/*
 * Two signed-in people, each on a page of their own, come to share a conversation that starts from
 * a search, and its first message is followed to the other side. The steps build on each other, so
 * their order matters: the creating request is held back by a promise while something else is
 * written, then let go. Later the server is stopped and started again, to see what the browser
 * keeps by itself. Problems gathered on both pages must be none at the end.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
// If openWorld fails, world is still undefined, and the question mark keeps the closing from
// adding an error of its own.
afterAll(() => world?.close());

test('a friend is found by name, wherever they are looked for, and both are in the same conversation', async () => {
  const [jonas, amina] = await Promise.all([world.enter('Jonas'), world.enter('Amina')]);
  // Who isn't among the chats yet is found from there all the same.
  await jonas.page.getByPlaceholder('Search').fill('amina@mivra.example');
  await jonas.page.getByRole('button', { name: 'Search all people' }).click();
  let letGo = () => {};
  const isHeld = new Promise<void>((done) => {
    letGo = done;
  });
  // This must stand before the click on Amina, whose request it catches. The request itself waits,
  // so the server hears of it only after letGo.
  await jonas.page.route('**/api/conversations', async (request) => {
    await isHeld;
    await request.continue();
  });
  await jonas.page.getByRole('button', { name: /Amina Diallo/ }).click();
  // Whoever writes to somebody else by the time the chat is made goes on there.
  await jonas.page.getByRole('button', { name: 'Back' }).click();
  await jonas.page.getByRole('button', { name: /Mara/ }).click();
  await jonas.page.getByPlaceholder('Message Mara').fill('Are you');
  // The wait begins before letGo, as an answer that came in between would be missed.
  const made = jonas.page.waitForResponse('**/api/conversations');
  letGo();
  await made;
  // A late jump to the new chat gets half a second to happen. The next fill needs Mara's field and
  // would time out if the page had moved on to Amina.
  await jonas.page.waitForTimeout(500);
  await jonas.page.getByPlaceholder('Message Mara').fill('');
  await jonas.page.getByRole('button', { name: 'Back' }).click();
  await jonas.page.getByRole('button', { name: /Amina/ }).click();
  await jonas.page.getByPlaceholder('Message Amina').fill('Hello from the station');
  await jonas.page.getByRole('button', { name: 'Send', exact: true }).click();

  const row = amina.page.getByRole('button', { name: /Jonas.*Hello from the station/ });
  await row.getByLabel('1 unread').waitFor();
  await row.click();
  await amina.page.getByPlaceholder('Message Jonas').waitFor();
  await amina.page.getByText('Hello from the station').last().waitFor();
  const address = (page: typeof jonas.page) => new URL(page.url()).pathname;
  expect(address(amina.page)).toBe(address(jonas.page));

  // What was read stays read, also after a start without the server.
  await amina.page.getByRole('button', { name: 'Back' }).click();
  await row.waitFor();
  // Waiting for detached also succeeds where a mark never was, so the row is awaited first: a list
  // not yet drawn would pass.
  await row.getByLabel(/unread/).waitFor({ state: 'detached' });
  // Nobody closes the app in the same moment.
  await amina.page.waitForTimeout(1000);
  await world.server.controls.stop();
  await amina.page.reload();
  await row.waitFor();
  await row.getByLabel(/unread/).waitFor({ state: 'detached' });
  await world.server.controls.start();

  // Whoever has a conversation isn't offered for a second one.
  await jonas.page.getByRole('button', { name: 'Back' }).click();
  await jonas.page.getByRole('button', { name: /Amina.*Hello from the station/ }).waitFor();
  await jonas.page.getByRole('button', { name: 'New message' }).click();
  await jonas.page.getByPlaceholder('Search your friend').fill('amina');
  await jonas.page.getByRole('button', { name: 'Search your chats' }).click();
  await jonas.page.getByRole('heading', { name: 'Conversations' }).waitFor();
  await jonas.page.getByRole('button', { name: /Amina.*Hello from the station/ }).click();
  await jonas.page.getByPlaceholder('Message Amina').waitFor();
  expect([...jonas.problems, ...amina.problems]).toEqual([]);
}, 120_000);
