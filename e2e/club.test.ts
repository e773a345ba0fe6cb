import { afterAll, beforeAll, expect, test } from 'vitest';
import { signIn } from '../server/test-person';
import { attach } from './attach';
import { makePhoto } from './made-files';
import { open, write } from './talk';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

const message = ({ page }: Person, text: string | RegExp) => page.getByRole('article', { name: text });
let groups = 0;
/** A test that is tried again makes another group. */
const named = (name: string) => `${name} ${++groups}`;
const back = ({ page }: Person) => page.getByRole('button', { name: 'Back' }).last().click();

async function choose({ page }: Person, option: string) {
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: option }).click();
}

/** Somebody without an account, and what they are called. */
async function guest() {
  const person = await world.person();
  const signedIn = person.page.waitForResponse((response) => response.url().endsWith('/auth/guest') && response.ok());
  await person.page.getByRole('button', { name: 'Try the demo' }).click();
  const { user } = await (await signedIn).json();
  await person.page.getByRole('tab', { name: 'Chats' }).waitFor();
  return { ...person, id: user._id as string, name: user.alias as string };
}

test('a club of an owner, admins, members and guests, one of whom has never signed in, outlives its owner', async () => {
  const name = named('Rowing club');
  const [mara, jonas, kim, lee] = await Promise.all([world.enter('Mara'), world.enter('Jonas'), guest(), guest()]);
  const everybody = [mara, jonas, kim, lee];
  const maker = await signIn(world.server, 'mara@mivra.example', 'desk');
  const [, { id: jonasId } = { id: '' }, { id: aminaId } = { id: '' }] = world.server.people;
  const { body: club } = await maker.ask('POST', '/api/conversations', {
    type: 'group',
    name,
    participants: [aminaId, jonasId, kim.id, lee.id],
    settings: { can_edit_group_settings: true },
  });
  for (const id of [aminaId, jonasId]) {
    const place = club.participants.find((one: { user_id: string }) => one.user_id === id);
    await maker.ask('PUT', `/api/participants/${place.id}`, { role: 'Admin' });
  }
  for (const { page } of everybody) await open(page, name);

  // Whoever has mentioned somebody sees what they have just sent.
  const offered = lee.page.getByText('Jonas Weber');
  await lee.page.getByPlaceholder(/^Message /).pressSequentially('Ask @Jonas ');
  await offered.waitFor();
  await lee.page.getByRole('button', { name: 'Send', exact: true }).click();
  await message(jonas, 'Ask @Jonas').waitFor();
  expect(await offered.count()).toBe(0);

  // Whoever lets messages vanish is named to everybody.
  await choose(kim, 'Settings');
  await kim.page.getByRole('button', { name: 'Group Settings' }).click();
  await kim.page.getByText('Auto Delete Messages').click();
  await kim.page.getByText('5 Seconds').click();
  for (const { page } of [mara, jonas, lee])
    await page.getByText(`${kim.name} set new messages to delete themselves after 5 seconds`).waitFor();
  await back(kim);
  await back(kim);
  await write(lee.page, 'Gone in a moment');
  await message(mara, 'Gone in a moment').waitFor();
  await message(mara, 'Gone in a moment').waitFor({ state: 'detached' });
  await maker.ask('PUT', `/api/conversations/${club.id}`, { auto_delete_messages: null });
  await jonas.page.getByText('Mara turned off that messages delete themselves').waitFor();

  // Whoever is blocked doesn't see here either who is writing.
  const desk = await signIn(world.server, 'jonas@mivra.example', 'desk');
  await desk.ask('POST', '/api/contacts', { contact_user_id: lee.id, is_blocked: true });
  await jonas.page.getByPlaceholder(/^Message /).pressSequentially('Who is');
  await kim.page.getByLabel('Jonas is typing').waitFor();
  expect(await lee.page.getByLabel('Jonas is typing').count()).toBe(0);
  await jonas.page.getByPlaceholder(/^Message /).fill('');

  // A stranger's group rings nobody who hasn't written there.
  const stranger = await signIn(world.server, undefined, 'stranger');
  const { body: prize } = await stranger.ask('POST', '/api/conversations', { type: 'group', name: 'You have won', participants: [kim.id] });
  const ring = () => stranger.ask('POST', '/api/calls/initiate', { conversation_id: prize.id, call_type: 'voice' });
  const { body: call } = await ring();
  await back(kim);
  await open(kim.page, 'You have won');
  const decline = kim.page.getByRole('button', { name: 'Decline call' });
  expect(await decline.count()).toBe(0);
  await stranger.ask('POST', `/api/calls/${call.call_id}/end`);
  await write(kim.page, 'Who are you?');
  await message(kim, /Who are you.*sent/).waitFor();
  await ring();
  await decline.click();
  await back(kim);
  await open(kim.page, name);

  // The owner reads whom she leaves it to, and it is somebody who can look after it.
  await choose(mara, 'Leave Chat');
  await mara.page.getByRole('alertdialog').getByText('Jonas will own the group.').waitFor();
  await mara.page.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click();
  await lee.page.getByText('Mara left the conversation').waitFor();
  await choose(jonas, 'Settings');
  const owner = jonas.page.getByRole('listitem').filter({ hasText: 'Owner' });
  expect(await owner.innerText()).toMatch(/You|Jonas/);
  await back(jonas);
  await write(jonas.page, 'We row on');
  for (const one of [kim, lee]) await message(one, 'We row on').waitFor();
  expect(everybody.flatMap(({ problems }) => problems)).toEqual([]);
});

