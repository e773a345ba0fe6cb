/*
 * Covers the ways into the app: the demo, a login with wrong and right entries, and a start
 * without a connection. The tests share a world except the first, which shuts its server down and
 * would take it away from the others. Error texts are matched word for word, so a changed wording
 * has to be changed here too.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test('the demo opens the tabs, and a reload without the server still does', async () => {
  const own = await openWorld();
  try {
    const { page, problems } = await own.person();
    await page.getByRole('button', { name: 'Try the demo' }).click();
    await page.getByRole('tab', { name: 'Chats' }).waitFor();
    await page.getByRole('tab', { name: 'You' }).click();

    await own.server.close();
    // The demo was started while the server ran. With the server gone, the tabs must come from
    // what the browser has kept, and the first screen must not return.
    await page.reload();
    await page.getByRole('tab', { name: 'Chats' }).waitFor();
    expect(await page.getByRole('button', { name: 'Try the demo' }).count()).toBe(0);
    expect(problems).toEqual([]);
  } finally {
    await own.close();
  }
});

test('signing in says what is wrong, and lets the right password in', async () => {
  const { page } = await world.person();
  // Waits until the message is gone before returning, so that the next call can't press the button
  // of the one just closed.
  const answer = async (text: string) => {
    await page.getByText(text).waitFor();
    await page.getByRole('button', { name: 'OK' }).last().click();
    await page.getByText(text).waitFor({ state: 'detached' });
  };
  const logIn = page.getByRole('button', { name: 'Log in' });
  await page.getByRole('button', { name: 'Sign in' }).click();

  // With both fields empty, two dialogs come one after the other, and the fields are marked as
  // well.
  await logIn.click();
  await answer('Please enter a valid email address');
  await answer('Password must be more than 5 characters');
  await page.getByText('Email is required').waitFor();
  await page.getByText('Password is required').waitFor();

  const [person] = world.server.people;
  if (!person) throw new Error('the server has no people');
  // The spaces around the address are deliberate: the login further down succeeds with them still
  // in the field.
  await page.getByLabel('Email').fill(` ${person.email} `);
  const password = page.getByLabel('Password', { exact: true });
  await password.fill('not the password');
  // An impatient person presses again before the answer is there.
  const tries: (() => Promise<void>)[] = [];
  await page.route('**/auth/login', (route) => void tries.push(() => route.continue()));
  // The route holds back each login and keeps the function that would let it go. Three presses
  // must therefore leave exactly one entry in the list; that one is then released to get its
  // refusal from the server.
  for (let press = 0; press < 3; press++) await password.press('Enter');
  await expect.poll(() => tries.length).toBe(1);
  await tries[0]?.();
  await page.unroute('**/auth/login');
  await page.getByText('Login Error').waitFor();
  await page.getByRole('button', { name: 'OK' }).press('Enter');
  // Closing the dialog by keyboard must put the focus back into the password field, ready for
  // another try.
  await expect.poll(() => password.evaluate((field) => field === document.activeElement)).toBe(true);

  await password.fill(person.password);
  await logIn.click();
  await page.getByRole('tab', { name: 'Chats' }).waitFor();
});

test('without a server the demo says so', async () => {
  const { page, context } = await world.person();
  await page.getByRole('button', { name: 'Try the demo' }).waitFor();
  // The button is there first, so the app has loaded and only the demo's own request meets the
  // lost connection.
  await context.setOffline(true);
  await page.getByRole('button', { name: 'Try the demo' }).click();
  await page.getByText("Couldn't start the demo").waitFor();
  await page.getByText("Couldn't reach the server. Check your connection and try again.").waitFor();
});
