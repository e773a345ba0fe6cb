import { useFocusEffect } from '@react-navigation/native';
import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useRef } from 'react';
import { markNotificationsAsRead } from '@/api/notifications/unread-notifications';
import { setConversationSnapshot } from '@/api/queries/snapshot-cache';
import { ensureValidTokenForNavigation } from '@/api/session/token-refresh';
import type { ChatConversation } from '@/chat/chat-message';
import { useChatStoreApi, useSetActiveConversation } from '@/chat/store/chat-store';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import { log } from '@/platform/basics/log';
import { keepLastPage } from './timeline/last-page';
import { persistMessageSequenceFlagsCache } from './timeline/sequence-flags-cache';

/** What an open conversation changes outside its screen: the active conversation, its notifications, and the caches for the next visit. */
export function useConversationVisit(conversation: ChatConversation) {
  const { id } = conversation;
  const setActiveConversation = useSetActiveConversation();
  const cache = useQueryClient();

  useEffect(() => {
    ensureValidTokenForNavigation().catch((failure) => log.error('[ConversationScreen] Token validation failed:', failure));
  }, [id]);

  useFocusEffect(useCallback(() => void markNotificationsAsRead(id), [id]));

  const store = useChatStoreApi();
  // The one in front, also under its own details. One that lies beneath another keeps quiet.
  useFocusEffect(useCallback(() => setActiveConversation(conversation), [conversation, setActiveConversation]));
  useEffect(() => {
    const isOwn = () => (store.getState().activeConversation?.id ?? id) === id;
    if (isOwn()) setActiveConversation(conversation);
  }, [store, id, conversation, setActiveConversation]);
  useEffect(
    () => () => {
      if (store.getState().activeConversation?.id === id) setActiveConversation(null);
    },
    [store, id, setActiveConversation],
  );

  // What comes while something else is open over it is unread in the list beside it.
  useFocusEffect(
    useCallback(() => {
      store.setState({ seenConversationId: id });
      return () => store.setState(({ seenConversationId: seen }) => ({ seenConversationId: seen === id ? null : seen }));
    }, [store, id]),
  );

  useEffect(() => keepLastPage(store, id), [store, id]);

  // Written once after a second and once on leaving. Each new message changes the conversation, and all snapshots are written together.
  const latest = useRef(conversation);
  latest.current = conversation;
  useEffect(() => {
    const keep = () => setConversationSnapshot(id, latest.current);
    const timer = setTimeout(keep, 1000);
    return () => {
      clearTimeout(timer);
      keep();
    };
  }, [id]);

  useEffect(
    () => () => {
      persistMessageSequenceFlagsCache();
      void cache.invalidateQueries({ queryKey: conversationKeys.list() });
    },
    [id, cache],
  );
}
