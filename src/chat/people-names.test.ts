/*
 * Checks how names are cut, reduced to initials and turned into conversation titles. Plain strings
 * and minimal conversation objects go straight into the functions, so no store or screen is
 * needed.
 */
import { expect, it } from 'vitest';
import { fewMarks } from '@/platform/basics/few-marks';
import { getConversationName, getInitials } from './people-names';

// Only the outer words count, so "van" is skipped. A single word gives one sign, not the same one
// twice.
it.each([
  ['Mara Lind', 'ML'],
  ['émile van Dyk', 'ÉD'],
  ['🇩🇪 Berlin', '🇩🇪B'],
  ['👩🏽‍🚀', '👩🏽‍🚀'],
  ['', ''],
])('the initials of "%s" are whole signs', (name, initials) => expect(getInitials(name)).toBe(initials));

it('what others pile onto a letter, or write into a name without end, is cut; what languages need stays', () => {
  const pile = (mark: string) => fewMarks(`a${mark.repeat(100_000)}b`).length;
  // Each mark is repeated 100,000 times between two letters, and fewer than 20 UTF-16 units may
  // remain.
  for (const mark of ['\u0301', '\u064b', '\u0e33', '\u{1f3fd}', '\u0301\ufe0f']) expect(pile(mark)).toBeLessThan(20);
  for (const text of ['Việt Nam', 'בְּרֵאשִׁ֖ית', 'ที่นี่น้ำ', 'क्ष्म्य', '👨‍👩‍👧‍👦👩🏽‍🚀🏴󠁧󠁢󠁥󠁮󠁧󠁿', 'བསྒྲུབས']) expect(fewMarks(text)).toBe(text);

  const group = (name: string) => getConversationName({ type: 'group', name, avatar: null }, 'me');
  expect(group('a'.repeat(100))).toBe('a'.repeat(100));
  // A thumb takes two units: the first 1,000 units hold 500 thumbs, of which 100 stay before the
  // ellipsis.
  expect(group('👍'.repeat(100_000))).toBe(`${'👍'.repeat(100)}…`);
});

it('two people go by their own names, whatever their conversation is called', () => {
  const participants = ['me', 'stranger'].map((userId) => ({ userId, userAlias: userId, userAvatar: null }));
  const nameOf = (type: 'direct' | 'group') => getConversationName({ type, name: 'Mara', avatar: null, participants }, 'me');
  expect([nameOf('direct'), nameOf('group')]).toEqual(['stranger', 'Mara']);
});

it('a group without a name is called after those who are in it, always in the same order', () => {
  const nameOf = (name: string | null, ...people: [userId: string, status: 'active' | 'left' | 'pending'][]) =>
    getConversationName(
      {
        type: 'group',
        name,
        avatar: null,
        participants: people.map(([userId, status]) => ({ userId, userAlias: userId, userAvatar: null, status })),
      },
      'me',
    );
  // Bo has left and Cy is pending, so neither is named. The rest are sorted after "you", though
  // Jonas was listed first.
  expect(nameOf(null, ['Jonas', 'active'], ['me', 'active'], ['Bo', 'left'], ['Cy', 'pending'], ['Amina', 'active'])).toBe(
    'you, Amina, Jonas',
  );
  // A name of blanks counts as none.
  expect(nameOf('  ', ['me', 'active'], ['Jonas', 'left'])).toBe('you');
});
