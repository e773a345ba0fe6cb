import { signs, UNSPACED, withoutEnd } from '@/chat/addresses';
import { toBase64 } from '@/platform/crypto/base64';

export type ExtractedLink = {
  /** with a scheme, also where nobody has written one */
  url: string;
  originalText: string;
  position: { start: number; end: number };
};

/** Latin letters that only some languages have. */
const FURTHER = '\\u00c0-\\u00d6\\u00d8-\\u00f6\\u00f8-\\u024f\\u0300-\\u036f\\u1e00-\\u1eff';
// No name of a site has a longer part, and without an end to it a long text without dots would take minutes.
const LINK = new RegExp(
  `(?:https?:\\/\\/|www\\.)${signs()}|(?:[a-z\\d${FURTHER}-]{1,63}\\.){1,8}[a-z]{2,}(?![a-z]*[${FURTHER}])(?:\\/${signs()}?)?`,
  'gi',
);
/** Whoever writes these puts no blank before another script's word. In all others such a letter means that the word began before. */
const BLANKLESS = new RegExp(`[${UNSPACED}]`);
const isInWord = (before = '') => /[^\0-\x7f]/.test(before) && /[\p{L}\p{M}]/u.test(before) && !BLANKLESS.test(before);

/** Somebody's name in a mention may look like a site's. */
const MENTION = /@\[[^\]\n]{0,200}\]\([^)\s]{0,200}\)/g;

/** In the order of the text, each as often as it stands there. */
export const extractLinksFromText = (text: string): ExtractedLink[] =>
  [...text.replace(MENTION, (mention) => ' '.repeat(mention.length)).matchAll(LINK)]
    .filter(({ index }) => !isInWord(text[index - 1]))
    .map(({ 0: originalText, index }) => ({
      url: /^https?:\/\//i.test(originalText) ? originalText : `https://${originalText}`,
      originalText,
      position: { start: index, end: index + originalText.length },
    }));

/** The pages that a text names, each once. Where a sentence ends after an address, its comma or full stop leads to no page. */
export const pagesIn = (text: string) => new Set(extractLinksFromText(text).map(({ url }) => withoutEnd(url)));

/** The same address in the same message always has the same one. */
export function generateLinkId(messageId: string, url: string): string {
  const letters = /[^\0-\xff]/.test(url) ? encodeURI(url) : url;
  return `${messageId}-${toBase64(Uint8Array.from(letters, (letter) => letter.charCodeAt(0)))}`;
}
