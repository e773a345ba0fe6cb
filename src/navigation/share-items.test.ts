/*
 * Runs tables of raw payloads and links through the share parsers and the reader of conversation
 * links, and compares whole results. The share cases settle what becomes a text, what becomes a
 * file and what is dropped; `folder` is the one directory whose paths are accepted.
 */
import { expect, test } from 'vitest';
import { conversationIn } from './conversation-link';
import { itemsOfLink, itemsOfPayload } from './share-items';

const folder = '/cache/shares';
const file = (more: object) => ({ mimeType: 'image/jpeg', fileName: 'a.jpg', ...more });
/**
 * Paths inside the folder are expected as temporary; addresses of another app's content pass
 * false.
 */
const taken = (address: string, isTemporary = true) => ({ ...file({ address, isTemporary }), source: 'external' });
const text = (data: string) => ({ mimeType: 'text/plain', data, source: 'external' });

test.each<[string, string, object[]]>([
  ['a text', 'Buy bread', [text('Buy bread')]],
  ['a text that begins like a list', '[urgent] call me', [text('[urgent] call me')]],
  ['a text that is a list of something else', '[1, 2]', [text('[1, 2]')]],
  [
    'two files',
    JSON.stringify([file({ tempPath: '/cache/shares/1' }), { filePath: 'file:///cache/shares/2' }]),
    [taken('/cache/shares/1'), { mimeType: 'application/octet-stream', address: '/cache/shares/2', isTemporary: true, source: 'external' }],
  ],
  [
    'a photo with its words',
    JSON.stringify([{ mimeType: 'text/plain', data: 'At the lake' }, file({ tempPath: '/cache/shares/1' })]),
    [text('At the lake'), taken('/cache/shares/1')],
  ],
  [
    "another app's address",
    JSON.stringify([file({ contentUri: 'content://media/external/5' })]),
    [taken('content://media/external/5', false)],
  ],
  [
    "the app's own files",
    JSON.stringify(
      ['/cache/shares/../databases/mivra.db', '/data/mivra.db', '/cache/shares-not/1', '/cache/shares/%2e%2e/x']
        .map((tempPath): object => file({ tempPath }))
        .concat(
          [
            'content://app.mivra.files/keys',
            'content://0@app.mivra/keys',
            'content://app%2Emivra.files/keys',
            'content://%61pp.mivra/keys',
          ].map((contentUri) => file({ contentUri })),
        ),
    ),
    [],
  ],
])('%s is shared as such, or not at all', (_, payload, items) => {
  expect(itemsOfPayload(payload, folder)).toEqual(items);
});

// An empty list means a share link with nothing usable in it, undefined a link of another kind.
// `/etc/x` lies outside the folder, so one image of the two is left.
test.each<[string, object[] | undefined]>([
  ['mivra://actions/share?url=https%3A%2F%2Fa.example%2F%3Fb%3Dc', [text('https://a.example/?b=c')]],
  [
    `mivra://actions/share?images=${encodeURIComponent(JSON.stringify([file({ tempPath: '/cache/shares/1' }), file({ filePath: '/etc/x' })]))}`,
    [taken('/cache/shares/1')],
  ],
  ['mivra://share?text=Look+here&url=https%3A%2F%2Fa.example', [text('Look here'), text('https://a.example')]],
  ['mivra://share', []],
  ['mivra://shared-files', undefined],
  ['mivra://conversations/c?x=share', undefined],
])('the link %s brings %j', (url, items) => {
  expect(itemsOfLink(url, folder)).toEqual(items);
});

// A lone `%` can't be decoded and has to give undefined, not throw.
test.each([
  ['mivra://conversations/0190-ab?source=x', '0190-ab'],
  ['mivra:///conversations/c1/thread/t1', 'c1'],
  ['mivra://conversations/a%2F..%2Fb', undefined],
  ['mivra://conversations/%', undefined],
  ['https://chat.example/app/conversations/c1#top', 'c1'],
  ['conversations/c1', 'c1'],
  ['mivra://conversation-info?id=c1', undefined],
])('the link %s leads to %s', (url, id) => {
  expect(conversationIn(url)).toBe(id);
});
