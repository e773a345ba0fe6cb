import { expect, test } from 'vitest';
import { openWorld } from './world';

test('two browsers of one person show the same chats, and a pin set in a tunnel reaches the other at its end', async () => {
  const world = await openWorld();
  try {
    const [laptop, phone] = await Promise.all([world.enter('Mara'), world.enter('Mara')]);
    const chats = (page: typeof laptop.page) => page.getByRole('button', { name: /Sunday hike|Jonas|Amina/ }).allInnerTexts();
    await expect.poll(() => chats(laptop.page)).toHaveLength(3);
    await expect.poll(() => chats(phone.page)).toEqual(await chats(laptop.page));

    await laptop.context.setOffline(true);
    const row = laptop.page.getByRole('button', { name: /Jonas/ });
    await row.focus();
    await row.press('ArrowRight');
    await laptop.page.getByRole('button', { name: 'Pin', exact: true }).click();
    const first = (page: typeof laptop.page) => chats(page).then(([top]) => top);
    await expect.poll(() => first(laptop.page)).toContain('Jonas');
    expect(await first(phone.page)).not.toContain('Jonas');
    await laptop.context.setOffline(false);
    await expect.poll(() => first(phone.page)).toContain('Jonas');
    expect([...laptop.problems, ...phone.problems]).toEqual([]);
  } finally {
    await world.close();
  }
}, 90_000);
