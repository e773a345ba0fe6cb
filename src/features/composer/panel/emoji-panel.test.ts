/*
 * Checks the emoji pattern, the stored list of recent emojis and the rule for letting go of the
 * panel. Storage is a map behind spies on `keyValue`, emptied before each test, so the real queue
 * of saves and clears runs without touching the device.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearingSteps } from '@/platform/basics/clearing-steps';
import { keyValue } from '@/platform/storage/key-value';
import { emojis } from './emojis';
import { releasePanel } from './panel-height';
import { extractEmojisFromText, loadRecentEmojis, saveEmojisFromText, saveRecentEmojis } from './recent-emojis';

const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // A missing key reads as null, which `loadRecentEmojis` takes as an empty list.
  vi.spyOn(keyValue, 'read').mockImplementation(async (key) => stored.get(key) ?? null);
  vi.spyOn(keyValue, 'write').mockImplementation(async (key, value) => void stored.set(key, value));
  vi.spyOn(keyValue, 'remove').mockImplementation(async (key) => void stored.delete(key));
});
afterEach(() => vi.restoreAllMocks());

test('an emoji is one picture, however many signs it is made of', () => {
  for (const [text, found] of [
    ['👍👍 ok ❤️', ['👍', '👍', '❤️']],
    ['\u2764 \u231a\ufe0f', ['\u231a']],
    ['🇸🇪🇸🇳 👋🏽 👩‍🚀 👨‍👩‍👧 1️⃣ 🏴󠁧󠁢󠁷󠁬󠁳󠁿', ['🇸🇪', '🇸🇳', '👋🏽', '👩‍🚀', '👨‍👩‍👧', '1️⃣', '🏴󠁧󠁢󠁷󠁬󠁳󠁿']],
    ['abc 123 #*', []],
  ] as const)
    expect(extractEmojisFromText(text), text).toEqual(found);
  // Every emoji that the panel offers must be matched whole, as one piece; otherwise sending it
  // would store a part of it or nothing.
  const all = Object.values(emojis).flatMap((category) => category.split(' '));
  expect(all.length).toBeGreaterThan(1800);
  // A few are text unless a sign after them says otherwise, which keyboards leave out.
  expect(all.filter((emoji) => extractEmojisFromText(emoji)[0] !== emoji)).toEqual([]);
});

test('what was sent last comes first, once, and no more than 45', async () => {
  // Both saves start together but run in turn. The first leaves 🍎🍐; the second puts 🍋🍎 in front,
  // and the doubles fall away.
  await Promise.all([saveEmojisFromText('🍎 and 🍐'), saveEmojisFromText('🍋🍎🍋')]);
  expect(await loadRecentEmojis()).toEqual(['🍋', '🍎', '🍐']);
  await saveEmojisFromText('no emoji');
  await saveEmojisFromText([...emojis.animals_nature.split(' ')].slice(0, 50).join(''));
  expect(await loadRecentEmojis()).toHaveLength(45);
  for (const broken of ['{"a":1}', '{']) {
    // The first value parses but is no list, the second doesn't parse; both must read as empty,
    // and the next save writes over them.
    stored.set('@recent_emojis', broken);
    expect(await loadRecentEmojis()).toEqual([]);
  }
  await saveEmojisFromText('🍎');
  expect(await loadRecentEmojis()).toEqual(['🍎']);
  // Whoever signs out may have sent one just before.
  void saveRecentEmojis(['🍋']);
  // The save before isn't awaited. Clearing joins the same queue behind it, so the save can't
  // write its list back after the removal.
  await clearingSteps.get('recent emojis')?.();
  expect(stored.size).toBe(0);
});

test('the panel goes where the finger throws it', () => {
  // These heights put the limits at 330 (1.1 × base), 210 (0.7 × base), 150 (half the base) and
  // 450 (the middle), and the cases lie on or right beside them.
  const [base, expanded] = [300, 600];
  for (const [up, height, release] of [
    [501, 10, 'expand'],
    [-501, 331, 'collapse'],
    [-501, 330, 'dismiss'],
    [-100, 209, 'dismiss'],
    [-100, 500, 'collapse'],
    [100, 451, 'expand'],
    [100, 450, 'collapse'],
    [0, 149, 'dismiss'],
    [0, 449, 'collapse'],
    [0, 450, 'expand'],
  ] as const)
    expect(releasePanel(up, height, base, expanded), `${up} at ${height}`).toBe(release);
});
