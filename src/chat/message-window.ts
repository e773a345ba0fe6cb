import { invariant } from '@/platform/basics/invariant';
import type { ChatMessage } from './chat-message';
import { mergeMessages } from './merge-messages';
import { newestFirst } from './message-order';
import type { ChatState } from './store/chat-state';
import type { ChatStoreApi } from './store/chat-store';
import { WINDOW } from './store/message-actions';

/** So many messages are held while somebody reads far back: enough to turn round without waiting, and no more to work through. */
export const MOST_HELD = 200;

/** Where a window ends towards the newest messages. */
type End = { createdAt: string; id: string };

/** The messages of a conversation that are held, newest first, without a gap. `end` is null when they reach the newest one. */
export type MessageWindow = { messages: ChatMessage[]; end: End | null };

/** The messages up to the end. Newer ones have come in meanwhile; between them and the end some may be missing. */
export function shownMessages(messages: ChatMessage[], end: End | null | undefined): ChatMessage[] {
  if (!end) return messages;
  const first = messages.findIndex((message) => newestFirst(message, end) >= 0);
  return first < 0 ? [] : messages.slice(first);
}

const endOf = ([newest]: ChatMessage[]): End | null => (newest ? { createdAt: newest.createdAt, id: newest.id } : null);

/** Lets go of what is furthest from somebody who reads at one of the ends. */
export function shorten({ messages, end }: MessageWindow, reader: 'atOldest' | 'atNewest'): MessageWindow {
  const shown = shownMessages(messages, end);
  if (shown.length <= MOST_HELD) return { messages, end };
  if (reader === 'atNewest') return { messages: messages.slice(0, MOST_HELD - shown.length), end };
  const kept = shown.slice(-MOST_HELD);
  return { messages: kept, end: endOf(kept) };
}

/** Adds the page after the window's end, newest first; `isLast` when nothing is newer than it. */
export function addNewer({ messages, end }: MessageWindow, page: ChatMessage[], isLast: boolean): MessageWindow {
  return { messages: mergeMessages(messages, page), end: isLast ? null : (endOf(page) ?? end) };
}

/** Puts the window at the newest messages, `page`. Older ones that it holds are read again when somebody goes there. */
export function addNewest({ messages, end }: MessageWindow, page: ChatMessage[]): MessageWindow {
  const oldest = page.at(-1);
  if (!oldest) return { messages, end };
  return { messages: mergeMessages(notOlder(messages, oldest), page), end: null };
}

const notOlder = (messages: ChatMessage[], oldest: ChatMessage) => messages.filter((message) => newestFirst(message, oldest) <= 0);

/**
 * Adds messages that have just come. One that is older than all that are held stays out unless these reach the first message: some may
 * be missing in between, and whoever scrolls there gets them all from the rows.
 */
export function addArrivals(messages: ChatMessage[], arrivals: ChatMessage[], hasOlder: boolean): ChatMessage[] {
  const oldest = messages.at(-1);
  return mergeMessages(messages, hasOlder && oldest ? notOlder(arrivals, oldest) : arrivals);
}

/** Whether there may be older messages than those that are held. A window that isn't full holds all of them. */
export function hasOlderMessages({ messages, hasMoreMessages }: ChatState, conversationId: string): boolean {
  const held = messages[conversationId]?.length ?? 0;
  return hasMoreMessages[conversationId] ?? (!held || held >= WINDOW);
}

/** Puts the window around a message: `page` holds up to `size` messages, half of them newer. */
export function placeAround({ messages }: MessageWindow, page: ChatMessage[], id: string, size: number): MessageWindow {
  const [newest] = page;
  const isLast = page.findIndex((message) => message.id === id) < Math.floor(size / 2);
  if (!newest || !isLast) return { messages: page, end: endOf(page) };
  return addNewest({ messages: messages.filter((message) => newestFirst(message, newest) < 0), end: null }, page);
}

export function readWindow(store: ChatStoreApi, conversationId: string): MessageWindow {
  const { messages, windowEnds } = store.getState();
  return { messages: messages[conversationId] ?? [], end: windowEnds[conversationId] ?? null };
}

export function writeWindow(store: ChatStoreApi, conversationId: string, { messages, end }: MessageWindow) {
  const isNewer = (message: ChatMessage) => end !== null && newestFirst(message, end) < 0;
  invariant(!shownMessages(messages, end).some(isNewer), 'A window shows nothing that is newer than its end.');
  const held = readWindow(store, conversationId);
  const { setMessages, setWindowEnd } = store.getState();
  if (end !== held.end) setWindowEnd(conversationId, end);
  if (messages.length !== held.messages.length || messages.some((message, place) => message !== held.messages[place]))
    setMessages(conversationId, messages);
}

/** Shortens the window to what the next visit starts with. */
export function closeWindow(store: ChatStoreApi, conversationId: string) {
  const { trimToRecentMessages, setHasMoreMessages } = store.getState();
  const { messages, end } = readWindow(store, conversationId);
  if (end) writeWindow(store, conversationId, { messages: [], end: null });
  // An empty window ignores what comes before the next visit. Marked as having older messages, it reads them from the rows then.
  if (!messages.length && !hasOlderMessages(store.getState(), conversationId)) setHasMoreMessages(conversationId, true);
  trimToRecentMessages(conversationId);
}
