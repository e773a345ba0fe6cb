/*
 * Checks the finding and looking up of links, from plain text functions up to a device that chats
 * over a running server. A small local site plays the internet: it notes each path it is asked
 * for, and the tests judge by that record as well as by what the device shows. Site, server and
 * device are started once and shared, so later tests see the conversations and requests of earlier
 * ones. The link follower is stopped and started again within a test to imitate a restart of the
 * app.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { events } from '@/platform/basics/events';
import { leadsOutside } from '@/platform/basics/outside-address';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { request, soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { extractLinksFromText, generateLinkId, pagesIn } from './find-links';
import { followMessageLinks } from './follow-message-links';
import { copyLinkPicture } from './link-picture';
import { LinkProcessingService } from './link-processing-service';
import { extractCoordsFromMapsUrl, findAddressInMapsPage, findCoordsInMapsPage, isShortMapsUrl } from './maps-links';
import { fetchOpenGraphData } from './open-graph';
import { readPageHead } from './page-head';

let site: Server;
let server: RunningServer;
let mara: ChattingDevice;
/**
 * Stops the follower that runs at present. Each restart has to replace it, or the final cleanup
 * would end an old one and leave the last listening.
 */
let end = () => {};
/**
 * Paths in the order of the requests. It is never emptied, so a test either looks for a path of
 * its own or compares with the length from before.
 */
const asked: string[] = [];

/**
 * Served for every path without an answer of its own. The escaped ampersand and the two relative
 * addresses have to be resolved by the reader of the page.
 */
const BEANS = `<head><meta property="og:title" content="Beans &amp; peas"><meta name="description" content="How to grow them">
  <meta property="og:image" content="/beans.png"><link rel="shortcut icon" href="icon.ico"></head>`;

/** The beginning of a picture that is as wide and high as its name says, which is all that Node looks at. */
function picture(path: string) {
  // "/1200.png" gives 1200; "/beans.png" has no digits and gives 1.
  const side = Number(/\d+/.exec(path)?.[0] ?? 1);
  // Eight bytes of signature, four of length and four of chunk name put the width at byte 16 and
  // the height at byte 20, where the dots hold their place. In UTF-8 the first character would
  // take two bytes and shift both.
  const bytes = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR........', 'latin1');
  bytes.writeUInt32BE(side, 16);
  bytes.writeUInt32BE(side, 20);
  return bytes;
}

beforeEach(() => {
  vi.restoreAllMocks();
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  site = createServer((request, response) => {
    // Noted before any answer is chosen, so redirected and refused paths count as asked too.
    asked.push(request.url ?? '');
    // The first address may be opened, but it leads on to the machine itself. The lookup has to
    // fail on the second step.
    if (request.url === '/inside') response.writeHead(302, { location: 'http://127.0.0.1/' }).end();
    else if (request.url === '/gone') response.writeHead(404).end();
    else if (request.url === '/old') response.end(Buffer.from('<meta charset="windows-1252"><title>Gr\xfc\xdfe</title>', 'latin1'));
    else if (request.url?.endsWith('.png')) response.writeHead(200, { 'content-type': 'image/png' }).end(picture(request.url));
    else if (request.url === '/endless') response.end(`<title>${'x'.repeat(600_000)}`);
    else response.end(BEANS);
  });
  // Port 0 lets the system pick a free one, which is known only once the site listens. The server
  // needs it in the next step.
  await new Promise<void>((done) => site.listen(0, '127.0.0.1', done));
  server = await startServer({ syncHeartbeatMs: 100, sites: { 'garden.example': (site.address() as AddressInfo).port } });
  Object.assign(settings, { serverUrl: server.url, siteReaderUrl: `${server.url}/api/sites/read`, geocoderUrl: `${server.url}/places` });
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  mara.goOnline();
  end = mara.on(() => followMessageLinks(mara.device));
});
afterAll(async () => {
  end();
  await mara.close();
  await server.close();
  site.close();
});

test('links are found with and without a scheme, up to the next blank', () => {
  const urls = (text: string) => extractLinksFromText(text).map(({ url }) => url);
  // The mention's name looks like a site but is blanked out beforehand. The comma after the first
  // address stays, because only `pagesIn` cuts off the end of a sentence.
  expect(urls('@[anna.lee](u1) see https://a.org/x?y=1, or www.b.org and c.org/d')).toEqual([
    'https://a.org/x?y=1,',
    'https://www.b.org',
    'https://c.org/d',
  ]);
  // The match in the mail address begins after the @, which can't be part of a name. 3.14 is none,
  // since the last part needs at least two letters.
  expect(urls('Http://a.org, x@mail.com, 3.14, blog.site.org')).toEqual(['Http://a.org,', 'https://mail.com', 'https://blog.site.org']);
  expect(extractLinksFromText('hi a.org')[0]).toEqual({ url: 'https://a.org', originalText: 'a.org', position: { start: 3, end: 8 } });
  expect(urls(`${'a'.repeat(200_000)} b`)).toEqual([]);
  const start = performance.now();
  // The dots don't stand at the very end, because an x follows. A search for closing signs that
  // began anew at each dot would need billions of steps, and the time limit would catch it.
  expect([...pagesIn(`https://a.org/${'.'.repeat(200_000)}x.`)]).toHaveLength(1);
  expect(performance.now() - start).toBeLessThan(2000);
  expect(generateLinkId('m1', 'https://a.org')).toBe('m1-aHR0cHM6Ly9hLm9yZw==');
  // Neither character fits into one byte, so the address is percent-encoded before it becomes
  // base64. Otherwise just the low eight bits of each would count.
  expect(generateLinkId('m1', 'https://a.org/豆')).not.toBe(generateLinkId('m1', 'https://a.org/米'));
});

