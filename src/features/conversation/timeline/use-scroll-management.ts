import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { type ListPosition, ReadingPosition } from './reading-position';

type Input = {
  conversationId: string;
  /** receives how far the reader is from the newest message, in points */
  scrollOffsetRef: RefObject<number>;
  /** told of the newest message of somebody else that can be seen */
  saw: (message: ChatMessage) => void;
  /** where the reader comes from */
  source?: string;
  bringIntoWindow: (messageId: string) => Promise<boolean | undefined>;
  restoreLatestWindow: () => Promise<void>;
};

/** Within this distance of the newest message, in points, somebody counts as reading it. */
const NEAR = 100;
/** How long the message that was scrolled to stays highlighted. */
const MARKED_MS = 500;
/** How long a target is waited for: the message that a link names may still be on its way to this device. */
const PATIENCE_MS = 7200;
const LINK = 'deeplink_message_';

/** Scrolls to the message that `scrollToMessage` names, and back to the newest one. */
export function useScrollManagement(input: Input) {
  const { conversationId, scrollOffsetRef, saw, source = '', bringIntoWindow, restoreLatestWindow } = input;
  const store = useChatStoreApi();
  const target = useChatStore((state) => state.scrollToMessage);
  const [place] = useState(() => new ReadingPosition());
  const [isAway, setIsAway] = useState(false);

  const lastSeen = useRef<string>(undefined);
  const onMove = useCallback(
    ({ fromNewest, seen }: ListPosition) => {
      const { user, messages, windowEnds, unreadCountWhileScrolledUp, resetUnreadWhileScrolledUp } = store.getState();
      // Where the window ends before the newest message, its end is not the end of the conversation.
      const offset = windowEnds[conversationId] ? Number.POSITIVE_INFINITY : fromNewest;
      scrollOffsetRef.current = offset;
      setIsAway(offset > NEAR);
      const rows = new Set(seen());
      const held = messages[conversationId] ?? [];
      const from = held.findIndex(({ id }) => rows.has(id));
      const last = from < 0 ? undefined : held.find(({ senderId }, at) => at >= from && senderId !== user?.id);
      if (last && last.id !== lastSeen.current) saw(last);
      lastSeen.current = last?.id;
      if (offset <= NEAR && unreadCountWhileScrolledUp[conversationId]) resetUnreadWhileScrolledUp(conversationId);
    },
    [store, conversationId, scrollOffsetRef, saw],
  );

  const scrollToEnd = useCallback(
    async (isAnimated = true) => {
      await restoreLatestWindow();
      place.toNewest(isAnimated);
    },
    [restoreLatestWindow, place],
  );

  // An own new message scrolls to the end, wherever the list stood.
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

  useEffect(() => {
    if (!target) return;
    const forget = () => {
      const { scrollToMessage, setScrollToMessage } = store.getState();
      if (scrollToMessage === target) setScrollToMessage('');
    };
    const patience = setTimeout(() => {
      log.warn(`[useScrollManagement] Message ${target} not found in timeline after retries`);
      forget();
    }, PATIENCE_MS);
    void bringIntoWindow(target).then((isHere) => {
      if (isHere !== false || source.startsWith(LINK) || store.getState().scrollToMessage !== target) return;
      forget();
      events.emit('toast', "This message isn't on this device.");
    });
    // From the home search the list jumps instead of scrolling.
    place.toRow(target, source !== 'home_search_message', () => {
      clearTimeout(patience);
      setTimeout(forget, MARKED_MS);
    });
    return () => {
      clearTimeout(patience);
      place.stay(target);
    };
  }, [target, source, place, store, bringIntoWindow]);

  return { place, isAway, onMove, scrollToEnd };
}
