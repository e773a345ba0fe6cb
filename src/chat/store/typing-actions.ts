/*
 * Keeps a map from user id to shown name for each conversation and each thread. add and remove
 * take the field and return the action for it, so both places follow the same rules.
 */
import { type By, type Change, type ChatState, drop, put } from './chat-state';

/** Who is typing where. An entry stays until somebody says that the person has stopped. */
export function typingActions(set: Change<ChatState>) {
  const add = (field: 'typingUsers' | 'threadTypingUsers') => (id: string, userId: string, userName?: string) =>
    set((state) => {
      const people: By<string> = state[field][id] ?? {};
      // Repeated signals change nothing, and the name that came first stays.
      if (userId in people) return state;
      return { [field]: put(state[field], id, put(people, userId, userName || userId)) };
    });
  const remove = (field: 'typingUsers' | 'threadTypingUsers') => (id: string, userId: string) =>
    set((state) => ({ [field]: put(state[field], id, drop(state[field][id] ?? {}, userId)) }));

  return {
    addTypingUser: add('typingUsers'),
    removeTypingUser: remove('typingUsers'),
    addThreadTypingUser: add('threadTypingUsers'),
    removeThreadTypingUser: remove('threadTypingUsers'),
  };
}