test('only websites out in the internet are opened', () => {
  for (const url of ['https://a.org', 'http://a.org:443/x', 'http://1.2.3.4', 'http://[2a00:1450::1]/'])
    expect(leadsOutside(url), url).toBe(true);
  for (const url of [
    ...['http://localhost', 'http://printer', 'http://nas.local', 'http://a.org:8080', 'http://me:pw@a.org', 'ftp://a.org', 'a.org'],
    ...['http://127.1', 'http://2130706433', 'http://0x0a.0.0.1', 'http://192.168.1.1.', 'http://172.20.0.1', 'http://169.254.169.254'],
    ...['http://[::1]', 'http://[::ffff:10.0.0.1]', 'http://[fe80::1]', 'http://[2002:a00:1::]', 'http://[2001::1]'],
  ])
    expect(leadsOutside(url), url).toBe(false);
});

test('places are read off the addresses and the pages of maps', async () => {
  const tower = { latitude: 48.85837, longitude: 2.294481 };
  for (const url of [
    'https://www.google.com/maps/place/x/@48.858370,2.294481,17z',
    'https://maps.google.com/?q=48.858370,2.294481',
    'https://maps.apple.com/?ll=48.858370,2.294481&q=1.5,1.5',
  ])
    expect(extractCoordsFromMapsUrl(url), url).toEqual(tower);
  // The same coordinates on a host that isn't a map's count for nothing.
  expect(extractCoordsFromMapsUrl('https://a.org/@48.858370,2.294481')).toBeUndefined();
  // The last form names the longitude first, so the values must be told apart by their names and
  // not by their order.
  for (const html of [
    'x[null,null,48.858370,2.294481]',
    '"center" : [ 48.858370 , 2.294481 ]',
    '"longitude":2.294481 "latitude":48.858370',
  ])
    expect(findCoordsInMapsPage(html), html).toEqual(tower);
  expect(isShortMapsUrl('https://maps.app.goo.gl/abc')).toBe(true);
  expect(findAddressInMapsPage('<link rel="canonical" href="https://www.google.com/maps/@1.5,2.5">')).toBe(
    'https://www.google.com/maps/@1.5,2.5',
  );
  expect(await fetchOpenGraphData('https://maps.google.com/?q=48.858370,2.294481')).toMatchObject({
    title: 'Google Maps Location',
    description: 'Location at 48.858370, 2.294481',
    locationData: tower,
  });
});

test('a page tells its title, or else its name', () => {
  expect(readPageHead(BEANS, 'https://a.org/b/')).toMatchObject({
    title: 'Beans & peas',
    description: 'How to grow them',
    image: 'https://a.org/beans.png',
    favicon: 'https://a.org/b/icon.ico',
  });
  // Entities are decoded once. A second pass would turn the remaining &lt; into a bracket that the
  // page never meant.
  expect(readPageHead('<title>A &amp;lt; B</title>', 'https://a.org').title).toBe('A &lt; B');
  expect(readPageHead('<title>Z&uuml;rich &rarr; K&oslash;benhavn &odd; &#8364;</title>', 'https://a.org').title).toBe(
    'Zürich → København &odd; €',
  );
  expect(readPageHead('<p>', 'https://a.org/x').title).toBe('a.org');
});

