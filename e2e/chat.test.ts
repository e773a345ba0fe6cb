import { afterAll, beforeAll, expect, test } from 'vitest';
import { open, read, write } from './talk';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test('two people chat: typing, marks, a tunnel, a reload in the middle, an expired session', async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  await open(mara.page, 'Jonas');
  await write(mara.page, 'Are you there?');
  const first = mara.page
    .getByLabel(/Are you there\?/)
    .filter({ visible: true })
    .last();
  // Jonas has it, but hasn't opened the conversation yet.
  await expect.poll(() => first.getAttribute('aria-label')).toMatch(/delivered/i);
  await open(jonas.page, 'Mara');
  await jonas.page.getByText('Are you there?').filter({ visible: true }).last().waitFor();
  await expect.poll(() => first.getAttribute('aria-label')).toMatch(/read/i);

  await jonas.page.getByPlaceholder('Message Mara').pressSequentially('Ye');
  await mara.page.getByRole('status', { name: 'Jonas is typing' }).waitFor();
  await write(jonas.page, 'Yes!');
  await mara.page.getByText('Yes!').filter({ visible: true }).last().waitFor();
  // A screen reader says it.
  await mara.page.getByRole('log').getByRole('img', { name: 'Jonas: Yes!' }).waitFor({ state: 'attached' });

  // In the tunnel she goes on writing, and closes the app before it ends.
  await mara.context.setOffline(true);
  const words = Array.from({ length: 8 }, (_, i) => `tunnel ${i + 1}`);
  await write(mara.page, ...words.slice(0, 6));
  await expect.poll(() => read(mara.page, 'tunnel')).toEqual(words.slice(0, 6));
  await mara.context.setOffline(false);
  await write(mara.page, ...words.slice(6));
  await mara.page.reload();
  await expect.poll(() => read(jonas.page, 'tunnel')).toEqual(words);

  world.server.controls.expireTokens();
  world.server.controls.dropSockets();
  await write(jonas.page, 'later 1', 'later 2');
  await expect.poll(() => read(mara.page, 'later')).toEqual(['later 1', 'later 2']);
  await expect.poll(() => read(mara.page, 'tunnel')).toEqual(words);
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 120_000);
