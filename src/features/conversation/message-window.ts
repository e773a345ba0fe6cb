import type { ChatMessage } from '@/chat/chat-message';
import type { ChatStoreApi } from '@/chat/chat-store';
import { mergeMessages } from '@/chat/merge-messages';
import { newestFirst } from '@/chat/message-order';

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

/** Puts the window at the newest messages, `page`. What it holds stays if nothing is missing between the two. */
export function addNewest({ messages, end }: MessageWindow, page: ChatMessage[]): MessageWindow {
  const [newest, oldest] = [messages[0], page.at(-1)];
  if (!oldest) return { messages, end };
  const isJoined = !end && (!newest || newestFirst(newest, oldest) <= 0);
  const held = isJoined ? messages : messages.filter((message) => newestFirst(message, oldest) <= 0);
  return { messages: mergeMessages(held, page), end: null };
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
  const held = readWindow(store, conversationId);
  const { setMessages, setWindowEnd } = store.getState();
  if (end !== held.end) setWindowEnd(conversationId, end);
  if (messages.length !== held.messages.length || messages.some((message, place) => message !== held.messages[place]))
    setMessages(conversationId, messages);
}

/** Leaves what the next visit starts with. */
export function closeWindow(store: ChatStoreApi, conversationId: string) {
  const { trimToRecentMessages } = store.getState();
  const { end } = readWindow(store, conversationId);
  if (end) writeWindow(store, conversationId, { messages: [], end: null });
  trimToRecentMessages(conversationId);
}
