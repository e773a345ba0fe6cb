/*
 * Sends mentions, links, a place, emojis and GIFs between two people and looks at what arrives on
 * the other side. A small HTTP server on this machine plays the web site behind the links and
 * notes each path that it is asked for. It has to listen before the world opens, because the world
 * is told its port. Both flows share this world and sign in anew.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { open } from './talk';
import { openWorld } from './world';

let site: Server;
let world: Awaited<ReturnType<typeof openWorld>>;
const asked: string[] = [];

beforeAll(async () => {
  // Three kinds of answers: a redirect to an address on the machine itself, a title of 600,000
  // letters that is never closed, and for all other paths a small page. In that page \xe4 is a
  // single byte, which only becomes "ä" when the charset it names is respected.
  site = createServer((request, response) => {
    asked.push(request.url ?? '');
    if (request.url === '/inside') response.writeHead(302, { location: 'http://127.0.0.1/router' }).end();
    else if (request.url === '/endless') response.end(`<title>${'x'.repeat(600_000)}`);
    // A page from before everybody wrote alike, about the signs of its own language.
    else
      response.end(
        Buffer.from('<head><meta charset="windows-1252"><title>K\xe4se &amp;lt;b&amp;gt; aus Z&uuml;rich</title></head>', 'latin1'),
      );
  });
  // Port 0 lets the system choose a free one. It is known only once the server listens, so this
  // has to be awaited before the address is read below.
  await new Promise<void>((done) => site.listen(0, '127.0.0.1', done));
  world = await openWorld({ sites: { 'garden.example': (site.address() as AddressInfo).port } });
});
afterAll(async () => {
  // The world is missing when the setup failed before it was opened, and this still runs then.
  await world?.close();
  site.close();
});

const field = (page: Page) => page.getByPlaceholder(/^Message /);
const article = (page: Page, text: string | RegExp) => page.getByRole('article', { name: text }).filter({ visible: true }).last();
/**
 * The exact text matches only an element that holds the mention and nothing else, not the sentence
 * around it. Its colour can then be compared with that of the whole message.
 */
const colourOf = (page: Page, text: string) =>
  article(page, text)
    .getByText(text, { exact: true })
    .last()
    .evaluate((element) => getComputedStyle(element).color);

