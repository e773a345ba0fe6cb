import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

const open = ({ page }: Person, group: string) => page.getByRole('button', { name: group }).click();
const back = ({ page }: Person) => page.getByRole('button', { name: 'Back' }).last().click();
const message = ({ page }: Person, text: string) => page.getByRole('article', { name: text });
const farewell = ({ page }: Person) => page.getByText('You are no longer in this group.');

async function write({ page }: Person, text: string) {
  await page.getByPlaceholder(/^Message /).fill(text);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
}

async function choose({ page }: Person, option: string) {
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: option }).click();
}

const member = ({ page }: Person, name: string, status: string | RegExp) =>
  page.getByRole('listitem').filter({ hasText: name }).filter({ hasText: status });

async function add(person: Person, ...names: string[]) {
  const { page } = person;
  await choose(person, 'Settings');
  await page.getByRole('button', { name: 'Add Members' }).click();
  for (const name of names) await page.getByRole('checkbox', { name }).click();
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  for (const name of names) await member(person, name, /Active|Pending/).waitFor();
  await back(person);
}

async function askToRemove({ page }: Person) {
  await page.getByRole('button', { name: 'Remove from Group' }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
}

async function remove(person: Person, name: string) {
  await choose(person, 'Settings');
  await person.page.getByRole('button', { name }).click();
  await askToRemove(person);
  await member(person, name, 'Left').waitFor();
  await back(person);
}

test('a group is made, grows, loses members and gets them back', async () => {
  const [mara, jonas, amina] = await Promise.all([world.enter('Mara'), world.enter('Jonas'), world.enter('Amina')]);
  await mara.page.getByRole('button', { name: 'New message' }).click();
  await mara.page.getByRole('button', { name: 'New Group' }).click();
  const chooseJonas = async () => {
    await mara.page.getByRole('checkbox', { name: 'Jonas' }).click();
    await mara.page.getByRole('button', { name: 'Next' }).click();
  };
  await chooseJonas();
  await mara.page.getByRole('button', { name: 'Create' }).waitFor();
  // Whoever loads the page anew chooses again, instead of making a group of one.
  await mara.page.reload();
  await chooseJonas();
  await mara.page.getByLabel('Group name').fill(' Choir ');
  await mara.page.getByRole('button', { name: 'Create' }).click();
  await mara.page.getByRole('heading', { name: 'Choir', exact: true }).waitFor();
  await write(mara, 'Rehearsal at seven');
  await open(jonas, 'Choir');
  await message(jonas, 'Rehearsal at seven').waitFor();

  await add(mara, 'Amina');
  await write(mara, 'Welcome Amina');
  await open(amina, 'Choir');
  await message(amina, 'Welcome Amina').waitFor();
  expect(await message(amina, 'Rehearsal at seven').count()).toBe(0);

  await remove(mara, 'Jonas');
  await farewell(jonas).waitFor();
  await write(mara, 'Jonas has lost his voice');
  await message(amina, 'Jonas has lost his voice').waitFor();

  // Who leaves right after a tunnel is heard to the last word, and back among their chats, which list this one no longer.
  await amina.context.setOffline(true);
  for (const text of ['It was lovely', 'Farewell']) await write(amina, text);
  await choose(amina, 'Leave Chat');
  await amina.page.getByText("2 messages can't be sent without a connection.").waitFor();
  await amina.page.getByRole('button', { name: 'Cancel' }).click();
  await amina.context.setOffline(false);
  await choose(amina, 'Leave Chat');
  await amina.page.getByRole('button', { name: 'Leave', exact: true }).click();
  await message(mara, 'Farewell').waitFor();
  await amina.page.getByRole('button', { name: 'Sunday hike' }).waitFor();
  await expect.poll(() => amina.page.getByRole('button', { name: 'Choir' }).count()).toBe(0);

  // Who comes back finds what they had, and reads on from there.
  await add(mara, 'Amina', 'Jonas');
  await write(mara, 'All together again');
  await message(jonas, 'All together again').waitFor();
  expect(await message(jonas, 'Jonas has lost his voice').count()).toBe(0);
  await write(jonas, 'My voice is back');
  await message(mara, 'My voice is back').waitFor();

  // Who left by herself is asked first, and then reads and writes at once.
  await open(amina, 'Choir');
  await amina.page.getByText('Join Choir again?').waitFor();
  await message(amina, 'Welcome Amina').waitFor();
  await amina.page.getByRole('button', { name: 'Accept' }).click();
  await write(amina, 'Here I am');
  for (const person of [mara, jonas]) await message(person, 'Here I am').waitFor();
  await write(mara, 'Now we are complete');
  await message(amina, 'Now we are complete').waitFor();
  expect(await message(amina, 'All together again').count()).toBe(0);
  expect([mara, jonas, amina].flatMap(({ problems }) => problems)).toEqual([]);
}, 120_000);

test('whoever is removed while their device is offline reads what is from before, and nothing after', async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  const { controls, people } = world.server;
  for (const person of [mara, jonas]) await open(person, 'Sunday hike');
  await write(mara, 'The bus leaves at nine');
  await message(jonas, 'The bus leaves at nine').waitFor();

  await jonas.context.setOffline(true);
  controls.dropSockets(people.find(({ alias }) => alias === 'Jonas')?.id);
  await write(mara, 'Bring water');
  await remove(mara, 'Jonas');
  await write(mara, 'We meet at the mill instead');

  await jonas.context.setOffline(false);
  await farewell(jonas).waitFor();
  await message(jonas, 'Bring water').waitFor();

  // Nobody counts as removed before the server has done it.
  await choose(mara, 'Settings');
  await mara.page.getByRole('button', { name: 'Amina' }).click();
  await mara.context.setOffline(true);
  await askToRemove(mara);
  await mara.page.getByText("Couldn't remove Amina").waitFor();
  await mara.page.getByRole('button', { name: 'OK' }).click();
  await mara.context.setOffline(false);
  // What was done counts as done, though its answer got lost.
  controls.loseAnswers();
  await mara.page.getByRole('button', { name: 'Make group admin' }).click();
  await mara.page.getByText('Options', { exact: true }).waitFor({ state: 'detached' });
  await member(mara, 'Amina', 'Admin').filter({ hasText: 'Active' }).waitFor();
  expect(await message(jonas, 'We meet at the mill instead').count()).toBe(0);
}, 120_000);
