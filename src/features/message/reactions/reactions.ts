import type { MessageReaction } from '@/data/schema/messages';
import { countBigEmojis } from '../box/emoji-text';

export type ReactionGroup = { emoji: string; count: number; users: MessageReaction[]; hasUserReacted: boolean };

/** Some clients leave out the sign that makes a heart a coloured one. */
const isEmoji = (text: string) => [text, `${text}\ufe0f`].some((one) => countBigEmojis(one) === 1);

/** One for each emoji, the most given first. Reactions come unencrypted: a sentence among them would be the server's, in a friend's name. */
export function groupReactions(reactions: MessageReaction[], currentUserId: string): ReactionGroup[] {
  const groups = new Map<string, ReactionGroup>();
  for (const reaction of reactions) {
    const { emoji, userId } = reaction;
    if (!isEmoji(emoji)) continue;
    const group = groups.get(emoji) ?? { emoji, count: 0, users: [], hasUserReacted: false };
    groups.set(emoji, group);
    group.count++;
    group.users.push(reaction);
    group.hasUserReacted ||= userId === currentUserId;
  }
  return [...groups.values()].sort((a, b) => b.count - a.count || a.emoji.localeCompare(b.emoji));
}
