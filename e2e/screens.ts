/*
 * Lets three people talk in real pages, photographs one of those pages wide and light, then narrow
 * and dark, and sets both shots side by side on a sheet that is photographed in turn. The talk has
 * to be over first, as the shots show whatever it leaves on the screen. The photos sent in it are
 * painted in the browser from fixed numbers, so no picture files are needed.
 */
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
const DESK = { width: 1160, height: 760 };

const write = async (page: Page, ...texts: string[]) => {
  for (const text of texts) {
    await page.getByPlaceholder(/^Message /).fill(text);
    await page.getByRole('button', { name: 'Send', exact: true }).click();
  }
};
const open = (page: Page, name: string) => page.getByRole('button', { name }).click();
const back = (page: Page) => page.getByRole('button', { name: 'Back' }).last().click();
/**
 * Waits until a text has arrived, so that an answer is written after what it answers.
 */
const read = (page: Page, text: string) => page.getByRole('article', { name: text }).waitFor();

async function photograph(page: Page, viewport: typeof PHONE, colorScheme: 'light' | 'dark' = 'light') {
  await page.setViewportSize(viewport);
  await page.emulateMedia({ colorScheme });
  // What lies under the mouse looks different.
  await page.mouse.move(viewport.width / 2, 1);
  // A fixed pause for whatever still moves after the new size and colours.
  await page.waitForTimeout(1500);
  // The shot is put into the tag itself, so the sheet loads nothing from a file or a server.
  return `<img src="data:image/png;base64,${(await page.screenshot()).toString('base64')}">`;
}

/** Hills above a lake, at some time of the day. */
async function paintLake(page: Page, hour: number) {
  // `hour` is a place in the lists of four below, from 0 to 3, and not a time of the clock. The
  // function runs in the browser and sees nothing from outside, so the number is handed over.
  const address = await page.evaluate((hour) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 1200, height: 900 });
    const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
    const light = [62, 74, 70, 48][hour] as number;
    const hue = [28, 205, 198, 262][hour] as number;
    // Each row gives top, bottom and two colours. For hour 0, with light 62 and hue 28, the sky
    // runs from hsl(38, 70%, 62%) to hsl(16, 80%, 80%), and the water from hsl(22, 55%, 66%) to
    // hsl(40, 60%, 32%).
    const [sky, water] = (
      [
        [0, 520, `hsl(${hue + 10}, 70%, ${light}%)`, `hsl(${hue - 12}, 80%, ${light + 18}%)`],
        [560, 900, `hsl(${hue - 6}, 55%, ${light + 4}%)`, `hsl(${hue + 12}, 60%, ${light - 30}%)`],
      ] as const
    ).map(([top, bottom, from, to]) => {
      const colors = pen.createLinearGradient(0, top, 0, bottom);
      colors.addColorStop(0, from);
      colors.addColorStop(1, to);
      return colors;
    }) as [CanvasGradient, CanvasGradient];
    pen.fillStyle = sky;
    pen.fillRect(0, 0, 1200, 900);
    pen.fillStyle = `hsl(45, 100%, ${light + 22}%)`;
    pen.beginPath();
    // The sun moves right with the hour, from x = 300 to 870. An angle of 7 is more than a full
    // turn of about 6.28, so the circle closes.
    pen.arc(300 + hour * 190, [400, 170, 200, 380][hour] as number, 62, 0, 7);
    pen.fill();
    // The highest ridge is painted first and the lower ones over it, each darker: for hour 0 the
    // lightness is 40, 30 and 20 percent. Even the lowest stays between y = 437 and 543, above the
    // water that begins at 560.
    for (const [ridge, height] of [190, 130, 70].entries()) {
      pen.fillStyle = `hsl(${hue + 6}, ${26 + ridge * 8}%, ${light - 22 - ridge * 10}%)`;
      pen.beginPath();
      pen.moveTo(0, 900);
      for (let x = 0; x <= 1200; x += 20)
        pen.lineTo(
          x,
          560 - height - height * 0.5 * Math.sin(x / (150 - ridge * 25) + hour * 2 + ridge * 1.7) - 18 * Math.sin(x / 37 + ridge),
        );
      pen.lineTo(1200, 900);
      pen.fill();
    }
    // Painted after the hills, because their shapes reach down to the lower edge.
    pen.fillStyle = water;
    pen.fillRect(0, 560, 1200, 340);
    pen.fillStyle = `hsla(45, 100%, 92%, 0.35)`;
    // Fourteen bars of light below the sun, from 120 wide down to 55. The remainder shifts them by
    // 0, 53, 46, 39 and so on, which looks uneven but is the same each time.
    for (let wave = 0; wave < 14; wave++) pen.fillRect(300 + hour * 190 - 80 + ((wave * 53) % 60), 575 + wave * 22, 120 - wave * 5, 5);
    return canvas.toDataURL('image/jpeg', 0.9);
  }, hour);
  // The address is a head, a comma and the picture in base64, so only what follows the comma is
  // decoded.
  return { name: `lake-${hour}.jpg`, buffer: Buffer.from(address.split(',')[1] ?? '', 'base64') };
}

