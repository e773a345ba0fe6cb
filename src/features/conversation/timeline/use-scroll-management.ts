import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import type { MessageListHandle } from './MessageList';
import type { TimelineEntry } from './timeline';
import type { ListPosition } from './use-list-place';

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
  const attempt = useRef<string>(undefined);

  const onMove = useCallback(
    ({ fromNewest }: ListPosition) => {
      const { windowEnds, unreadCountWhileScrolledUp, resetUnreadWhileScrolledUp } = store.getState();
      // The end of what is held isn't always the end of the conversation.
      const offset = windowEnds[conversationId] ? Number.POSITIVE_INFINITY : fromNewest;
      scrollOffsetRef.current = offset;
      setIsAway(offset > NEAR);
      if (offset <= NEAR && unreadCountWhileScrolledUp[conversationId]) resetUnreadWhileScrolledUp(conversationId);
    },
    [store, conversationId, scrollOffsetRef],
  );

  const scrollToEnd = useCallback(
    async (isAnimated = true) => {
      await restoreLatestWindow();
      listRef.current?.scrollToNewest(isAnimated);
    },
    [restoreLatestWindow, listRef],
  );

  // Whoever writes wants to see it at once, wherever they were reading.
  useEffect(
    () =>
      store.subscribe(({ messages, user }, { messages: before }) => {
        const [newest] = messages[conversationId] ?? [];
        if (!newest || newest.id === before[conversationId]?.[0]?.id) return;
        if (newest.status === 'sending' && newest.senderId === user?.id) void scrollToEnd(false);
      }),
    [store, conversationId, scrollToEnd],
  );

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

  // Tried again with every change of the timeline, until the message is in it. Then there is no way between to be shown.
  useEffect(() => {
    if (!target) attempt.current = undefined;
    if (!target || attempt.current === `${target} reached`) return;
    const isNear = attempt.current === undefined && source !== 'home_search_message';
    attempt.current = target;
    if (!listRef.current?.scrollToRow(target, isNear)) return;
    attempt.current = `${target} reached`;
    setTimeout(() => forget(target), MARKED_MS);
  }, [target, timeline, source, listRef, forget]);

  return { isAway, onMove, scrollToEnd };
}
