const MOST_BIG = 3;
const LONGEST = 100;

// A pictograph with its skin tone, or several that are joined into one; a flag; a key.
const EMOJI =
  /(?:\p{Regional_Indicator}{2}|[0-9#*]\ufe0f?\u20e3|(?:\p{Emoji_Presentation}|\p{Extended_Pictographic}(?=[\ufe0f\u{1f3fb}-\u{1f3ff}]))\p{Emoji_Modifier}?\ufe0f?[\u{e0020}-\u{e007f}]*(?:\u200d\p{Extended_Pictographic}\p{Emoji_Modifier}?\ufe0f?)*)/gu;

/** How many emojis a text consists of when it is nothing else and they are few enough to be shown large; otherwise 0. */
export function countBigEmojis(text: string | null | undefined): number {
  if (!text || text.length > LONGEST) return 0;
  let count = 0;
  const rest = text.replace(EMOJI, () => {
    count++;
    return '';
  });
  return rest.trim() || count > MOST_BIG ? 0 : count;
}
