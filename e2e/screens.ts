import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright';
import { openWorld } from './world';

/**
 * Draws docs/screens.png, the picture in the README, from the exported web build:
 * EXPO_PUBLIC_FEATURE_MEDIA=1 npx expo export --platform web && npx tsx e2e/screens.ts
 */
const PICTURE = fileURLToPath(new URL('../docs/screens.png', import.meta.url));
const PHONE = { width: 360, height: 700 };

const write = async (page: Page, ...texts: string[]) => {
  for (const text of texts) {
    await page.getByPlaceholder(/^Message /).fill(text);
    await page.getByRole('button', { name: 'Send' }).click();
  }
};
const open = (page: Page, name: string) => page.getByRole('button', { name }).click();
const back = (page: Page) => page.getByRole('button', { name: 'Back' }).last().click();
const read = (page: Page, text: string) => page.getByRole('article', { name: text }).waitFor();

async function photograph(page: Page) {
  const pictures: string[] = [];
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme });
    await page.waitForTimeout(600);
    pictures.push(`data:image/png;base64,${(await page.screenshot()).toString('base64')}`);
  }
  return pictures;
}

async function gather(page: Page, name: string, ...people: string[]) {
  await page.getByRole('button', { name: 'New message' }).click();
  await page.getByRole('button', { name: 'New Group' }).click();
  for (const person of people) await page.getByRole('checkbox', { name: person }).click();
  await page.getByRole('button', { name: 'Next' }).click();
  await page.getByLabel('Group name').fill(name);
  await page.getByRole('button', { name: 'Create' }).click();
}

async function talk(mara: Page, jonas: Page, amina: Page) {
  await gather(mara, 'Allotment', 'Jonas');
  await write(mara, 'The beans are up!');
  await back(mara);
  await gather(mara, 'Choir', 'Jonas', 'Amina');
  await write(mara, 'Who has the key to the hall?');
  await read(mara, 'the hall');
  await back(mara);
  await open(jonas, 'Choir');
  await write(jonas, 'It hangs behind the door');
  await back(jonas);

  await open(amina, 'Mara');
  await write(amina, 'The photos from the lake are ready, come and see them 😄');
  await back(amina);

  await open(amina, 'Sunday hike');
  await write(amina, 'Sun until four, says the forecast');
  await back(amina);

  await open(jonas, 'Mara');
  await open(mara, 'Jonas');
  await write(jonas, 'Are you coming on Sunday?');
  await read(mara, 'Are you coming on Sunday?');
  await write(mara, 'Yes! I take the early train, the one at 7:42.');
  await read(jonas, 'early train');
  await write(jonas, 'Then we walk from the station together', 'There is a bakery on the way. It opens at eight.');
  await read(mara, 'bakery');
  await write(mara, 'I’ll bring the map', '😄');
  await read(jonas, '😄');
  await write(
    jonas,
    'And I bring the coffee. The tunnel before the mill has no signal, so write whatever you like: it all arrives afterwards.',
  );
  await read(mara, 'coffee');
  await write(mara, 'See you on Sunday');
  await mara.getByRole('article', { name: /See you on Sunday.*read/ }).waitFor();
}

async function main() {
  const world = await openWorld();
  try {
    const landing = (await world.person({ viewport: PHONE })).page;
    await landing.getByRole('button', { name: 'Try the demo' }).waitFor();
    const [mara, jonas, amina] = await Promise.all(['Mara', 'Jonas', 'Amina'].map(async (name) => (await world.enter(name)).page));
    if (!mara || !jonas || !amina) throw new Error('somebody is missing');
    await mara.setViewportSize(PHONE);
    await talk(mara, jonas, amina);
    const conversation = await photograph(mara);
    await back(mara);
    await mara.getByRole('button', { name: /Amina.*photos/ }).waitFor();
    const screens = [await photograph(landing), await photograph(mara), conversation];

    const phone = (picture: string | undefined) => `<img src="${picture}">`;
    await landing.setViewportSize({ width: 1560, height: 720 });
    await landing.emulateMedia({ colorScheme: 'light' });
    await landing.setContent(`
      <style>
        body { margin: 0; height: 720px; display: flex; align-items: center; justify-content: center; gap: 36px; background: #e9eef5; }
        div { display: flex; }
        img { height: 620px; border-radius: 28px; box-shadow: 0 12px 32px rgb(20 40 80 / 28%); }
        img + img { order: 1; margin: 28px 0 -28px -190px; }
        img:first-child { position: relative; z-index: 1; margin-top: -14px; margin-bottom: 14px; }
      </style>
      ${screens.map((pictures) => `<div>${pictures.map(phone).join('')}</div>`).join('')}`);
    await landing.waitForTimeout(300);
    await mkdir(dirname(PICTURE), { recursive: true });
    await landing.screenshot({ path: PICTURE });
  } finally {
    await world.close();
  }
}

void main();
