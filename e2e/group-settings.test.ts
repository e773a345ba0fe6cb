import { afterAll, beforeAll, expect, test } from 'vitest';
import { signIn } from '../server/test-person';
import { attach } from './attach';
import { makeFile, makePhoto } from './made-files';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

const message = ({ page }: Person, text: string) => page.getByRole('article', { name: text });
const member = ({ page }: Person, status: string) => page.getByRole('listitem').filter({ hasText: 'Amina' }).filter({ hasText: status });

async function openSettings({ page }: Person) {
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: 'Settings' }).click();
}

test('photos that a group keeps for its admins go no way there, and everything else does', { timeout: 120_000 }, async () => {
  const phone = await signIn(world.server, 'mara@mivra.example', 'tablet');
  const jonasId = world.server.people.find(({ alias }) => alias === 'Jonas')?.id;
  await phone.ask('POST', '/api/conversations', { type: 'group', name: 'Silence', participants: [jonasId] });
  const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  await mara.page.getByRole('button', { name: 'Silence' }).click();
  await openSettings(mara);
  await mara.page.getByRole('button', { name: 'Group Settings' }).click();
  await mara.page.getByRole('button', { name: /^Send Media/ }).click();
  await mara.page.getByRole('switch', { name: 'Send Photos' }).click();

  const { page } = jonas;
  const photo = await makePhoto(page, 1, 80, 60);
  const refused = async () => {
    await page.getByText('Only admins can send photos in Silence.').waitFor();
    await page.getByRole('button', { name: 'OK' }).click();
  };
  await page.getByRole('button', { name: 'Mara' }).click();
  await attach(page, 'Select Files', [photo]);
  await page.getByRole('button', { name: 'Send' }).click();
  await page.getByRole('article', { name: /Photo/ }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Forward' }).click();
  await page.getByRole('checkbox', { name: 'Silence' }).click();
  await page.getByRole('button', { name: 'Send' }).click();
  await refused();
  await page.getByRole('button', { name: 'Back' }).last().click();
  await page.getByRole('button', { name: 'Back' }).click();

  await page.getByRole('button', { name: 'Silence' }).click();
  await page.getByRole('button', { name: 'Add attachment' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Select Files' }).click();
  await (await chooser).setFiles([
    { ...photo, mimeType: 'image/jpeg' },
    { ...makeFile('rules.pdf', 500), mimeType: 'application/pdf' },
  ]);
  await page.getByText('rules.pdf').waitFor();
  await page.getByRole('button', { name: 'Send' }).click();
  await refused();
  await page.getByRole('button', { name: 'Remove photo' }).click();
  await page.getByPlaceholder(/^Message /).fill('The rules of the house');
  await page.getByRole('button', { name: 'Send' }).click();
  await mara.page.getByRole('button', { name: 'Back' }).last().click();
  await mara.page.getByRole('button', { name: 'Back' }).last().click();
  await message(mara, 'The rules of the house').getByText('rules.pdf').waitFor();
  expect([mara, jonas].flatMap(({ problems }) => problems)).toEqual([]);
});

test('messages of a group go when their time is over, and an admin lets in whom a member adds', { timeout: 120_000 }, async () => {
  const phone = await signIn(world.server, 'mara@mivra.example', 'phone');
  const jonasId = world.server.people.find(({ alias }) => alias === 'Jonas')?.id;
  const settings = { require_admin_approval: true, auto_delete_duration: '10s' };
  await phone.ask('POST', '/api/conversations', { type: 'group', name: 'Surprise', participants: [jonasId], settings });
  const [mara, jonas, amina] = await Promise.all([world.enter('Mara'), world.enter('Jonas'), world.enter('Amina')]);
  for (const { page } of [mara, jonas]) await page.getByRole('button', { name: 'Surprise' }).click();
  await mara.page.getByPlaceholder(/^Message /).fill('The cake is in the cellar');
  await mara.page.getByRole('button', { name: 'Send', exact: true }).click();
  await message(jonas, 'The cake is in the cellar').waitFor();
  for (const person of [mara, jonas]) await message(person, 'The cake is in the cellar').waitFor({ state: 'detached' });
  for (const { page } of [mara, jonas]) expect(await page.getByText('deleted').count()).toBe(0);

  await openSettings(jonas);
  await jonas.page.getByRole('button', { name: 'Add Members' }).click();
  await jonas.page.getByRole('checkbox', { name: 'Amina' }).click();
  await jonas.page.getByRole('button', { name: 'Add', exact: true }).click();
  await member(jonas, 'Pending').waitFor();
  expect(await amina.page.getByRole('button', { name: 'Surprise' }).count()).toBe(0);
  await openSettings(mara);
  await mara.page.getByRole('button', { name: 'Amina' }).click();
  await mara.page.getByRole('button', { name: 'Approve' }).click();
  await member(mara, 'Active').waitFor();
  await amina.page.getByRole('button', { name: 'Surprise' }).click();

  // Nobody can approve for whoever has left by themselves.
  await amina.page.getByRole('button', { name: 'Chat options' }).click();
  await amina.page.getByRole('menuitem', { name: 'Leave Chat' }).click();
  await amina.page.getByRole('button', { name: 'Leave', exact: true }).click();
  await member(mara, 'Left').waitFor();
  await mara.page.getByRole('button', { name: 'Add Members' }).click();
  await mara.page.getByRole('checkbox', { name: 'Amina' }).click();
  await mara.page.getByRole('button', { name: 'Add', exact: true }).click();
  await member(mara, 'Pending').getByRole('button').click();
  await mara.page.getByText('Waiting for Amina to join.').waitFor();
  expect(await mara.page.getByRole('button', { name: 'Approve' }).count()).toBe(0);
  expect([mara, jonas, amina].flatMap(({ problems }) => problems)).toEqual([]);
});
