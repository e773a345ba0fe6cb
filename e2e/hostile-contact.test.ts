import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { crc32, deflateSync } from 'node:zlib';
import emojis from 'unicode-emoji-json/data-ordered-emoji.json';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createEncryptedPayload } from '@/crypto/payload-codec';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { gifFile } from '../server/stand-ins/gif-file';
import { request, signIn } from '../server/test-person';
import { type ChattingDevice, chattingDevice } from '../test/chatting-device';
import { attach } from './attach';
import { open, write } from './talk';
import { openWorld, type Person } from './world';

const SCRIPT = '<script>document.documentElement.setAttribute("data-stolen", localStorage.length)</script>';
const CARD = `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300"><rect width="400" height="300" fill="teal"/>${SCRIPT}</svg>`;
const GIF = gifFile({ width: 8, height: 8, frames: 2, delay: 9, colors: ['#f00', '#0f0'], draw: (x, _, frame) => (x + frame) % 2 });

let world: Awaited<ReturnType<typeof openWorld>>;
let jonas: Person;
const devices: ChattingDevice[] = [];
/** a printer in the reader's network, so to speak */
const asked: string[] = [];
const printer = createServer((query, answer) => {
  asked.push(query.url ?? '');
  answer.end();
});

beforeAll(async () => {
  world = await openWorld();
  settings.serverUrl = world.server.url;
  await new Promise<void>((done) => printer.listen(0, '127.0.0.1', done));
  jonas = await world.enter('Jonas', { viewport: { width: 1100, height: 780 } });
}, 120_000);
afterAll(async () => {
  for (const device of devices) await device.close();
  await world?.close();
  printer.close();
});

/** Somebody whose client sends what it likes. Gives the way to one person. */
async function hostile(reader: string, email?: string) {
  const device = await chattingDevice(world.server, email, newId());
  devices.push(device);
  device.goOnline();
  await expect.poll(() => device.connection.getState().isConnected).toBe(true);
  const { userToken } = device.store.getState();
  const { body } = await request(world.server, 'POST', '/api/conversations', { type: 'direct', participants: [reader] }, userToken);
  device.openConversation(body.id);
  const push = (event: string, payload: object) => device.on(() => device.topic(body.id)?.push(event, payload));
  const send = async (content: string, more: object) => {
    const row = { id: newId(), conversationId: body.id, senderId: device.userId, createdAt: clock.iso(), type: 'media', content, ...more };
    // Whoever has just signed in publishes their keys in a moment.
    await expect.poll(() => device.on(() => device.device.encryption.canEncrypt(reader))).toBe(true);
    const payload = await device.on(() => createEncryptedPayload(device.device.encryption, row as never, reader));
    return { id: row.id, ...(await push('new:local_message', payload)) };
  };
  return Object.assign(send, { push });
}
const openChat = ({ page }: Person, name: string) =>
  page
    .getByRole('button', { name: new RegExp(name) })
    .first()
    .click();
const message = ({ page }: Person, text: string) => page.getByRole('article', { name: new RegExp(text) }).filter({ visible: true });
const gif = (url: string, more = {}) => ({
  id: newId(),
  type: 'image/gif',
  name: 'cat.gif',
  size: 1,
  url,
  metadata: { isGif: true, ...more },
});

test('a drawing with a script in it is shown, and runs nothing in a tab of its own', async () => {
  const mara = await world.enter('Mara');
  await open(mara.page, 'Jonas');
  await attach(mara.page, 'Select Files', [{ name: 'card.svg', buffer: Buffer.from(CARD) }]);
  await write(mara.page, 'a card for you');
  await openChat(jonas, 'Mara');
  await message(jonas, 'a card for you').getByRole('button', { name: 'Download' }).click();
  const picture = message(jonas, 'a card for you').locator('img');
  await expect.poll(() => picture.evaluate((image) => (image as HTMLImageElement).naturalWidth)).toBeGreaterThan(0);
  const tab = await jonas.context.newPage();
  await tab.goto((await picture.getAttribute('src')) ?? '');
  expect(await tab.evaluate(() => [document.contentType, document.documentElement.dataset.stolen])).toEqual(['image/png', undefined]);
}, 120_000);

