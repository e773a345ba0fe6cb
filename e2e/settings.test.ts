/*
 * Checks that settings and screens hold up across restarts, sign-outs and lost connections. Both
 * tests share one world but open their own person, and at the end each expects the list of
 * problems gathered for that person to be empty. Going offline always comes after the step that
 * loads what the offline part needs.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test('a chosen appearance stays; a sign-out without a connection leaves an empty app to the next person', async () => {
  const { page, context, problems } = await world.person({ colorScheme: 'light' });
  // Reads the computed colour anew at each call, so the same label can be compared before the
  // change, after it and after a restart.
  const ink = () =>
    page
      .getByText('Appearance', { exact: true })
      .first()
      .evaluate((text) => getComputedStyle(text).color);
  const openSettings = async () => {
    await page.getByRole('tab', { name: 'You' }).click();
    await page.getByRole('button', { name: 'Settings' }).click();
  };
  await page.getByRole('button', { name: 'Try the demo' }).click();
  await openSettings();
  const light = await ink();
  await page.getByText('Appearance').click();
  await page.getByRole('button', { name: 'Dark' }).click();
  await expect.poll(ink).not.toBe(light);

  // Dark from the first moment, however long the app takes to come.
  await page.route('**/*.js', (route) => route.abort());
  // With every script file aborted, the black background can only come from the document itself
  // and not from the loaded app.
  await page.goto(world.address);
  expect(await page.evaluate(() => getComputedStyle(document.body).backgroundColor)).toBe('rgb(0, 0, 0)');
  await page.unroute('**/*.js');

  await page.goto(world.address);
  await openSettings();
  await page.getByText('Dark', { exact: true }).waitFor();
  expect(await ink()).not.toBe(light);

  await context.setOffline(true);
  await page.getByText('Logout').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
  await page.getByRole('button', { name: 'Try the demo' }).waitFor();
  // The local sign-out had to finish without a connection; the next person needs the server again
  // to log in.
  await context.setOffline(false);

  // Somebody whom the last person had in their list sees their own chats, not the other's.
  const amina = world.server.people[2];
  // The index may find nobody, and the check also narrows the type for the lines below.
  if (!amina) throw new Error('the server has too few people');
  await page.getByRole('button', { name: 'Sign in' }).click();
  await page.getByLabel('Email').fill(amina.email);
  await page.getByLabel('Password', { exact: true }).fill(amina.password);
  await page.getByRole('button', { name: 'Log in' }).click();
  await page.getByText('Sunday hike').first().waitFor();
  await page.getByRole('tab', { name: 'You' }).click();
  await page.getByText(`${amina.firstName} ${amina.lastName}`).waitFor();
  expect(problems).toEqual([]);
});

test('a screen that was never opened opens in a tunnel', async () => {
  const { page, context, problems } = await world.enter('Jonas');
  // This function is sent to the page as text, so it may use only its argument and the page's own
  // globals.
  const isLoaded = (screen: string) => performance.getEntriesByType('resource').some(({ name }) => name.includes(screen));
  // Nobody has opened the screen yet, so its code must have been fetched ahead. Going offline
  // before that would make the result a matter of timing.
  await page.waitForFunction(isLoaded, 'StorageDataScreen');
  await context.setOffline(true);
  await page.getByRole('tab', { name: 'You' }).click();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByText('Data and storage').click();
  await page.getByText('Cloud Backup & Storage').click();
  await page.getByText('Storage and Data').waitFor();
  expect(problems).toEqual([]);
});