test('people mention each other, links become cards, a place opens on a map', async () => {
  const position = { geolocation: { latitude: 52.5186, longitude: 13.4081 }, permissions: ['geolocation'] };
  const [mara, jonas] = await Promise.all([world.enter('Mara', position), world.enter('Jonas', { hasTouch: true, isMobile: true })]);
  for (const { page } of [mara, jonas]) await open(page, 'Sunday hike');

  // Typed key by key, so that the list of names opens as it would for a person. While it is open,
  // Enter picks a name and doesn't send.
  await field(mara.page).pressSequentially('Hello @am');
  await mara.page.getByRole('option', { name: 'Amina' }).waitFor();
  await mara.page.keyboard.press('Enter');
  // No space in front: choosing Amina has already put one behind her name.
  await field(mara.page).pressSequentially('and @jo', { delay: 40 });
  await mara.page.getByRole('option', { name: 'Jonas' }).waitFor();
  await mara.page.keyboard.press('Tab');
  expect(await field(mara.page).inputValue()).toBe('Hello @Amina and @Jonas ');
  // The mention goes as a whole.
  for (let times = 0; times < 2; times++) await mara.page.keyboard.press('Backspace');
  await expect.poll(() => field(mara.page).inputValue()).toBe('Hello @Amina and ');
  await mara.page.keyboard.press('Enter');
  await field(jonas.page).tap();
  await field(jonas.page).pressSequentially('Thanks @ma', { delay: 40 });
  await jonas.page.getByRole('option', { name: 'Mara' }).tap();
  await jonas.page.getByRole('button', { name: 'Send', exact: true }).tap();
  for (const { page } of [mara, jonas])
    for (const [mention, words] of [
      ['@Amina', /Hello @Amina and/],
      ['@Mara', /Thanks @Mara/],
    ] as const) {
      await article(page, words).waitFor();
      const plain = await article(page, words).evaluate((element) => getComputedStyle(element).color);
      expect(await colourOf(page, mention)).not.toBe(plain);
    }

  const sites = ['beans', 'inside', 'endless'].map((path) => `http://garden.example/${path}`);
  const home = 'https://nas.local:8443/photos';
  // The last two addresses lie in a local network. They are to stay plain links without a card.
  await field(mara.page).fill([...sites, 'http://10.0.0.1/', home].join(' '));
  await mara.page.keyboard.press('Enter');
  for (const { page } of [mara, jonas]) {
    const message = article(page, /garden\.example/);
    // The page has its signs escaped twice. Unescaped once, &amp;lt; becomes &lt;, and that has to
    // be shown as it is, not turned into a tag.
    await message.getByRole('link', { name: 'Käse &lt;b&gt; aus Zürich' }).waitFor();
    // Links are counted only when no preview is loading any more. Six are the five addresses as
    // written and the one card, for /beans.
    await expect.poll(() => message.getByRole('progressbar').count(), { timeout: 15_000 }).toBe(0);
    // The addresses themselves can be pressed, also where nobody looks for a preview.
    expect(await message.getByRole('link').count()).toBe(6);
    expect(await message.getByRole('link', { name: home }).getAttribute('href')).toBe(home);
  }
  // Compared as sets, since neither the order nor repeated requests matter here.
  expect(new Set(asked)).toEqual(new Set(['/beans', '/inside', '/endless']));
  await mara.page.getByRole('button', { name: 'Chat options' }).click();
  await mara.page.getByRole('menuitem', { name: 'Settings' }).click();
  await mara.page.getByRole('tab', { name: 'Links' }).click();
  await mara.page.getByRole('link', { name: /Käse/ }).last().waitFor();
  // Looked at after the card is there, because a list that is still empty would also give 0.
  expect(
    await mara.page
      .getByRole('link', { name: /garden|10\.0/ })
      .filter({ visible: true })
      .count(),
  ).toBe(0);
  await mara.page.getByRole('button', { name: 'Back' }).last().click();

  await field(mara.page).fill('half a thought');
  await mara.page.getByRole('button', { name: 'Add attachment' }).click();
  await mara.page.getByRole('button', { name: 'Share Current Location' }).click();
  const place = jonas.page.getByRole('link', { name: 'Spandauer Straße, Berlin, Germany: open in maps' });
  // The wait for the new page starts before the tap, or the page could open unnoticed.
  const [map] = await Promise.all([jonas.context.waitForEvent('page'), place.tap()]);
  expect(map.url()).toContain('mlat=52.5186&mlon=13.4081');
  expect(await field(mara.page).inputValue()).toBe('half a thought');
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 120_000);

test('emojis go to the cursor and are remembered; a GIF arrives and moves', async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  await open(mara.page, 'Jonas');
  await open(jonas.page, 'Mara');
  const panel = mara.page.getByRole('group', { name: 'Emojis and GIFs' });
  const emoji = (name: string) => panel.getByRole('button', { name, exact: true });

  await field(mara.page).fill('well done');
  // " done" has five characters, so the cursor ends up right behind "well".
  for (let times = 0; times < 5; times++) await mara.page.keyboard.press('ArrowLeft');
  await mara.page.getByRole('button', { name: 'Emojis and GIFs' }).click();
  await emoji('😃').click();
  await emoji('😅').click();
  await emoji('Delete').click();
  // Two emojis went in and "Delete" took the second as a whole, though it is two units long in a
  // JavaScript string. The rest of the text stays behind the cursor.
  await expect.poll(() => field(mara.page).inputValue()).toBe('well😃 done');
  await mara.page.keyboard.press('Enter');
  await panel.getByRole('heading', { name: 'RECENT' }).waitFor();
  // One stands under "RECENT", the other in its usual place.
  expect(await emoji('😃').count()).toBe(2);

  await panel.getByRole('tab', { name: 'Gifs' }).click();
  await panel.getByRole('textbox', { name: 'Search for GIFs' }).fill('rosy heart');
  await panel.getByRole('button', { name: 'GIF: rosy beating heart' }).click();
  const gif = jonas.page.getByRole('button', { name: /(Open|Play) GIF/ });
  const still = jonas.page.getByRole('button', { name: 'Play GIF' });
  await gif.waitFor();
  const pictures = new Set<string>();
  const look = async () => {
    // It rests after a while; a press on the still plays it again.
    if (await still.count()) await still.click();
    // A set keeps equal screenshots once, so its size is the number of different pictures so far.
    // More than two are asked for, as two might be just the resting and the playing look.
    return pictures.add((await gif.screenshot()).toString('base64')).size;
  };
  await expect.poll(look, { timeout: 20_000 }).toBeGreaterThan(2);

  // A GIF that is chosen while an older text is corrected is a message of its own.
  await article(mara.page, /well/).click({ button: 'right' });
  await mara.page.getByRole('menuitem', { name: 'Edit' }).click();
  // The menu gives the field the focus as it goes, and that would close the panel again.
  await expect.poll(() => field(mara.page).evaluate((input) => input === document.activeElement)).toBe(true);
  await field(mara.page).fill('well done indeed');
  await mara.page.getByRole('button', { name: 'Emojis and GIFs' }).click();
  await panel.getByRole('tab', { name: 'Gifs' }).click();
  await panel.getByRole('textbox', { name: 'Search for GIFs' }).fill('rosy heart');
  await panel.getByRole('button', { name: 'GIF: rosy beating heart' }).click();
  // The GIF arrives while the correction is still unsaved. "Save" below then shows that choosing
  // it didn't end the editing.
  await expect.poll(() => gif.count()).toBe(2);
  await mara.page.getByRole('button', { name: 'Save' }).click();
  await article(jonas.page, /well done indeed/).waitFor();
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 120_000);
