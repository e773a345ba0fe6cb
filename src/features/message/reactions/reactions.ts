import type { MessageReaction } from '@/data/schema/messages';

export type ReactionGroup = { emoji: string; count: number; users: MessageReaction[]; hasUserReacted: boolean };

/** One for each emoji, the most given first. */
export function groupReactions(reactions: MessageReaction[], currentUserId: string): ReactionGroup[] {
  const groups = new Map<string, ReactionGroup>();
  for (const reaction of reactions) {
    const { emoji, userId } = reaction;
    const group = groups.get(emoji) ?? { emoji, count: 0, users: [], hasUserReacted: false };
    groups.set(emoji, group);
    group.count++;
    group.users.push(reaction);
    group.hasUserReacted ||= userId === currentUserId;
  }
  return [...groups.values()].sort((a, b) => b.count - a.count || a.emoji.localeCompare(b.emoji));
}
