/** What ends a sentence in scripts that put no blank after it, and what opens or closes a quotation. No address has it as it is. */
const STOPS =
  '“”„‘«»‹›\\u060c\\u061b\\u061f\\u06d4\\u0964\\u0965\\u104a\\u104b\\u17d4\\u3001-\\u3011\\u3014-\\u301f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65';
/** Scripts that put no blanks between words. */
export const UNSPACED = '\\u0e00-\\u0eff\\u1000-\\u109f\\u1780-\\u17ff\\u3040-\\u30ff\\u3400-\\u9fff\\uac00-\\ud7af\\uf900-\\ufaff';
/** The signs of an address, for a regular expression. Where such a script follows a Latin letter the sentence goes on. */
const OF_ADDRESS = `(?:[a-z\\d](?![${UNSPACED}])|[^\\sa-z\\d<>"${STOPS}])`;
export const signs = (most = '') => `(?:${OF_ADDRESS}{1,${most}}[a-z\\d]?|[a-z\\d])`;

/** A website or somebody's mail address, up to the next blank. */
export const ADDRESS = new RegExp(
  `\\b(?:https?:\\/\\/|www\\.)${signs('2000')}|\\b[\\w.+-]{1,64}@(?:[a-z\\d-]{1,63}\\.){1,8}[a-z]{2,24}\\b`,
  'gi',
);

const count = (text: string, sign: string) => text.split(sign).length;

const ENDS = '.,;:!?\'"’”»)]}…';

/** Without the signs that end a sentence. A bracket that the address itself has opened is closed in it too. */
export function withoutEnd(address: string): string {
  // Sign by sign: of an address with thousands of dots a regular expression would try each one as the first of the end.
  let end = address.length;
  while (end > 0 && ENDS.includes(address.charAt(end - 1))) end--;
  const bare = address.slice(0, end);
  const [closing = ''] = /^\)*/.exec(address.slice(bare.length)) ?? [];
  return bare + closing.slice(0, Math.max(0, count(bare, '(') - count(bare, ')')));
}

/** What a press on it opens. */
export function linkOf(address: string): string {
  if (/^https?:/i.test(address)) return address;
  return /^www\./i.test(address) ? `https://${address}` : `mailto:${address}`;
}
