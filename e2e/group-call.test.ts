import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signIn } from '../server/test-person';
import { open } from './talk';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

const press = ({ page }: Person, name: string) => page.getByRole('button', { name, exact: true }).click();
const rings = (page: Page, who: string) => page.getByRole('alertdialog', { name: `${who} is calling`, exact: false });
const timer = ({ page }: Person) => page.getByRole('dialog').getByRole('timer');
const seconds = async (person: Person) => {
  const [minutes = 0, rest = 0] = ((await timer(person).textContent()) ?? '').split(':').map(Number);
  return minutes * 60 + rest;
};
/** longer than somebody who is gone is waited for */
const GONE_AFTER_MS = 38_000;

async function guest() {
  const person = await world.person();
  const signedIn = person.page.waitForResponse((response) => response.url().endsWith('/auth/guest') && response.ok());
  await press(person, 'Try the demo');
  const { user } = await (await signedIn).json();
  await person.page.getByRole('tab', { name: 'Chats' }).waitFor();
  return { ...person, id: user._id as string, name: user.alias as string };
}

test('in a group’s call who reloads stays, who comes later joins, and who lets it ring is left in peace; of two callers the first rings on', async () => {
  const [mara, jonas, amina, kim] = await Promise.all([world.enter('Mara'), world.enter('Jonas'), world.enter('Amina'), guest()]);
  const maker = await signIn(world.server, 'mara@mivra.example', 'desk');
  const participants = ['Jonas', 'Amina'].map((alias) => world.server.people.find((one) => one.alias === alias)?.id);
  const { body: choir } = await maker.ask('POST', '/api/conversations', { type: 'group', name: 'Sunday choir', participants });

  await open(mara.page, 'Sunday choir');
  await press(mara, 'Voice call');
  // Whose call it is stands beside the caller, and above those who talk.
  await rings(amina.page, 'Mara').getByText('Sunday choir').waitFor();
  await press(jonas, 'Accept call');
  for (const person of [mara, jonas]) {
    await timer(person).waitFor();
    await person.page.getByRole('dialog', { name: 'Call with Sunday choir' }).waitFor();
  }
  await mara.page.getByRole('dialog').getByText('Jonas', { exact: true }).waitFor();

  await jonas.page.reload();
  const reloadedAt = Date.now();
  await timer(jonas).waitFor();

  world.server.controls.ringOut();
  await rings(amina.page, 'Mara').waitFor({ state: 'detached' });
  await amina.page.reload();
  const rang = rings(amina.page, 'Mara')
    .waitFor({ timeout: 5000 })
    .then(
      () => true,
      () => false,
    );

  await maker.ask('POST', '/api/participants', { conversation_id: choir.id, user_id: kim.id });
  await open(kim.page, 'Sunday choir');
  await press(kim, 'Voice call');
  await timer(kim).waitFor();
  for (const { page } of [mara, jonas]) await page.getByRole('dialog').getByText(new RegExp(kim.name)).waitFor();
  expect(await rang).toBe(false);

  await mara.page.waitForTimeout(Math.max(0, reloadedAt + GONE_AFTER_MS - Date.now()));
  for (const person of [mara, jonas, kim]) expect(await timer(person).count()).toBe(1);
  expect(Math.abs((await seconds(mara)) - (await seconds(jonas)))).toBeLessThan(4);
  for (const person of [kim, mara]) await press(person, 'Hang up');
  await timer(jonas).waitFor({ state: 'detached' });

  for (const { page } of [jonas, amina]) await open(page, 'Mara');
  await press(jonas, 'Voice call');
  await rings(mara.page, 'Jonas').waitFor();
  await press(amina, 'Voice call');
  await amina.page.getByRole('dialog').getByText('Waiting').waitFor();
  await press(amina, 'Hang up');
  await press(mara, 'Accept call');
  await Promise.all([timer(mara).waitFor(), timer(jonas).waitFor()]);
  await mara.page.getByRole('dialog', { name: 'Call with Jonas' }).waitFor();
  expect([mara, jonas, amina, kim].flatMap(({ problems }) => problems)).toEqual([]);
}, 240_000);
