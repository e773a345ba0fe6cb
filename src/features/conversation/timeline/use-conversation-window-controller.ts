import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import {
  addNewer,
  addNewest,
  closeWindow,
  MOST_HELD,
  placeAround,
  readWindow,
  shorten,
  shownMessages,
  writeWindow,
} from '@/chat/message-window';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { WINDOW } from '@/chat/store/message-actions';
import { useDatabase } from '@/data/use-database';
import { events } from '@/platform/basics/events';
import { PAGE, type useHistoryLoader } from './use-history-loader';

/** Decides which messages of the open conversation the store holds: the newest ones, or those around the one that is read. */
export function useConversationWindowController(conversationId: string, history: ReturnType<typeof useHistoryLoader>) {
  const { messagesRepo } = useDatabase();
  const store = useChatStoreApi();
  const { loadHistory, setFetchNextPage } = history;
  const isLoadingNewer = useRef(false);

  const showNewest = useCallback(async () => {
    const placed = readWindow(store, conversationId).end;
    const newest = (await messagesRepo?.getMessagesByConversation(conversationId, WINDOW)) ?? [];
    const held = readWindow(store, conversationId);
    // Race: while the rows were read, a link or a search hit may have placed the window elsewhere.
    if (held.end !== placed) return;
    writeWindow(store, conversationId, addNewest(held, newest));
    setFetchNextPage(newest.length >= WINDOW);
  }, [store, messagesRepo, conversationId, setFetchNextPage]);

  // The window may be left over from an earlier visit and lack newer rows, so it is read again. A layout effect, so that this query goes
  // to the database before those of everything else on the screen.
  useLayoutEffect(() => {
    if (!conversationId || !messagesRepo) return;
    void showNewest();
    return () => {
      const { setScrollToMessage, setMessageSearchResults } = store.getState();
      setScrollToMessage(null);
      setMessageSearchResults(null);
      closeWindow(store, conversationId);
    };
  }, [store, messagesRepo, conversationId, showNewest]);

  // A restored history may hold what belongs here. Who reads far back stays there, and finds it on the way.
  useEffect(
    () => events.on('databaseReinitialized', () => void (readWindow(store, conversationId).end ? setFetchNextPage(true) : showNewest())),
    [store, conversationId, showNewest, setFetchNextPage],
  );

  /** Makes sure that the message can be scrolled to. Tells whether the device has it, once its database is open. */
  const bringIntoWindow = useCallback(
    async (id: string) => {
      const { messages, end } = readWindow(store, conversationId);
      if (shownMessages(messages, end).some((message) => message.id === id)) return true;
      const page = await messagesRepo?.getMessagesAroundMessage(conversationId, id, PAGE);
      if (!page) return undefined;
      if (!page.length) return false;
      writeWindow(store, conversationId, placeAround(readWindow(store, conversationId), page, id, PAGE));
      setFetchNextPage(true);
      return true;
    },
    [store, messagesRepo, conversationId, setFetchNextPage],
  );

  const restoreLatestWindow = useCallback(async () => {
    if (readWindow(store, conversationId).end) {
      setFetchNextPage(true);
      await showNewest();
    }
    store.getState().resetUnreadWhileScrolledUp(conversationId);
  }, [store, conversationId, showNewest, setFetchNextPage]);

  const onNearBottom = useCallback(async () => {
    const before = readWindow(store, conversationId);
    const { end, messages } = before;
    // While a conversation stays open, every message that arrives is added. After some days that would be thousands.
    if (!end && messages.length > 3 * MOST_HELD) {
      writeWindow(store, conversationId, shorten(before, 'atNewest'));
      setFetchNextPage(true);
    }
    if (!end || !messagesRepo || isLoadingNewer.current) return;
    isLoadingNewer.current = true;
    writeWindow(store, conversationId, shorten(before, 'atNewest'));
    const page = await messagesRepo.getMessagesByConversationAfter(conversationId, PAGE, end);
    isLoadingNewer.current = false;
    const held = readWindow(store, conversationId);
    // Race: the window may have been placed elsewhere while the page was read.
    if (held.end?.id !== end.id) return;
    writeWindow(store, conversationId, addNewer(held, page.reverse(), page.length < PAGE));
    setFetchNextPage(true);
  }, [store, messagesRepo, conversationId, setFetchNextPage]);

  return { onNearTop: loadHistory, onNearBottom, restoreLatestWindow, bringIntoWindow };
}