test('a sent link gets its preview, a hostile one none, and a request is not looked up until it is accepted', async () => {
  const chatWith = async (alias: string) => {
    const friend = server.people.find((person) => person.alias === alias)?.id;
    const body = { type: 'direct', participants: [friend] };
    const { id } = (await request(server, 'POST', '/api/conversations', body, mara.store.getState().userToken)).body;
    // The follower judges a message by the participants stored on the device, so the chat is used
    // only when both have arrived.
    await soon(async () => expect((await mara.device.conversations.getConversation(id))?.participants).toHaveLength(2));
    return id as string;
  };
  const chat = await chatWith('Jonas');
  mara.openConversation(chat);
  const paths = ['beans', 'inside', 'endless', 'gone'];
  const content = paths.map((path) => `http://garden.example/${path}`).join(', ');
  void mara.say(chat, `${content} http://10.0.0.1/`);
  // Reads the first message in the store's list, which is the latest one: further down, the same
  // place holds the message sent last.
  const links = () =>
    Object.fromEntries((mara.store.getState().messages[chat]?.[0]?.links ?? []).map(({ url, status, title }) => [url, [status, title]]));
  // A page that answers 404 gives no preview but isn't a failure: its row is extracted without a
  // title. Failed rows show their own address as the title.
  await soon(() =>
    expect(links()).toEqual({
      'http://garden.example/beans': ['extracted', 'Beans & peas'],
      'http://garden.example/inside': ['failed', 'http://garden.example/inside'],
      'http://garden.example/endless': ['failed', 'http://garden.example/endless'],
      'http://garden.example/gone': ['extracted', null],
      'http://10.0.0.1/': ['failed', 'http://10.0.0.1/'],
    }),
  );
  const listed = await mara.device.messages.getConversationLinks(chat);
  expect(listed.map(({ url }) => url).sort()).toEqual(['http://garden.example/beans', 'http://garden.example/gone']);

  // What was being looked up when the app ended is looked up at the next start, but not for ever: it may have ended because of that page.
  const [{ id: messageId = '' } = {}] = mara.store.getState().messages[chat] ?? [];
  const fatal = { id: 'fatal', messageId, conversationId: chat, url: 'http://garden.example/fatal', status: 'pending' as const };
  await mara.device.messages.createMessageLink({ ...fatal, createdAt: new Date().toISOString() });
  // A lookup that never settles stands for an app that ended in the middle of it. The first start
  // marks the row as left and calls `fill`; the second finds the mark and sets the row to failed;
  // the third no longer gets it as pending. That makes one call in three starts.
  const crash = vi.spyOn(LinkProcessingService.prototype, 'fill').mockReturnValue(new Promise(() => {}));
  for (let start = 0; start < 3; start++) {
    end();
    end = mara.on(() => followMessageLinks(mara.device));
    await new Promise((done) => setTimeout(done, 300));
  }
  expect(crash).toHaveBeenCalledTimes(1);
  crash.mockRestore();
  expect(asked).not.toContain('/fatal');

  // An old page names its character set only in itself.
  const left = { id: 'left', messageId, conversationId: chat, url: 'http://garden.example/old', status: 'pending' as const };
  await mara.device.messages.createMessageLink({ ...left, createdAt: new Date().toISOString() });
  // Rows left pending are taken up only when a follower starts, so the new row needs a restart.
  end();
  end = mara.on(() => followMessageLinks(mara.device));
  await soon(() => expect(links()[left.url]).toEqual(['extracted', 'Grüße']));

  const own = (await mara.device.conversations.getConversation(chat))?.participants.find(({ userId }) => userId === mara.userId);
  // With the own participant pending, the conversation is a request, and even one's own links in
  // it are not looked up.
  await mara.device.conversations.updateParticipantStatus(own?.id ?? '', 'pending');
  const before = asked.length;
  void mara.say(chat, 'http://garden.example/later');
  await soon(() => expect(mara.store.getState().messages[chat]?.[0]?.content).toContain('later'));
  // That nothing happens can't be waited for, so a lookup gets some time to show itself once the
  // message is there.
  await new Promise((done) => setTimeout(done, 300));
  expect(asked.slice(before)).toEqual([]);
});

test('a page’s picture that would fill the memory is not unpacked', async () => {
  const copy = (side: number) => mara.on(() => copyLinkPicture(`http://garden.example/${side}.png`));
  // 1200 × 1200 is 1.44 million points, below the limit of 4096² (about 16.8 million). 16,000 ×
  // 16,000 is 256 million, and is refused on the measures in the header alone.
  expect(await copy(1200)).toMatch(/^data:image\/jpeg/);
  expect(await copy(16_000)).toBeUndefined();
});

test('where a group has no previews from its members, only what admins write is looked up', async () => {
  const friend = server.people.find(({ alias }) => alias === 'Jonas')?.id ?? '';
  const ask = (method: string, path: string, body: object) => request(server, method, path, { ...body }, mara.store.getState().userToken);
  const { id } = (await ask('POST', '/api/conversations', { type: 'group', participants: [friend] })).body;
  await ask('PUT', `/api/conversations/${id}/powersync`, { can_embed_links: false });
  const stored = () => mara.device.conversations.getConversation(id);
  // Both the setting and the owner's role must have reached the device. Without the role nobody
  // would count as an admin, and the second message would be held back too.
  await soon(async () => {
    expect(await stored()).toMatchObject({ canEmbedLinks: false });
    expect((await stored())?.participants.some(({ conversationRole }) => conversationRole?.name === 'Owner')).toBe(true);
  });
  const written = (senderId: string, path: string) => ({
    id: path,
    conversationId: id as string,
    senderId,
    content: `http://garden.example/${path}`,
  });
  // The member's message comes first on purpose. Links are looked up one after the other, so once
  // the admin's page has been asked for, the member's would have been as well, and its absence can
  // be checked without a wait.
  const messages = [written(friend, 'by-a-member'), written(mara.userId, 'by-an-admin')];
  // The event only announces messages. They are stored first because a link gets no row when its
  // message isn't there.
  await mara.stored.upsertMany(messages);
  mara.on(() => events.emit('textsStored', { userId: mara.userId, conversationId: id, messages: messages as never }));
  await soon(() => expect(asked).toContain('/by-an-admin'));
  expect(asked).not.toContain('/by-a-member');
});
