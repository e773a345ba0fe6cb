import { MOST_REACTIONS } from '@/chat/chat-message';
import type { MessageReaction } from '@/data/schema/messages';
import { compareNames } from '@/platform/basics/compare-names';
import { countBigEmojis } from '../box/emoji-text';

export type ReactionGroup = { emoji: string; count: number; users: MessageReaction[]; hasUserReacted: boolean };

/** A hostile server could send thousands, and drawing them would block the page. */
const MOST_CHIPS = 100;

/** Some clients leave out the variation selector (U+FE0F) that makes a heart a coloured one. */
const isEmoji = (text: string) => [text, `${text}\ufe0f`].some((one) => countBigEmojis(one) === 1);

/**
 * One group for each emoji, the most used first. Reactions aren't encrypted: whatever isn't an emoji is dropped, or the server could write
 * sentences in a friend's name.
 */
export function groupReactions(reactions: MessageReaction[], currentUserId: string): ReactionGroup[] {
  const groups = new Map<string, ReactionGroup>();
  const given = new Map<string, number>();
  for (const reaction of reactions) {
    const { emoji, userId } = reaction;
    const before = given.get(userId) ?? 0;
    if (before === MOST_REACTIONS || !isEmoji(emoji)) continue;
    given.set(userId, before + 1);
    const group = groups.get(emoji) ?? { emoji, count: 0, users: [], hasUserReacted: false };
    groups.set(emoji, group);
    group.count++;
    group.users.push(reaction);
    group.hasUserReacted ||= userId === currentUserId;
  }
  return [...groups.values()].sort((a, b) => b.count - a.count || compareNames(a.emoji, b.emoji)).slice(0, MOST_CHIPS);
}
