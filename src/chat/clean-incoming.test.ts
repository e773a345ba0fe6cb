/*
 * Feeds made-up messages of other devices to cleanIncoming and cleanStored and compares what is
 * left of them. The cases spread one smallest valid message and add the fields under test, so a
 * difference in the result comes from those fields. cleanStored runs cleanIncoming first and then
 * adds the link previews, which is why previews are tested through it. The settings and the clock
 * are shared by the whole module, so a test that changes them puts them back for the next one.
 */
import { expect, test, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { toBase64 } from '@/platform/crypto/base64';
import { cleanIncoming, cleanStored } from './clean-incoming';

settings.gifUrl = 'https://gifs.example/v2';

const base = { id: 'm1', conversationId: 'c1', senderId: 'u1', createdAt: '2024-05-01T10:00:00.000Z' };

test('what would point at files of the reading device never gets in', () => {
  const local = { originalUri: 'file:///a', uri: 'file:///a', path: '/a', thumbnailPath: '/a', isReceiverDownload: true };
  const further = { receiverFilename: 'a', bookmarkData: 'a', hasPersistentPermission: true, forwardTempSourcePath: '/a' };
  const item = {
    id: 'a1',
    type: 'image/jpeg',
    name: '../../databases/mivra.db',
    url: 'file:///data/secret.txt',
    size: 5,
    metadata: {
      ...local,
      ...further,
      width: 10,
      stableFileName: '..\\..\\x.jpg',
      serverFileName: '/etc/passwd',
      previewUrl: 'content://contacts',
      e2eeAttachment: { key: 'k', fileName: 'a/b.jpg', localCipherPath: '/a', thumbnail: { fileName: '..', localCipherPath: '/a' } },
    },
  };
  const clean = {
    id: 'a1',
    type: 'image/jpeg',
    name: 'mivra.db',
    url: '',
    size: 5,
    status: 'uploaded',
    metadata: {
      width: 10,
      stableFileName: 'x.jpg',
      serverFileName: 'passwd',
      e2eeAttachment: { key: 'k', fileName: 'b.jpg', thumbnail: { fileName: 'file' } },
    },
  };
  const gif = {
    id: 'a2',
    type: 'image/gif',
    name: 'cat.gif',
    url: 'https://gifs.example/cat.gif',
    size: 1,
    status: 'uploaded',
    metadata: {},
  };
  // The last two entries have to vanish without taking their neighbours along: one is no record,
  // the other has no type. The path fields inside the list show that the cleaning also goes
  // through arrays.
  const message = {
    ...base,
    type: 'media',
    media: [item, gif, 'junk', { id: 'no type' }],
    replyMedia: [item],
    metadata: { list: [local] },
  };
  expect(cleanIncoming(message)).toEqual({ ...base, type: 'media', media: [clean, gif], replyMedia: [clean], metadata: { list: [{}] } });
});

test('a GIF that lies on somebody’s own site is a link: loaded, it would tell them who reads it, and when', () => {
  // The id comes from the address, because withLinks takes a GIF out of the media by its id and
  // equal ids would remove both. Replacing the dots also keeps the host's name out of the id,
  // which the searches for mine.example below rely on.
  const cat = (url: string, previewUrl = url) => ({
    id: url.replace(/\W/g, '-'),
    type: 'image/gif',
    url,
    metadata: { isGif: true, previewUrl },
  });
  const clean = (content: string | undefined, ...media: object[]) => cleanIncoming({ ...base, type: 'media', content, media });
  const site = 'https://mine.example/cat.gif?for=mara';
  // The second address begins like the GIF service, but after a backslash and an @ programs may
  // disagree on which host is meant, so it has to count as foreign.
  for (const url of [site, 'https://gifs.example\\@mine.example/cat.gif'])
    expect(clean(undefined, cat(url))).toMatchObject({ type: 'text', content: url, media: [] });
  // Only url decides whether a GIF becomes a link. The second one lies at the service and stays an
  // attachment in spite of its foreign preview, so the type remains media.
  expect(clean('look', cat(site), cat('https://gifs.example/1.gif', site))).toMatchObject({
    type: 'media',
    content: `look\n${site}`,
    media: [{ url: 'https://gifs.example/1.gif', metadata: { isGif: true } }],
  });
  // Without the isGif mark no link is made, and the address is simply emptied. The same goes for
  // replyMedia, since withLinks looks at media alone.
  expect(JSON.stringify(clean(undefined, { ...cat(site), metadata: {} }))).not.toContain('mine.example');
  expect(JSON.stringify(cleanIncoming({ ...base, replyMedia: [cat(site)] }))).not.toContain('mine.example/cat.gif?for=mara"');
  // An installation may name a service by its host alone.
  settings.gifFilesUrl = 'files.example';
  // Without a scheme this is no web address, so the GIF doesn't become a link either: it stays in
  // the media with an empty url.
  expect(clean(undefined, cat('//mine.example/cat.gif'))).toMatchObject({ media: [{ url: '', metadata: { isGif: true } }] });
  settings.gifFilesUrl = '';
});

// A missing type would be read as text, but a 7 is not missing and is refused. Unlike an unknown
// kind such as poll, edit and history are refused by name.
test.each([
  ['nothing', undefined],
  ['a text', 'hello'],
  ['no sender', { ...base, senderId: '' }],
  ['an id that is no text', { ...base, id: 7 }],
  ['no readable time', { ...base, createdAt: 'yesterday' }],
  ['a kind that is no text', { ...base, type: 7 }],
  ['an edit', { ...base, type: 'edit' }],
  ['the key of a history', { ...base, type: 'history' }],
])('%s is no message', (_, value) => expect(cleanIncoming(value)).toBeUndefined());

// The limit is one day after the shared time. In the second row that is 2 January 2026, so the far
// date becomes the present, 1 January. The third row would be set back likewise if ahead were 0;
// the shifted shared clock lets 3 January stand.
test.each([
  ['2024-05-01T12:00+02:00', '2024-05-01T10:00:00.000Z', 0],
  ['+275760-09-13T00:00:00.000Z', '2026-01-01T00:00:00.000Z', 0],
  ['2026-01-03T00:00:00.000Z', '2026-01-03T00:00:00.000Z', -2 * 86_400_000],
])('a message dated %s stands at %s', (createdAt, stored, ahead) => {
  const now = vi.spyOn(clock, 'now').mockReturnValue(Date.UTC(2026, 0, 1));
  clock.ahead = ahead;
  expect(cleanIncoming({ ...base, createdAt })?.createdAt).toBe(stored);
  clock.ahead = 0;
  now.mockRestore();
});

test('a text as long as a library and data as deep as a well come in as far as anybody can use them', () => {
  let deep: object = {};
  for (let depth = 0; depth < 1500; depth++) deep = { deep };
  const library = 'x'.repeat(8_000_000);
  const media = [{ id: 'a1', type: 'image/png', name: 'a.png', metadata: { width: 3, deep } }];
  const clean = cleanIncoming({
    ...base,
    content: library,
    replyPreview: library,
    editHistory: [{ content: library, editedAt: 1 }],
    media,
  });
  // Three texts of 50,000 signs make about 150,000, so the bound leaves room for the rest but not
  // for a single uncut text.
  expect(JSON.stringify(clean).length).toBeLessThan(200_000);
  expect(clean?.content).toMatch(/^x{50000}…$/);
  // Cutting the deep branch must not cost the plain values beside it.
  expect(clean?.media?.[0]?.metadata).toMatchObject({ width: 3 });
  const unknown = cleanIncoming({ ...base, type: 'poll', content: library, choices: Array(5000).fill({ deep }) });
  expect(JSON.stringify(unknown).length).toBeLessThan(300_000);
});

test('what only a later version knows is kept as it came, from device to device, and nothing of it is shown or fetched', () => {
  const gif = {
    id: 'a2',
    type: 'image/gif',
    name: 'cat.gif',
    url: 'https://gifs.example/cat.gif',
    metadata: { isGif: true, uri: 'file:///a' },
  };
  const words = { type: 'poll', content: 'Sunday? https://lake.example', choices: [{ name: 'yes' }], replyPreview: 'When?' };
  const noted = { status: 'delivered', isPinned: true, metadata: { isForVerified: true } };
  const kept = cleanIncoming({ ...base, ...noted, ...words, media: [gif] });
  const details = { ...words, media: [{ ...gif, metadata: { isGif: true } }] };
  expect(kept).toEqual({ ...base, ...noted, type: 'unknown', details });
  // On the second pass the type is unknown, so the words are read from details, where it is still
  // poll. The same details come out again instead of being wrapped once more.
  expect(cleanStored(kept)).toEqual({ ...kept, links: [] });
});

test('fields of a wrong kind, empty ones and the marks of another device are left out', () => {
  const odd = {
    content: { html: '<b>' },
    status: 'hacked',
    forwardCount: '3',
    mentions: 'all',
    locationData: { latitude: 'x' },
    replyPreview: null,
  };
  const foreign = {
    retryCount: 9,
    reactions: [{ userId: 'u2' }],
    readReceipts: [{ userId: 'u2' }],
    links: [{ url: 'file:///a' }],
    extra: 1,
  };
  // The 1 is turned into true, while the other odd values are dropped instead of being stored as
  // null, which would overwrite what a row already has.
  expect(cleanIncoming({ ...base, ...odd, ...foreign, isEdited: 1 })).toEqual({ ...base, type: 'text', isEdited: true });
});

test('the picture of a linked page comes in as a small copy, and never as an address that would be opened', () => {
  // Just the start of a picture, enough for measuresOf. The side is split into a high and a low
  // byte: 160 gives 0 and 160, 16,000 gives 62 and 128.
  const jpeg = (side: number) => {
    const measures = [side >> 8, side & 255];
    return `data:image/jpeg;base64,${toBase64(Uint8Array.from([0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, ...measures, ...measures, 1]))}`;
  };
  const copy = jpeg(160);
  const link = { id: 'l1', url: 'https://rowing.example', status: 'extracted', createdAt: '2026-01-01T00:00:00.000Z' };
  // In order: a proper copy, two addresses without the data prefix, a text longer than 50,000
  // signs, and a short text whose picture would have 256,000,000 points where 262,144 are allowed.
  const pictures = [
    copy,
    'https://rowing.example/seen-by.png',
    'http://192.168.0.1/restart',
    `${copy}${'A'.repeat(1_000_000)}`,
    jpeg(16_000),
  ];
  const links = pictures.map((imageUrl, at) => ({ ...link, id: `l${at}`, imageUrl }));
  // A refused picture becomes null and its link stays, so the five results keep their order.
  expect(cleanStored({ ...base, links })?.links?.map(({ imageUrl }) => imageUrl)).toEqual([copy, null, null, null, null]);
});
