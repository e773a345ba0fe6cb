/** What belongs to the sign before it: accents, skin tones, the parts of a joined emoji. */
const JOINED = /^(?:\p{M}|\p{Emoji_Modifier}|\u200d|[\u0e33\u0eb3]|[\u{e0020}-\u{e007f}])/u;
const FLAG_LETTERS = /(?:\ud83c[\udde6-\uddff])+$/;

/** Where a text can be cut at a place or right before it, so that no sign is cut in two. */
export function signStart(text: string, place: number): number {
  let at = place;
  while (at > 0 && at < text.length) {
    const isLowHalf = /^[\udc00-\udfff]/.test(text[at] as string) && /[\ud800-\udbff]/.test(text[at - 1] as string);
    if (isLowHalf || text[at - 1] === '\u200d' || JOINED.test(text.slice(at, at + 2))) at--;
    else break;
  }
  // A flag is two letters.
  const letters = FLAG_LETTERS.exec(text.slice(Math.max(0, at - 100), at))?.[0].length ?? 0;
  return letters % 4 && /^\ud83c[\udde6-\uddff]/.test(text.slice(at, at + 2)) ? at - 2 : at;
}
