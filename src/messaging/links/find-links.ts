import { toBase64 } from '@/platform/crypto/base64';

export type ExtractedLink = {
  /** with a scheme, also where nobody has written one */
  url: string;
  originalText: string;
  position: { start: number; end: number };
};

// No name of a site has a longer part, and without an end to it a long text without dots would take minutes.
const LINK = /https?:\/\/\S+|www\.\S+|[a-z\d-]{1,63}\.[a-z]{2,}(?:\/\S*)?/gi;

/** Somebody's name in a mention may look like a site's. */
const MENTION = /@\[[^\]\n]{0,200}\]\([^)\s]{0,200}\)/g;

/** In the order of the text, each as often as it stands there. */
export const extractLinksFromText = (text: string): ExtractedLink[] =>
  [...text.replace(MENTION, (mention) => ' '.repeat(mention.length)).matchAll(LINK)].map(({ 0: originalText, index }) => ({
    url: /^https?:\/\//i.test(originalText) ? originalText : `https://${originalText}`,
    originalText,
    position: { start: index, end: index + originalText.length },
  }));

/** The same address in the same message always has the same one. */
export function generateLinkId(messageId: string, url: string): string {
  const letters = /[^\0-\xff]/.test(url) ? encodeURI(url) : url;
  return `${messageId}-${toBase64(Uint8Array.from(letters, (letter) => letter.charCodeAt(0)))}`;
}
