/*
 * Gives and takes back emoji reactions on messages. A toggle waits its turn in the queue, looks up
 * whether the person has already given this emoji, changes the stored row, then the chat store,
 * and last emits an event with the reaction. addReaction and removeReaction change the store
 * alone, through changeReactions, and leave rows and events untouched.
 */
import { StoredMessages } from '@/data/messages/stored-messages';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import type { MessageReaction } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';
import { type ChatMessage, MOST_REACTIONS } from '../chat-message';
import { type By, type Change, type ChatState, put } from './chat-state';

/**
 * The pair of person and emoji identifies a reaction here; its id plays no part in the comparison.
 */
const isOf = (userId: string, emoji: string) => (reaction: MessageReaction) => reaction.userId === userId && reaction.emoji === emoji;

/** Replaces the message's reactions wherever the store holds it: in the first window that does, else in the first thread. */
function changeReactions(state: ChatState, messageId: string, change: (reactions: MessageReaction[]) => MessageReaction[]) {
  // Returns undefined when no list holds the message, which is how the caller knows to go on from
  // the windows to the threads.
  const changed = (lists: By<ChatMessage[]>): By<ChatMessage[]> | undefined => {
    const found = Object.entries(lists).find(([, list]) => list.some(({ id }) => id === messageId));
    if (!found) return undefined;
    const [key, list] = found;
    const apply = (message: ChatMessage) => {
      const before = message.reactions ?? [];
      const reactions = change(before);
      // A change that returns the very array it was given means nothing happened, and the message
      // object stays the same one.
      return reactions === before ? message : { ...message, reactions };
    };
    return put(
      lists,
      key,
      list.map((message) => (message.id === messageId ? apply(message) : message)),
    );
  };
  const messages = changed(state.messages);
  if (messages) return { messages };
  const threadMessages = changed(state.threadMessages);
  // A message that is held nowhere leaves the state as it is.
  return threadMessages ? { threadMessages } : state;
}

export function reactionActions(set: Change<ChatState>, get: () => ChatState) {
  // One toggle after the other: in a race both taps would add the reaction.
  const queue = workQueue();

  // A second reaction with the same person and emoji is ignored, so applying the same one twice is
  // harmless.
  const addReaction = (messageId: string, reaction: MessageReaction) =>
    set((state) =>
      changeReactions(state, messageId, (reactions) =>
        reactions.some(isOf(reaction.userId, reaction.emoji)) ? reactions : [...reactions, reaction],
      ),
    );

  const removeReaction = (messageId: string, userId: string, emoji: string) =>
    set((state) =>
      changeReactions(state, messageId, (reactions) => {
        // filter gives a new array even when it removes nothing, so the lengths tell whether the
        // old array must be returned instead.
        const rest = reactions.filter((reaction) => !isOf(userId, emoji)(reaction));
        return rest.length === reactions.length ? reactions : rest;
      }),
    );

  /** The device's own rows come first: what they refuse, neither the screen nor the others get to see. */
  async function toggle(messageId: string, emoji: string, conversationId: string) {
    // Read when the toggle's turn comes, not when it was asked for.
    const { user } = get();
    if (!user) return log.error('Cannot toggle reaction: user not found');
    const tell = (event: 'reaction:add' | 'reaction:remove', reaction: object) =>
      events.emit('ownReaction', { userId: user.id, conversationId, event, reaction });
    try {
      const { db, powerSync } = getPowerSyncInstance();
      const repository = new StoredMessages(db, powerSync);
      // Only the conversation's window is searched. A message that is held just in a thread is
      // looked up in the repository.
      const message = get().messages[conversationId]?.find(({ id }) => id === messageId);
      // After a restart messages stand on the screen before their rows are read.
      const reactions = message ? message.reactions : await repository.getReactionsForMessage(messageId);
      // Of two quick taps, the first adds the reaction to the store and the second, running after
      // it, finds it here and takes it back.
      const given = reactions?.find(isOf(user.id, emoji));
      if (given) {
        // If the deletion fails, the catch below skips the store and the event, and the reaction
        // stays on screen.
        await repository.deleteReaction(messageId, user.id, emoji);
        removeReaction(messageId, user.id, emoji);
        // The event needs an id and a date, so a reaction that lacks them gets new ones.
        const { id = newId(), createdAt = clock.iso() } = given;
        tell('reaction:remove', { id, messageId, userId: user.id, emoji, createdAt });
      } else if ((reactions ?? []).filter(({ userId }) => userId === user.id).length >= MOST_REACTIONS) {
        // Only the person's own reactions to this message count. Taking one back is decided before
        // this branch, so it still works at the limit.
        events.emit('toast', `You have given this message ${MOST_REACTIONS} reactions. Take one back to give another.`);
      } else {
        // An empty alias falls through to the name as well.
        const userName = user.alias || (user.name as string | undefined);
        // What the repository returns goes to both the store and the event, so the two carry the
        // same reaction.
        const reaction = await repository.createReaction({ messageId, userId: user.id, userName, emoji, conversationId });
        addReaction(messageId, reaction);
        tell('reaction:add', reaction);
      }
    } catch (failure) {
      // The failure ends here, so whoever awaits the toggle isn't told of it by a rejection.
      log.error('Failed to toggle reaction:', failure);
    }
  }

  return {
    addReaction,
    removeReaction,
    toggleReaction: (messageId: string, emoji: string, conversationId: string) =>
      queue(`${messageId} ${emoji}`, () => toggle(messageId, emoji, conversationId)),
  };
}
