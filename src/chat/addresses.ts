/** What ends a sentence in scripts that put no blank after it. No address has it as it is. */
const STOPS =
  '\\u060c\\u061b\\u061f\\u0964\\u0965\\u104a\\u104b\\u17d4\\u3001-\\u3011\\u3014-\\u301f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65';
/** The signs of an address, for a regular expression. */
export const OF_ADDRESS = `[^\\s${STOPS}]`;

/** A website or somebody's mail address, up to the next blank. */
export const ADDRESS = new RegExp(
  `\\b(?:https?:\\/\\/|www\\.)[^\\s<>"${STOPS}]{1,2000}|\\b[\\w.+-]{1,64}@(?:[a-z\\d-]{1,63}\\.){1,8}[a-z]{2,24}\\b`,
  'gi',
);

const count = (text: string, sign: string) => text.split(sign).length;

/** Without the signs that end a sentence. A bracket that the address itself has opened is closed in it too. */
export function withoutEnd(address: string): string {
  const bare = address.replace(/[.,;:!?'"’”»)\]}…]+$/, '');
  const [closing = ''] = /^\)*/.exec(address.slice(bare.length)) ?? [];
  return bare + closing.slice(0, Math.max(0, count(bare, '(') - count(bare, ')')));
}

/** What a press on it opens. */
export function linkOf(address: string): string {
  if (/^https?:/i.test(address)) return address;
  return /^www\./i.test(address) ? `https://${address}` : `mailto:${address}`;
}
