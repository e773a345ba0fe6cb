/*
 * Follows one conversation through wide and narrow windows and checks that place, draft and
 * selection survive each change. It is a single long flow in which each step starts from where the
 * last one ended, so the order can't be changed freely. The half-written draft serves as the
 * marker: wherever the flow returns to the conversation, the same text must stand in the field.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { attach } from './attach';
import { makePhoto } from './made-files';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

/**
 * Screens may stay in the page while hidden, and a wide window shows two at once. Only visible
 * buttons count, and of several the first is taken.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true }).first().click();
/**
 * Returns the polling expectation itself, so a caller has to add a matcher and await it.
 */
const draft = (page: Page) => expect.poll(() => page.getByPlaceholder(/^Message /).inputValue());
const marked = (page: Page) => page.locator('[aria-current=page]').filter({ visible: true });

test('a wide window shows the list beside what is open, and a narrow one goes on where the wide one was', async () => {
  const { page, problems } = await world.enter('Mara', { viewport: { width: 1100, height: 780 } });
  await page.getByText('Choose one or begin a new one').waitFor();
  await press(page, /Jonas/);
  await marked(page).getByText('Jonas').waitFor();
  await page.getByPlaceholder('Message Jonas').fill('half a thought');

  // Whatever else is opened from the left leads back to the conversation.
  await press(page, 'New message');
  await page.getByRole('tab', { name: 'You' }).click();
  await press(page, 'Settings');
  await page.getByRole('heading', { name: 'Settings', exact: true }).waitFor();
  // New message, You and Settings were opened since; going back once must still end at the
  // conversation and not at one of them.
  await page.goBack();
  await draft(page).toBe('half a thought');

  // Another conversation takes its place. Each keeps what was begun.
  await page.getByRole('tab', { name: 'Chats' }).click();
  await press(page, /Sunday hike/);
  await page.getByPlaceholder('Message Sunday hike').waitFor();
  await press(page, /Jonas/);
  await draft(page).toBe('half a thought');

  await page.setViewportSize({ width: 390, height: 780 });
  // The search field belongs to the list, so its absence shows that the narrow window kept the
  // conversation and not the list.
  await expect.poll(() => page.getByPlaceholder('Search').filter({ visible: true }).count()).toBe(0);
  await draft(page).toBe('half a thought');
  await page.setViewportSize({ width: 1100, height: 780 });
  await marked(page).getByText('Jonas').waitFor();
  await draft(page).toBe('half a thought');

  // The menu of a message stands at the message; a picture covers the whole window.
  await attach(page, 'Select Photos & Videos', [await makePhoto(page, 1)]);
  await press(page, /^Send$/);
  const message = page.getByRole('article', { name: /half a thought/ });
  await message.focus();
  await page.keyboard.press('Enter');
  const menu = await page.getByRole('menuitem', { name: 'Copy' }).boundingBox();
  const box = await message.boundingBox();
  // Compares the right edges. A precision of -2 allows a difference of less than 50 pixels: 1080
  // against 1050 passes, 1080 against 1000 doesn't.
  expect((menu?.x ?? 0) + (menu?.width ?? 0)).toBeCloseTo((box?.x ?? 0) + (box?.width ?? 0), -2);
  // In a narrow window it would be out of sight.
  await page.setViewportSize({ width: 390, height: 780 });
  await page.getByRole('menuitem', { name: 'Copy' }).waitFor({ state: 'detached' });
  await page.setViewportSize({ width: 1100, height: 780 });
  await message.getByRole('button').first().click();
  await page.getByRole('button', { name: 'Reply' }).waitFor();
  // The tabs were visible beside the conversation, so they tell whether the picture covers the
  // left side too.
  expect(await page.getByRole('tab', { name: 'Chats' }).isVisible()).toBe(false);

  await page.keyboard.press('Escape');
  await message.waitFor();
  // After a reload both the open conversation and its mark in the list must come back.
  await page.reload();
  await marked(page).getByText('Jonas').waitFor();
  await message.waitFor();
  await press(page, 'Back');
  await page.getByText('Choose one or begin a new one').waitFor();

  await page.getByRole('tab', { name: 'You' }).click();
  await press(page, 'Settings');
  await page.reload();
  await page.getByRole('heading', { name: 'Settings', exact: true }).waitFor();
  await press(page, 'Back');
  await page.getByRole('tab', { name: 'You' }).click();
  // The same round in both layouts: the chosen tab has to survive the change of width, and
  // Settings must open and close from there. The pause lets the layout settle before anything is
  // pressed.
  for (const width of [390, 1100]) {
    await page.setViewportSize({ width, height: 780 });
    await page.getByRole('tab', { name: 'You', selected: true }).waitFor();
    await page.waitForTimeout(500);
    await press(page, 'Settings');
    await press(page, 'Back');
  }
  expect(problems).toEqual([]);
}, 120_000);
