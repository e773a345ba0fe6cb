/*
 * Builds the actions that change the chat store's message lists and the scroll and history values
 * beside them. Each action hands set an updater and writes a single conversation's or thread's
 * entry through put. Live messages enter by addMessage, older pages by setHistoryMessages, and
 * whole replacements by setMessages, which checks the result first. hasLoadedHistory and
 * isUserScrolledUp decide whether addMessage may shorten a window; trimToRecentMessages clears
 * both, so that shortening starts again.
 */
import { invariant } from '@/platform/basics/invariant';
import type { ChatMessage } from '../chat-message';
import { newestFirst } from '../message-order';
import { type Change, type ChatState, put } from './chat-state';

/** So many messages a window keeps while its reader stays at the newest ones. */
export const WINDOW = 20;

/** Whether these are messages of the conversation, each once, newest first. */
const isWindow = (conversationId: string, messages: ChatMessage[]) =>
  new Set(messages.map(({ id }) => id)).size === messages.length &&
  messages.every((message, at) => {
    // At index 0 there is no neighbour, so the first message only has to belong to the
    // conversation.
    const newer = messages[at - 1];
    // Zero is accepted, so messages that the order holds equal may stand either way round.
    // Comparing neighbours is enough for the whole list, as the order carries over from pair to
    // pair.
    return message.conversationId === conversationId && (!newer || newestFirst(newer, message) <= 0);
  });

/** The windows of messages that are on screen or close to it. */
export function messageActions(set: Change<ChatState>) {
  return {
    addMessage(conversationId: string, message: ChatMessage) {
      set((state) => {
        const window = state.messages[conversationId] ?? [];
        // The same message can arrive twice; the unchanged state is returned, so the copy already
        // held wins.
        if (window.some(({ id }) => id === message.id)) return state;
        // The spread makes a new array, because sort works in place and would otherwise reorder
        // the array that the store holds. A message that arrives late still gets its place by
        // order.
        const next = [...window, message].sort(newestFirst);
        // Somebody who reads further back would lose messages from the end of the list. Otherwise
        // a window of 20 that gets a 21st drops the oldest, which is the new message itself if it
        // sorts last.
        const keepsAll = state.hasLoadedHistory[conversationId] || state.isUserScrolledUp[conversationId];
        return { messages: put(state.messages, conversationId, keepsAll ? next : next.slice(0, WINDOW)) };
      });
    },
    setMessage(conversationId: string, messageId: string, patch: Partial<ChatMessage> | ((message: ChatMessage) => ChatMessage)) {
      // An object is laid over the message field by field, while a function must return the whole
      // message.
      const apply = (message: ChatMessage) => (typeof patch === 'function' ? patch(message) : { ...message, ...patch });
      set(({ messages }) => {
        const held = messages[conversationId] ?? [];
        // An id that isn't held changes no message. The map gives a new array, which is why the
        // sort below may work in place.
        const window = held.map((message) => (message.id === messageId ? apply(message) : message));
        // The server may have given it another date.
        const isMoved = window.some(({ createdAt }, at) => createdAt !== held[at]?.createdAt);
        return { messages: put(messages, conversationId, isMoved ? window.sort(newestFirst) : window) };
      });
    },
    /** Callers that merge do so in an updater, and keep the order; nothing is sorted or shortened here. */
    setMessages(conversationId: string, value: ChatMessage[] | ((window: ChatMessage[]) => ChatMessage[] | undefined)) {
      set(({ messages }) => {
        const window = messages[conversationId] ?? [];
        const result = typeof value === 'function' ? value(window) : value;
        // An updater that returns undefined keeps the window's messages as they are.
        const next = Array.isArray(result) ? result : window;
        invariant(isWindow(conversationId, next), 'A window holds each message of its conversation once, newest first.');
        // The copy keeps later changes to the caller's array out of the store.
        return { messages: put(messages, conversationId, [...next]) };
      });
    },
    setHistoryMessages(conversationId: string, page: ChatMessage[]) {
      set((state) => {
        const window = state.messages[conversationId] ?? [];
        const known = new Set(window.map(({ id }) => id));
        const fresh = page.filter(({ id }) => !known.has(id));
        // A page whose messages are all held already leaves the state as it is.
        if (!fresh.length) return state;
        return { messages: put(state.messages, conversationId, [...fresh.reverse(), ...window]) };
      });
    },
    trimToRecentMessages(conversationId: string) {
      // With 35 messages held, 20 stay and hasMoreMessages becomes true, since the other 15 must
      // be fetched again. With 20 or fewer nothing is cut, and hasMoreMessages keeps its value.
      set((state) => ({
        messages: put(state.messages, conversationId, (state.messages[conversationId] ?? []).slice(0, WINDOW)),
        ...((state.messages[conversationId]?.length ?? 0) > WINDOW && {
          hasMoreMessages: put(state.hasMoreMessages, conversationId, true),
        }),
        hasLoadedHistory: put(state.hasLoadedHistory, conversationId, false),
        isUserScrolledUp: put(state.isUserScrolledUp, conversationId, false),
        unreadCountWhileScrolledUp: put(state.unreadCountWhileScrolledUp, conversationId, 0),
      }));
    },
    setHasLoadedHistory: (id: string, value: boolean) => set((state) => ({ hasLoadedHistory: put(state.hasLoadedHistory, id, value) })),
    setIsUserScrolledUp: (id: string, value: boolean) => set((state) => ({ isUserScrolledUp: put(state.isUserScrolledUp, id, value) })),
    incrementUnreadWhileScrolledUp: (id: string) =>
      set(({ unreadCountWhileScrolledUp: counts }) => ({ unreadCountWhileScrolledUp: put(counts, id, (counts[id] ?? 0) + 1) })),
    resetUnreadWhileScrolledUp: (id: string) =>
      set(({ unreadCountWhileScrolledUp: counts }) => ({ unreadCountWhileScrolledUp: put(counts, id, 0) })),
    setWindowEnd: (id: string, end: ChatState['windowEnds'][string]) => set((state) => ({ windowEnds: put(state.windowEnds, id, end) })),
    setMessageCursor: (id: string, cursor: string | null) => set((state) => ({ messageCursors: put(state.messageCursors, id, cursor) })),
    setHasMoreMessages: (id: string, value: boolean) => set((state) => ({ hasMoreMessages: put(state.hasMoreMessages, id, value) })),
    setIsLoadingHistory: (id: string, value: boolean) => set((state) => ({ isLoadingHistory: put(state.isLoadingHistory, id, value) })),
    // A missing entry counts as false, so writing false where nothing was set changes nothing.
    setHasHiddenMember: (id: string, value: boolean) =>
      set((state) => ((state.hasHiddenMember[id] ?? false) === value ? state : { hasHiddenMember: put(state.hasHiddenMember, id, value) })),
    addThreadMessage(threadId: string, message: ChatMessage) {
      set((state) => {
        const thread = state.threadMessages[threadId] ?? [];
        if (thread.some(({ id }) => id === message.id)) return state;
        // The message goes to the front without sorting, and threads aren't cut to WINDOW.
        return { threadMessages: put(state.threadMessages, threadId, [message, ...thread]) };
      });
    },
    setThreadMessages: (id: string, list: ChatMessage[]) => set((state) => ({ threadMessages: put(state.threadMessages, id, list) })),
  };
}
