import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';

const KEY = '@recent_emojis';
const MOST = 45;

// A flag; a key; or a pictograph with its skin tone, alone or joined with others into one picture.
const ONE = String.raw`(?:\p{Emoji_Presentation}\p{Emoji_Modifier}?|\p{Emoji}(?:\ufe0f|\p{Emoji_Modifier}))`;
const EMOJI = new RegExp(
  String.raw`\p{Regional_Indicator}{2}|[0-9#*]\ufe0f\u20e3|${ONE}(?:[\u{e0020}-\u{e007f}]+|(?:\u200d(?:${ONE}|\p{Emoji}))*)`,
  'gu',
);

/** In the order of the text, each as often as it stands there. */
export const extractEmojisFromText = (text: string): string[] => text.match(EMOJI) ?? [];

/** The emojis that the person has sent last, the newest first. */
export async function loadRecentEmojis(): Promise<string[]> {
  try {
    const stored: unknown = JSON.parse((await keyValue.read(KEY)) || '[]');
    return Array.isArray(stored) ? stored.filter((emoji) => typeof emoji === 'string') : [];
  } catch (failure) {
    log.error('Failed to load recent emojis:', failure);
    return [];
  }
}

let last: Promise<void> = Promise.resolve();

/** Puts them in front, one save after the other. Never fails. */
export function saveRecentEmojis(emojis: string[]): Promise<void> {
  last = last.then(async () => {
    const list = [...new Set([...emojis, ...(await loadRecentEmojis())])].slice(0, MOST);
    await keyValue.write(KEY, JSON.stringify(list)).catch((failure) => log.error('Failed to save recent emojis:', failure));
  });
  return last;
}

/** Comes after every save that is under way. Never fails. */
export function clearRecentEmojis(): Promise<void> {
  last = last.then(() => keyValue.remove(KEY)).catch((failure) => log.error('Failed to clear recent emojis:', failure));
  return last;
}
onClearPersonalData('recent emojis', clearRecentEmojis);

export async function saveEmojisFromText(text: string): Promise<void> {
  const emojis = extractEmojisFromText(text);
  if (emojis.length) await saveRecentEmojis(emojis);
}
