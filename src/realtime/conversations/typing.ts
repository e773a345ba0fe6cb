import type { ChatStoreApi } from '@/chat/store/chat-store';
import { isRecord } from '@/platform/basics/is-record';
import { textsOf } from '../incoming/payload-shapes';

export const nameIn = (payload: unknown) => textsOf(payload, 'userName')?.userName;

/** Clients repeat the event while their person types, well within this time. */
const LONGEST_MS = 20_000;
const ends = new WeakMap<ChatStoreApi, Map<string, ReturnType<typeof setTimeout>>>();

/** Until the person pauses, or nothing more is heard of them: the word that they have stopped may get lost. */
export function showTyping(store: ChatStoreApi, conversationId: string, userId: string, payload: unknown) {
  const { addTypingUser, removeTypingUser } = store.getState();
  const timers = ends.get(store) ?? new Map();
  ends.set(store, timers);
  const key = `${conversationId} ${userId}`;
  clearTimeout(timers.get(key));
  timers.delete(key);
  if (!isRecord(payload) || payload.typing !== true) return removeTypingUser(conversationId, userId);
  addTypingUser(conversationId, userId, nameIn(payload));
  const stop = () => {
    timers.delete(key);
    removeTypingUser(conversationId, userId);
  };
  timers.set(key, setTimeout(stop, LONGEST_MS));
}
