import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { attach } from './attach';
import { makePhoto } from './made-files';
import { open, write } from './talk';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test('an add link that was opened signed out ends in the conversation; links to nobody, oneself or somebody blocked say so', async () => {
  const jonas = await world.enter('Jonas', { permissions: ['clipboard-read', 'clipboard-write'] });
  await jonas.page.getByRole('tab', { name: 'You' }).click();
  await jonas.page.getByRole('button', { name: 'QR code' }).click();
  await jonas.page.getByRole('img', { name: 'QR code' }).waitFor();
  await jonas.page.getByRole('button', { name: 'Share link' }).click();
  await jonas.page.getByText('The link is copied').waitFor();
  const text = await jonas.page.evaluate(() => navigator.clipboard.readText());
  const link = /http:\S+$/.exec(text)?.[0] ?? '';
  const path = new URL(link).pathname;

  const { page, problems } = await world.person();
  await page.goto(link);
  const begun: string[] = [];
  page.on('request', (request) => request.method() === 'POST' && begun.push(new URL(request.url()).pathname));
  await page.getByRole('link', { name: 'Open in the browser' }).click();
  await world.signIn(page, 'Amina');
  // Any page could have led here, and would learn who its visitor is from the chat.
  const question = page.getByRole('alertdialog', { name: 'Chat with @Jonas?' });
  await question.waitFor();
  await page.waitForTimeout(1000);
  expect(begun).not.toContain('/api/conversations');
  await question.getByRole('button', { name: 'Chat' }).click();
  await page.getByPlaceholder('Message Jonas').waitFor();
  expect(begun).toContain('/api/conversations');
  const { pathname } = new URL(page.url());

  await page.getByRole('heading', { name: 'Jonas', exact: true }).click();
  await page.getByRole('button', { name: 'More' }).click();
  await page.getByRole('button', { name: 'Block' }).click();
  await page.getByRole('alertdialog', { name: 'Block Jonas?' }).getByRole('button', { name: 'Block' }).click();
  await back(page);
  await page.getByText('You have blocked Jonas.').waitFor();
  await page.goto(world.address + path);
  await page.getByText('You have blocked @Jonas').waitFor();
  await page.getByRole('button', { name: 'OK' }).click();
  await open(page, 'Jonas');
  await page.getByRole('button', { name: 'Unblock' }).click();
  await page.getByPlaceholder('Message Jonas').waitFor();
  await back(page);
  await page.getByRole('tab', { name: 'Chats' }).waitFor();

  await page.goto(`${world.address}/add/nobody%20here`);
  await page.getByText("There's no Mivra account called @nobody here.").waitFor();
  await page.goto(`${world.address}/add/%40amina`);
  await page.getByText("That's your own QR code.").waitFor();

  // The conversation's own address leads there as well, and once only.
  const second = await world.person();
  await second.page.goto(world.address + pathname);
  await world.signIn(second.page, 'Jonas', 'Message Amina');
  await second.page.getByRole('button', { name: 'Back' }).click();
  await second.page.getByRole('tab', { name: 'Chats' }).waitFor();
  expect([...jonas.problems, ...problems, ...second.problems]).toEqual([]);
}, 120_000);

const message = (page: Page, words: string) => page.getByRole('article', { name: words }).filter({ visible: true });
const back = (page: Page) => page.getByRole('button', { name: 'Back' }).filter({ visible: true }).click();
const drawnPictures = (page: Page) =>
  page.locator('[role=article] img').evaluateAll((images) => images.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length);