async function sendPhotos(page: Page, text: string) {
  // The results keep the order of the numbers, whichever painting is done first.
  const photos = await Promise.all([0, 1, 2, 3].map((hour) => paintLake(page, hour)));
  await page.getByRole('button', { name: 'Add attachment' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Select Photos & Videos' }).click();
  await (await chooser).setFiles(photos.map((photo) => ({ ...photo, mimeType: 'image/jpeg' })));
  // Counted from 0, so this is the fourth button: all four photos are in before the text is sent.
  await page.getByRole('button', { name: 'Remove' }).nth(3).waitFor();
  await write(page, text);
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
  // From here both stay in this conversation, so it is the one that stands open in the shots.
  await open(mara, 'Jonas');
  await write(jonas, 'Are you coming on Sunday?');
  await read(mara, 'Are you coming on Sunday?');
  await write(mara, 'Yes! I take the early train, the one at 7:42.');
  await read(jonas, 'early train');
  await write(jonas, 'Then we walk from the station together', 'There is a bakery on the way. It opens at eight.');
  await read(mara, 'bakery');
  await write(mara, 'I’ll bring the map', '😄');
  await read(jonas, '😄');
  await sendPhotos(jonas, 'This is where we’re going');
  await read(mara, 'This is where');
  await write(mara, 'See you on Sunday');
  // Waits for the last message to be marked as read, so the shots don't catch it in an earlier
  // state.
  await mara.getByRole('article', { name: /See you on Sunday.*read/ }).waitFor();
}

async function main() {
  const world = await openWorld();
  try {
    const canvas = (await world.person({ viewport: { width: 1680, height: 840 } })).page;
    const [mara, jonas, amina] = await Promise.all(['Mara', 'Jonas', 'Amina'].map(async (name) => (await world.enter(name)).page));
    // Taking names out of a list leaves each possibly undefined for the compiler, and this check
    // rules that out.
    if (!mara || !jonas || !amina) throw new Error('somebody is missing');
    await mara.setViewportSize(PHONE);
    await talk(mara, jonas, amina);
    await mara.getByRole('button', { name: 'Download' }).click();
    // Once the button is gone the shots can't show it.
    await mara.getByRole('button', { name: 'Download' }).waitFor({ state: 'detached' });
    // One after the other, because both change the size and colours of the same page. The order
    // also decides which shot goes left.
    const screens = [await photograph(mara, DESK), await photograph(mara, PHONE, 'dark')];

    // The style ends up in the head, so the wide shot is the first child of the body and the
    // narrow one the last. On a sheet of 1680 the first covers x = 50 to 1210 and the second 1270
    // to 1630, which leaves 60 between them.
    await canvas.setContent(`
      <style>
        body { margin: 0; height: 840px; position: relative; background: #e9eef5; }
        img { position: absolute; border-radius: 20px; box-shadow: 0 12px 32px rgb(20 40 80 / 28%); }
        img:first-child { left: 50px; top: 40px; }
        img:last-child { right: 50px; bottom: 40px; border-radius: 28px; }
      </style>
      ${screens.join('')}`);
    await canvas.waitForTimeout(300);
    await mkdir(dirname(PICTURE), { recursive: true });
    await canvas.screenshot({ path: PICTURE });
  } finally {
    await world.close();
  }
}

void main();