test('what is deleted, or deletes itself, can be read nowhere: not in its viewer, not by a screen reader, not in a quote, not without a line', async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  const quiet = named('Quiet corner');
  const maker = await signIn(world.server, 'mara@mivra.example', 'desk');
  const jonasId = world.server.people.find(({ alias }) => alias === 'Jonas')?.id;
  const group = { type: 'group', name: quiet, participants: [jonasId] };
  const { body: corner } = await maker.ask('POST', '/api/conversations', group);
  const change = (seconds: number | null) => maker.ask('PUT', `/api/conversations/${corner.id}`, { auto_delete_messages: seconds });
  for (const { page } of [mara, jonas]) await open(page, quiet);
  const takeBack = async (text: string) => {
    await message(jonas, text).click({ button: 'right' });
    await jonas.page.getByRole('menuitem', { name: 'Delete', exact: true }).click();
    const sure = jonas.page.getByRole('button', { name: 'Delete for everyone' });
    await sure.click();
    await sure.waitFor({ state: 'detached' });
  };

  await write(jonas.page, 'The key is under the mat');
  const said = mara.page.getByRole('log').getByRole('img', { name: 'under the mat' });
  await said.waitFor({ state: 'attached' });
  await takeBack('under the mat');
  await said.waitFor({ state: 'detached' });

  for (const text of ['The first photo', 'The second photo']) {
    await attach(jonas.page, 'Select Photos & Videos', [await makePhoto(jonas.page, text.length)]);
    await write(jonas.page, text);
    const offer = message(mara, text).getByRole('button', { name: /^Download/ });
    await offer.click();
    await offer.waitFor({ state: 'detached' });
  }
  const photo = mara.page.getByRole('button', { name: /^Photo/ }).filter({ visible: true });
  const looksAtNothing = async () => {
    await mara.page.getByText('Nothing to see').waitFor();
    await mara.page.getByRole('button', { name: 'Close' }).click();
  };
  await photo.last().click();
  await mara.page.getByRole('button', { name: 'Save' }).waitFor();
  await takeBack('The second photo');
  await looksAtNothing();
  await choose(mara, 'Settings');
  await mara.page.getByRole('tab', { name: 'Media' }).click();
  await photo.click();
  await mara.page.getByRole('button', { name: 'Save' }).waitFor();
  await takeBack('The first photo');
  await looksAtNothing();
  await mara.page.getByText('No media yet').waitFor();
  await back(mara);

  // She begins an answer while it is there, also on a busy machine.
  await change(10);
  await mara.page.getByText('to delete themselves after 10 seconds').waitFor();
  await write(jonas.page, 'Burn this');
  await message(mara, 'Burn this').click({ button: 'right' });
  await mara.page.getByRole('menuitem', { name: 'Reply' }).click();
  await change(null);
  await jonas.page.getByText('turned off that messages delete themselves').waitFor();
  await write(mara.page, 'Really?');
  for (const one of [mara, jonas]) {
    await message(one, 'Really?').getByText('Message deleted').waitFor();
    expect(await one.page.getByText('Burn this').count()).toBe(0);
  }

  await change(5);
  await mara.page.getByText('to delete themselves after 5 seconds').waitFor();
  await write(jonas.page, 'Nobody saw us');
  await message(mara, 'Nobody saw us').waitFor();
  await mara.context.setOffline(true);
  await message(mara, 'Nobody saw us').waitFor({ state: 'detached' });
  await mara.context.setOffline(false);
}, 120_000);