test('photos go on to three conversations, before the words about them; one that never answers holds up nobody', async () => {
  const [mara, jonas, amina] = await Promise.all(
    ['Mara', 'Jonas', 'Amina'].map((name) => world.person().then((person) => ({ ...person, name }))),
  );
  if (!mara || !jonas || !amina) throw new Error('somebody is missing');
  let silent = 'nothing yet';
  await mara.context.routeWebSocket(/\/socket/, (socket) => {
    const server = socket.connectToServer();
    socket.onMessage((frame) => {
      if (!String(frame).includes(`conversation:${silent}`)) server.send(frame);
    });
  });
  await mara.page.reload();
  await Promise.all([mara, jonas, amina].map(({ page, name }) => world.signIn(page, name)));

  await mara.page.getByRole('button', { name: 'New message' }).click();
  await mara.page.getByRole('button', { name: 'New Group' }).click();
  await mara.page.getByRole('checkbox', { name: 'Amina' }).click();
  await mara.page.getByRole('button', { name: 'Next' }).click();
  await mara.page.getByLabel('Group name').fill('Allotment');
  await mara.page.getByRole('button', { name: 'Create' }).click();
  await mara.page.getByPlaceholder('Message Allotment').waitFor();
  silent = new URL(mara.page.url()).pathname.split('/').at(-1) ?? '';
  await back(mara.page);

  await open(jonas.page, 'Mara');
  await attach(jonas.page, 'Select Photos & Videos', await Promise.all([1, 2].map((number) => makePhoto(jonas.page, number))));
  await write(jonas.page, 'from the lake');
  await open(mara.page, 'Jonas');
  await mara.page.getByPlaceholder('Message Jonas').fill('a draft');
  await message(mara.page, 'from the lake').click({ button: 'right' });
  await mara.page.getByRole('menuitem', { name: 'Forward' }).click();
  for (const name of ['Allotment', 'Amina', 'Sunday hike']) await mara.page.getByRole('checkbox', { name }).click();
  expect(await mara.page.getByRole('checkbox', { name: 'Jonas' }).count()).toBe(0);
  await mara.page.getByPlaceholder('Add a message').fill('Look at this');
  await mara.page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true }).click();
  await mara.page.getByText('Sent to 2 of 3 conversations').waitFor();
  await mara.page.getByText('1 of 3 conversations get it as soon as they can be reached.').waitFor({ timeout: 60_000 });

  for (const name of ['Mara', 'Sunday hike']) {
    await open(amina.page, name);
    await message(amina.page, 'Look at this').waitFor();
    await expect.poll(() => drawnPictures(amina.page)).toBe(2);
    const top = async (words: string) => (await message(amina.page, words).boundingBox())?.y ?? Number.NaN;
    expect(await top('from the lake')).toBeLessThan(await top('Look at this'));
    await back(amina.page);
  }
  // The draft is where it was, and what couldn't be reached gets its messages now.
  expect(await mara.page.getByPlaceholder('Message Jonas').inputValue()).toBe('a draft');
  silent = 'nobody';
  await open(amina.page, 'Allotment');
  await message(amina.page, 'Look at this').waitFor({ timeout: 60_000 });
  expect([...mara.problems, ...jonas.problems, ...amina.problems]).toEqual([]);
}, 240_000);

test('a text shared by address, with a picture, goes to two conversations; left unsent it is gone', async () => {
  const [mara, jonas] = await Promise.all([world.person(), world.enter('Jonas')]);
  const address = `${world.address}/share?text=Look%20here&url=https%3A%2F%2Flake.example%2F`;
  await mara.page.goto(address);
  await world.signIn(mara.page, 'Mara', 'Select conversations to share');
  await back(mara.page);
  await mara.page.getByRole('tab', { name: 'Chats' }).waitFor();

  await mara.page.goto(address);
  const field = mara.page.getByPlaceholder('Select conversations to share');
  await expect.poll(() => field.inputValue()).toBe('Look here\n\nhttps://lake.example/');
  await mara.page.getByRole('checkbox', { name: 'Jonas' }).click();
  await attach(mara.page, 'Select Photos & Videos', [await makePhoto(mara.page, 7)]);
  await mara.page.getByRole('checkbox', { name: 'Sunday hike' }).click();
  await mara.page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true }).click();
  await mara.page.getByRole('tab', { name: 'Chats' }).waitFor();
  for (const name of ['Mara', 'Sunday hike']) {
    await open(jonas.page, name);
    await message(jonas.page, 'Look here').waitFor();
    await expect.poll(() => drawnPictures(jonas.page)).toBe(1);
    await back(jonas.page);
  }
  await open(mara.page, 'Jonas');
  expect(await mara.page.getByPlaceholder('Message Jonas').inputValue()).toBe('');
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 120_000);
