import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { pull } from './pull';
import { openWorld } from './world';

const menu = async (page: Page, item: string) => {
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: item }).click();
};
const sheet = (page: Page) => page.getByRole('dialog', { name: 'Safety Number', exact: true });
const write = async (page: Page, text: string) => {
  await page.getByPlaceholder(/^Message /).fill(text);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
};
const message = (page: Page, name: string | RegExp) => page.getByRole('article', { name });
const DIGITS = /^(\d{5} ?){12}$/;

async function compare(page: Page): Promise<string> {
  await menu(page, 'Verify Safety Number');
  return sheet(page).getByText(DIGITS).innerText();
}

test('two people compare their number and mark it; a new installation takes the mark away, and gets nothing unasked', async () => {
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await mara.page.getByRole('button', { name: /Jonas/ }).click();
    await jonas.page.getByRole('button', { name: /Mara/ }).click();
    await write(mara.page, 'Is it you?');
    await message(jonas.page, 'Is it you?').waitFor();

    const number = await compare(mara.page);
    expect(await compare(jonas.page)).toBe(number);
    await sheet(mara.page).getByText('You use one device, Jonas one device.').waitFor();
    await sheet(mara.page).getByRole('button', { name: 'Mark Verified' }).click();
    await sheet(mara.page).getByRole('button', { name: 'Mark Unverified' }).waitFor();
    // A finger takes the sheet along by what stands in it, and pulls it away.
    const top = async () => (await sheet(mara.page).getByRole('heading').first().boundingBox())?.y ?? 0;
    const resting = await top();
    await pull(sheet(mara.page).getByText(DIGITS), { down: 60, speed: 100 });
    await expect.poll(top).toBe(resting);
    await pull(sheet(mara.page).getByText('Jonas', { exact: true }), { down: 320 });
    await sheet(mara.page).waitFor({ state: 'detached' });

    const again = await world.enter('Jonas');
    await again.page.getByRole('button', { name: /Mara/ }).click();
    await write(again.page, 'My new phone');
    await message(mara.page, 'My new phone').waitFor();
    // Whoever never compares numbers is asked as well, and goes on writing meanwhile.
    await jonas.page.getByText('Another device uses your account. Is it yours?').waitFor();
    await write(mara.page, 'Only for you');
    await mara.page.getByText('Jonas has a new safety number').waitFor();
    await message(mara.page, /Only for you.*sending/i).waitFor();

    await mara.page.getByRole('button', { name: 'Review' }).focus();
    await mara.page.keyboard.press('Enter');
    await mara.page.getByRole('button', { name: 'Compare' }).click();
    expect(await sheet(mara.page).getByText(DIGITS).innerText()).not.toBe(number);
    await sheet(mara.page).getByRole('button', { name: 'Mark Verified' }).waitFor();
    await mara.page.keyboard.press('Escape');
    await sheet(mara.page).waitFor({ state: 'detached' });
    expect(await message(again.page, 'Only for you').count()).toBe(0);

    await mara.page.getByRole('button', { name: 'Review' }).click();
    await mara.page.getByRole('button', { name: 'Send Messages' }).click();
    await message(again.page, 'Only for you').waitFor();
    await mara.page.getByText('Jonas has a new safety number').waitFor({ state: 'detached' });

    // The same account on another device: who reads along there has to be the person.
    const tablet = await world.enter('Mara');
    await tablet.page.getByRole('button', { name: /Jonas/ }).click();
    await write(tablet.page, 'From my tablet');
    await message(mara.page, 'From my tablet').waitFor();
    await write(mara.page, 'From my phone');
    await message(again.page, 'From my phone').waitFor();
    await mara.page.getByText('Another device uses your account').waitFor();
    expect(await message(tablet.page, 'From my phone').count()).toBe(0);
    await mara.page.getByRole('button', { name: 'Review' }).click();
    await mara.page.getByRole('button', { name: 'It’s Mine' }).click();
    await message(tablet.page, 'From my phone').waitFor();
    await write(mara.page, 'To all of us');
    await message(tablet.page, 'To all of us').waitFor();
    // Whoever was there before it the tablet takes for hers. That there is somebody she sees here.
    await compare(tablet.page);
    await sheet(tablet.page).getByText('You use 2 devices, Jonas 2 devices.').waitFor();
    expect([...mara.problems, ...jonas.problems, ...again.problems, ...tablet.problems]).toEqual([]);
  } finally {
    await world.close();
  }
}, 180_000);
