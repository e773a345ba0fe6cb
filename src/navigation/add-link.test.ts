/*
 * Checks which links name an alias, and that building and parsing undo each other.
 */
import { expect, it } from 'vitest';
import { buildAddLink, parseAddLink } from './add-link';

/**
 * Handed over in each call, so the results don't hang on the server in the settings.
 */
const HOST = 'chat.example';

it.each([
  ['https://chat.example/add/Mara', 'Mara'],
  [' HTTPS://CHAT.example:8443/add/mara/?from=card#top ', 'mara'],
  ['mivra://add/%40mara', 'mara'],
  ['mivra:///add/mara%20l', 'mara l'],
  ['https://evil.example/add/mara', null],
  ['https://chat.example@evil.example/add/mara', null],
  ['https://evil.example#chat.example/add/mara', null],
  ['https://chat.example/go/add/mara', null],
  ['https://chat.example/add/mara/more', null],
  ['mivra://add/', null],
  ['mivra://add/%40', null],
  ['mivra://add/mara%2', null],
  [undefined, null],
])('the add link %s names %s', (link, alias) => expect(parseAddLink(link, HOST)).toBe(alias));

it('a built link leads back to its alias, and none is built or read without a host', () => {
  // Unencoded, the slash, question mark or hash would end the alias early.
  const alias = 'mara & co/?#%';
  // Only the origin enters the link: the port stays, the path /base goes.
  for (const server of ['https://chat.example', 'http://chat.example:4600/base']) {
    const link = buildAddLink(alias, server);
    expect(link).toBe(`${new URL(server).origin}/add/${encodeURIComponent(alias)}`);
    expect(parseAddLink(link, HOST)).toBe(alias);
  }
  // An address without http or https has no origin to build on.
  expect(buildAddLink(alias, 'chat.example')).toBeNull();
  expect(parseAddLink('https://chat.example/add/mara', null)).toBeNull();
});
