import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test('an add link that was opened signed out ends in the conversation; links that lead nowhere say so', async () => {
  const jonas = await world.enter('Jonas', { permissions: ['clipboard-read', 'clipboard-write'] });
  await jonas.page.getByRole('tab', { name: 'You' }).click();
  await jonas.page.getByRole('button', { name: 'QR code' }).click();
  await jonas.page.getByRole('img', { name: 'QR code' }).waitFor();
  await jonas.page.getByRole('button', { name: 'Share link' }).click();
  await jonas.page.getByText('The link is copied').waitFor();
  const text = await jonas.page.evaluate(() => navigator.clipboard.readText());
  const path = new URL(/https:\S+$/.exec(text)?.[0] ?? '').pathname;

  const { page, problems } = await world.person();
  await page.goto(world.address + path);
  await world.signIn(page, 'Amina', 'Message Jonas');
  const { pathname } = new URL(page.url());
  await page.getByRole('button', { name: 'Back' }).click();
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
