import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { useChatStore, useChatStoreApi } from '@/messaging/chat-store/chat-store';
import { events } from '@/platform/events';
import { log } from '@/platform/log';
import type { ListPosition, MessageListHandle } from './MessageList';
import type { TimelineEntry } from './timeline';

type Input = {
  conversationId: string;
  timeline: TimelineEntry[];
  listRef: RefObject<MessageListHandle | null>;
  /** receives how far the reader is from the newest message, in points */
  scrollOffsetRef: RefObject<number>;
  /** where the reader comes from */
  source?: string;
  bringIntoWindow: (messageId: string) => Promise<boolean>;
  restoreLatestWindow: () => Promise<void>;
};

/** So near to the newest message somebody counts as reading it. */
const NEAR = 100;
/** So long the message that was jumped to stays marked. */
const MARKED_MS = 500;
/** A message that a link names may still be on its way. */
const PATIENCE_MS = 7200;
const LINK = 'deeplink_message_';

/** Knows where the reader is, and brings them to a message or back to the newest one. */
export function useScrollManagement(input: Input) {
  const { conversationId, timeline, listRef, scrollOffsetRef, source = '', bringIntoWindow, restoreLatestWindow } = input;
  const store = useChatStoreApi();
  const target = useChatStore((state) => state.scrollToMessage);
  const [isAway, setIsAway] = useState(false);
  const reached = useRef<string>(undefined);

  const onScroll = useCallback(
    ({ fromNewest }: ListPosition) => {
      scrollOffsetRef.current = fromNewest;
      setIsAway(fromNewest > NEAR);
      const { unreadCountWhileScrolledUp, resetUnreadWhileScrolledUp } = store.getState();
      if (fromNewest <= NEAR && unreadCountWhileScrolledUp[conversationId]) resetUnreadWhileScrolledUp(conversationId);
    },
    [store, conversationId, scrollOffsetRef],
  );

  const scrollToEnd = useCallback(async () => {
    await restoreLatestWindow();
    listRef.current?.scrollToNewest();
  }, [restoreLatestWindow, listRef]);

  useEffect(
    () =>
      events.on('requestAutoScroll', (request) => {
        if (request.conversationId === conversationId && !store.getState().scrollToMessage) void scrollToEnd();
      }),
    [store, conversationId, scrollToEnd],
  );

  useEffect(() => {
    const messageId = source.startsWith(LINK) ? source.slice(LINK.length) : '';
    if (!messageId || messageId === 'latest') return;
    const timer = setTimeout(() => store.getState().setScrollToMessage(messageId), 300);
    return () => clearTimeout(timer);
  }, [store, source]);

  const forget = useCallback(
    (messageId: string) => {
      const { scrollToMessage, setScrollToMessage } = store.getState();
      if (scrollToMessage === messageId) setScrollToMessage('');
    },
    [store],
  );

  useEffect(() => {
    if (!target) return;
    void bringIntoWindow(target);
    const timer = setTimeout(() => {
      log.warn(`[useScrollManagement] Message ${target} not found in timeline after retries`);
      forget(target);
    }, PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [target, bringIntoWindow, forget]);

  // Tried again with every change of the timeline, until the message is in it.
  useEffect(() => {
    if (reached.current === target) return;
    reached.current = undefined;
    if (!target || !listRef.current?.scrollToRow(target, source !== 'home_search_message')) return;
    reached.current = target;
    setTimeout(() => forget(target), MARKED_MS);
  }, [target, timeline, source, listRef, forget]);

  return { isAway, onScroll, scrollToEnd };
}