test('what a contact sends fetches nothing inside the network, and can’t hold up the page', async () => {
  const send = await hostile(world.server.people.find(({ alias }) => alias === 'Jonas')?.id ?? '', 'mara@mivra.example');
  const inside = (name: string) => `http://127.0.0.1:${(printer.address() as AddressInfo).port}/${name}`;
  await openChat(jonas, 'Mara');
  const files: string[] = [];
  jonas.page.on('request', (one) => one.url().includes('/media/') && files.push(one.url()));

  await send('a cat', { media: [gif(inside('gif'), { previewUrl: inside('preview') })] });
  const quote = { replyToMessageId: newId(), replySenderName: 'Mara', replyPreview: 'look' };
  await send('an answer', { ...quote, type: 'text', replyMedia: [{ ...gif(inside('quote')), type: 'image/png', metadata: {} }] });
  await send('another', { ...quote, type: 'text', replyMedia: [gif(inside('quoted-gif'))] });
  const photos = Array.from({ length: 3000 }, (_, at) => ({ id: newId(), type: 'image/png', name: `${at}.png`, size: 1, metadata: {} }));
  await send('my holidays', { media: photos });
  // The site of the GIFs may lead back inside, and somebody's own site isn't asked at all.
  const headers = { location: inside('led'), 'access-control-allow-origin': '*' };
  await jonas.context.route('https://gifs.example/leading.gif', (route) => route.fulfill({ status: 302, headers }));
  const isLed = jonas.page.waitForRequest(/leading/);
  await send('a cat from afar', { media: [gif('https://gifs.example/leading.gif')] });
  await isLed;
  const reached: string[] = [];
  await jonas.context.route('https://mine.example/**', (route) => {
    reached.push(route.request().url());
    return route.fulfill({ contentType: 'image/gif', body: GIF });
  });
  await send('who reads this?', { media: [gif('https://mine.example/jonas.gif')] });
  await message(jonas, 'who reads this').getByRole('link').first().waitFor();
  await send('and a real cat', { media: [gif(`${world.server.url}/gifs/sunny-happy-face.gif`)] });
  await message(jonas, 'and a real cat').locator('img').waitFor();
  await expect
    .poll(() =>
      message(jonas, 'and a real cat')
        .locator('img')
        .evaluate((image) => (image as HTMLImageElement).naturalWidth),
    )
    .toBeGreaterThan(0);
  expect([...asked, ...reached]).toEqual([]);
  expect(files.length).toBeLessThan(300);
}, 120_000);

/** Each copies the one before it ten times. */
const COPIES = Array.from({ length: 6 }, (_, at) => `<g id="g${at + 1}">${`<use href="#g${at}" x="1"/>`.repeat(10)}</g>`);
const HEAVY = `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300"><g id="g0"><circle r="90"/></g>${COPIES.join('')}</svg>`;

/** A picture of one colour: its file says nothing of the memory that it takes. */
function wide(side: number) {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const ends = Buffer.alloc(8);
    ends.writeUInt32BE(data.length);
    ends.writeUInt32BE(crc32(body), 4);
    return Buffer.concat([ends.subarray(0, 4), body, ends.subarray(4)]);
  };
  const head = Buffer.alloc(13);
  head.writeUInt32BE(side);
  head.writeUInt32BE(side, 4);
  head[8] = 1;
  const rows = deflateSync(Buffer.alloc((side / 8 + 1) * side), { level: 9 });
  return Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), chunk('IHDR', head), chunk('IDAT', rows), chunk('IEND', Buffer.alloc(0))]);
}

