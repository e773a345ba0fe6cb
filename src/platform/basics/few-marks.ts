/** What is drawn over or joined to the sign before it: accents, vowel signs, skin tones. */
const MARK = '[\\p{M}\\p{Emoji_Modifier}\\u0e33\\u0eb3]';
/** More than any language puts on a letter. */
const MOST = 8;
const PILE = new RegExp(`(${MARK}{${MOST}})${MARK}+`, 'gu');

/** A text as it can be drawn. Thousands of marks on one letter take seconds, each time that it is drawn. */
export const fewMarks = (text: string) => text.replace(PILE, '$1');
