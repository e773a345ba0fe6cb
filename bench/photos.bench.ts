/*
 * Checks in a real browser that no media file is requested twice while somebody scrolls through
 * 200 photos. Mara sends one real photo; its files are then uploaded again 199 times, and rows
 * that point to those copies are written into Jonas's database. After a reload he scrolls through
 * all of them while the requests are counted by address. The result is the highest count, and it
 * passes only if every copied photo was requested as well.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { makePhoto } from '../e2e/made-files';
import { openWorld } from '../e2e/world';
import { attach } from './attach';
import { type Batches, inDatabase } from './inside-page';

export const needsWebBuild = true;

const PHOTOS = 200;
const TIME_MS = 300_000;
const AUTO_DOWNLOAD = '@settings/media_auto_download_enabled';

type World = Awaited<ReturnType<typeof openWorld>>;
type Names = { photo: string; thumbnail: string };

/** The stored files once more, under names of their own. */
async function storeAgain({ server }: World, names: Names, count: number): Promise<Names[]> {
  const ask = async (path: string, body: object, token = '') => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` };
    return (await fetch(server.url + path, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  const { email, password } = server.people.find(({ alias }) => alias === 'Mara') ?? {};
  const { token } = await ask('/api/public/auth/login', { email, password, deviceId: 'copier' });
  // Uploads the stored bytes unchanged and returns the name that the server gives them. Because
  // the content is the same, receiveBefore can keep the rest of the original's metadata.
  const copy = async (name: string) => {
    const media = (await readFile(join(server.filesFolder, name))).toString('base64');
    const query = 'mutation ($media: String!) { createChatMediaApp(input: { media: $media, type: "application/octet-stream" }) { name } }';
    return (await ask('/graphql', { query, variables: { media } }, token)).data.createChatMediaApp.name as string;
  };
  const copies: Names[] = [];
  // One upload after the other, two for each photo: 199 copies make 398.
  while (copies.length < count) copies.push({ photo: await copy(names.photo), thumbnail: await copy(names.thumbnail) });
  return copies;
}

/** Where the server has the files of the only photo. */
async function namesOf(database: Batches): Promise<Names> {
  // Takes the first row, so it has to run while the sent photo is the only one in the table.
  const [row] = await database.getAll('SELECT data FROM ps_data_local__message_media');
  // The metadata is a JSON string inside the row's JSON, hence parsed twice.
  const metadata = JSON.parse(JSON.parse(String(row?.data)).metadata);
  return { photo: metadata.serverFileName, thumbnail: metadata.e2eeAttachment.thumbnail.serverFileName };
}

/** Messages like the one that has come, each with a photo of its own, from the hours before it. */
async function receiveBefore(database: Batches, copies: Names[]) {
  const [item] = await database.getAll('SELECT data FROM ps_data_local__message_media');
  const media = JSON.parse(String(item?.data));
  const [row] = await database.getAll(`SELECT data FROM ps_data_local__messages WHERE id = '${media.message_id}'`);
  const message = JSON.parse(String(row?.data));
  const metadata = JSON.parse(media.metadata);
  const put = (table: string, rows: unknown[][]) => database.executeBatch(`INSERT INTO ${table}(id, data) VALUES (?, ?)`, rows);
  // A minute earlier for each copy: number 0 is one minute older than the sent photo, number 198
  // is 199 minutes older. So a higher number lies further up.
  const at = (n: number) => new Date(Date.parse(message.created_at) - (n + 1) * 60_000).toISOString();
  await put(
    'ps_data_local__message_media',
    copies.map(({ photo, thumbnail }, n) => {
      // Copied at both levels, so that the new server name doesn't end up in the metadata shared
      // by all copies.
      const e2eeAttachment = {
        ...metadata.e2eeAttachment,
        thumbnail: { ...metadata.e2eeAttachment.thumbnail, serverFileName: thumbnail },
      };
      // Turned into a string of its own before it goes into the row, the same nesting that namesOf
      // unpacks.
      const own = JSON.stringify({ ...metadata, serverFileName: photo, e2eeAttachment });
      return [`photo-${n}`, JSON.stringify({ ...media, message_id: `with-photo-${n}`, metadata: own, created_at: at(n) })];
    }),
  );
  await put(
    'ps_data_local__messages',
    copies.map((_, n) => [`with-photo-${n}`, JSON.stringify({ ...message, content: `lake ${n}`, created_at: at(n), updated_at: at(n) })]),
  );
}

async function scrollTo(page: Page, text: string, step: number) {
  // The comma ends the number: "lake 19," doesn't match the article of "lake 198,".
  const target = page.getByRole('article', { name: new RegExp(`${text},`) });
  // Wheel events go to what lies under the pointer, so it has to rest over the messages first.
  await page.mouse.move(195, 400);
  // Ends as soon as the article is in the page, whether or not it is in view; one that is there
  // already needs no scrolling.
  for (const start = Date.now(); !(await target.count()); ) {
    if (Date.now() - start > TIME_MS) throw new Error(`Nobody gets to "${text}".`);
    await page.mouse.wheel(0, step);
    await page.waitForTimeout(50);
  }
}

/** Scrolls through all photos and back, with downloads by themselves: the most that there is to fetch. */
export async function measure() {
  const world = await openWorld();
  const folder = await mkdtemp(join(tmpdir(), 'mivra-photo-'));
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await mara.page.getByRole('button', { name: /Jonas/ }).click();
    const { name, buffer } = await makePhoto(mara.page, 1, 800, 600);
    await writeFile(join(folder, name), buffer);
    await attach(mara.page, 'Select Photos & Videos', [join(folder, name)], 'the newest');
    await mara.page.getByRole('button', { name: 'Send', exact: true }).click();
    // Once his list shows the message, it has reached his device, and namesOf can read its row.
    await jonas.page.getByRole('button', { name: /Mara.*the newest/ }).waitFor({ timeout: TIME_MS });
    const copies = await storeAgain(world, await inDatabase(jonas.page, namesOf, null), PHOTOS - 1);
    await inDatabase(jonas.page, receiveBefore, copies);
    // Set before the reload, so that the page starts with the setting and the added rows in place.
    await jonas.page.evaluate((key) => localStorage.setItem(key, 'true'), AUTO_DOWNLOAD);
    await jonas.page.reload();

    // Counted by method and address. Listening starts before the chat is opened, so its first
    // requests are included.
    const asked = new Map<string, number>();
    jonas.page.on('request', (request) => {
      const what = `${request.method()} ${request.url()}`;
      if (what.includes('/media/')) asked.set(what, (asked.get(what) ?? 0) + 1);
    });
    await jonas.page.getByRole('button', { name: /Mara/ }).click();
    await jonas.page.getByRole('article', { name: /the newest/ }).waitFor();
    // Up to the oldest photo, down to the newest, then up again in steps five times as large. The
    // way back is what would reveal a second request for the same file.
    await scrollTo(jonas.page, `lake ${PHOTOS - 2}`, -300);
    await scrollTo(jonas.page, 'the newest', 300);
    await scrollTo(jonas.page, `lake ${PHOTOS - 2}`, -1500);
    const fetched = () => copies.filter(({ photo }) => asked.has(`GET ${world.server.url}/media/${photo}`));
    // Gives late downloads time to start. When the time runs out nothing is thrown; the missing
    // photos make ok false below.
    for (const start = Date.now(); fetched().length < copies.length && Date.now() - start < TIME_MS; ) await jonas.page.waitForTimeout(500);
    // Without any request this is -Infinity, which fails the check for exactly 1.
    const most = Math.max(...asked.values());
    return [
      {
        name: `${PHOTOS} photos scrolled up, down and up: the most often that a file was asked for or fetched`,
        value: most,
        unit: 'times',
        budget: '1',
        ok: most === 1 && fetched().length === copies.length,
      },
    ];
  } finally {
    await world.close();
    await rm(folder, { recursive: true });
  }
}