test('what would fill the reader’s memory or stop their page isn’t drawn', async () => {
  const { page, context } = jonas;
  const send = await hostile(world.server.people.find(({ alias }) => alias === 'Jonas')?.id ?? '', 'mara@mivra.example');
  const asked = new Map<string, number>();
  await context.route('https://gifs.example/**', (route) => {
    const name = route.request().url().split('/').at(-1) ?? '';
    const times = (asked.get(name) ?? 0) + 1;
    asked.set(name, times);
    const headers = { 'access-control-allow-origin': '*', 'cache-control': 'no-store' };
    if (name === 'drawn.gif') return route.fulfill({ contentType: 'image/svg+xml', headers, body: HEAVY });
    const isWide = name === 'wide.png' || (name === 'growing.png' && times > 1);
    return route.fulfill({ contentType: 'image/png', headers, body: isWide ? wide(16_000) : GIF });
  });
  await openChat(jonas, 'Mara');
  await send('a wide cat', { media: [gif('https://gifs.example/wide.png')] });
  const { id } = await send('a small cat', { media: [gif('https://gifs.example/small.gif')] });
  const shown = (text: string) => message(jonas, text).locator('img[src^="blob:"], img[src^="http"]');
  await shown('a small cat').first().waitFor();
  expect(await shown('a wide cat').count()).toBe(0);
  // What lies at an address may be a drawing, or another picture the next time.
  await send('a drawn cat', { media: [gif('https://gifs.example/drawn.gif')] });
  await send('a growing cat', { media: [gif('https://gifs.example/growing.png')] });
  await shown('a growing cat').first().waitFor();
  const widths = await shown('a growing cat').evaluateAll((pictures) => pictures.map((one) => (one as HTMLImageElement).naturalWidth));
  expect([Math.max(...widths), asked.get('growing.png'), await shown('a drawn cat').count()]).toEqual([8, 1, 0]);

  for (const emoji of emojis.slice(0, 300)) {
    const reaction = { id: newId(), messageId: id, emoji, createdAt: clock.iso() };
    void send.push('reaction:add', { reaction });
  }
  const chips = message(jonas, 'a small cat').getByRole('button', { name: / 1$/ });
  await expect.poll(() => chips.count()).toBe(20);
  expect(await send('x'.repeat(4_000_000), { type: 'text' })).toMatchObject({ status: 'error', response: { code: 'TOO_LARGE' } });

  const mara = await world.enter('Mara');
  await open(mara.page, 'Jonas');
  await attach(mara.page, 'Select Files', [{ name: 'copies.svg', buffer: Buffer.from(HEAVY) }]);
  await write(mara.page, 'another card');
  await message(jonas, 'another card').getByRole('button', { name: 'Download' }).click();
  await message(jonas, 'another card').getByRole('button', { name: 'Download' }).waitFor({ state: 'detached' });
  await page.waitForTimeout(1000);
  expect(await message(jonas, 'another card').locator('img[src^="blob:"]').count()).toBe(0);
}, 120_000);

test('nothing that a stranger sends is loaded before they are let in', async () => {
  const phone = await signIn(world.server, 'mara@mivra.example', 'phone');
  const people = async () => (await phone.ask('GET', '/api/users?limit=100')).body.data as { id: string; alias: string }[];
  /** Who has come since. */
  const newest = async (before: { id: string }[]) => (await people()).find(({ id }) => !before.some((one) => one.id === id));
  let before = await people();
  const asked = await world.person();
  await asked.page.getByRole('button', { name: 'Try the demo' }).click();
  await asked.page.getByRole('tab', { name: 'Chats' }).waitFor();
  const loaded: string[] = [];
  await asked.context.route('https://gifs.example/**', (route) => {
    loaded.push(route.request().url());
    return route.fulfill({ contentType: 'image/gif', body: GIF });
  });
  const reader = (await newest(before))?.id ?? '';
  before = await people();
  const send = await hostile(reader);
  await send('guess who', { media: [gif('https://gifs.example/1.gif')] });
  await openChat(asked, 'guess who');
  await message(asked, 'guess who').getByText('Photo').waitFor();
  // A page somewhere in the web leads to the stranger, which lets nobody in.
  await asked.page.goto(`${world.address}/add/${(await newest(before))?.alias}`);
  await asked.page.getByRole('button', { name: 'Chat', exact: true }).click();
  await message(asked, 'guess who').getByText('Photo').waitFor();
  expect(loaded).toEqual([]);
  await asked.page.getByRole('button', { name: 'Accept' }).click();
  await message(asked, 'guess who').locator('img').waitFor();
  expect(loaded).toContain('https://gifs.example/1.gif');
}, 120_000);
