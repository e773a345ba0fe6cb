/*
 * Supplies the operations behind a home row's presses, swipes and menus as one object whose
 * identity never changes. Rows pass only a conversation's id, and most operations look it up in
 * `byId` at the moment of the call. From there they go on to navigation, the repository, the
 * prefetchers or the callbacks of the list. After each render the operations are replaced inside
 * the same object, so they work with the latest data.
 */
import { useNavigation } from '@react-navigation/native';
import { useQueryClient } from '@tanstack/react-query';
import { startTransition, useLayoutEffect, useMemo, useState } from 'react';
import { markNotificationsAsRead } from '@/api/notifications/unread-notifications';
import { setConversationSnapshot } from '@/api/queries/snapshot-cache';
import type { ChatMessage } from '@/chat/chat-message';
import { useSetMessages, useUser } from '@/chat/store/chat-store';
import { LISTED_MEMBERS } from '@/data/conversations/conversation-list';
import { useDatabase } from '@/data/use-database';
import { useClearChat } from '@/features/clear/use-clear-chat';
import type { RouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';
import type { ConversationWithNotifications } from './home-conversations';
import { ownParticipant } from './home-list';
import { createPrefetchConversation, createPrefetchMessages } from './prefetch';

/** What rows can do. One object for the life of the list: its operations are kept current, so that no row is drawn anew for them. */
export type ConversationRowActions = {
  open(conversationId: string): void;
  openMessage(message: ChatMessage): void;
  pressIn(conversationId: string): void;
  longPress(conversationId: string): void;
  /** marks a row while rows are being selected, or takes its mark back */
  mark(conversationId: string): void;
  markAsRead(conversationId: string): void;
  togglePin(conversationId: string): void;
  toggleMute(conversationId: string): void;
  toggleArchive(conversationId: string): void;
  /** of what the person has left */
  delete(conversationId: string): void;
};

type List = {
  byId: Map<string, ConversationWithNotifications>;
  startSelection?: (conversationId: string) => void;
  mark?: (conversationId: string) => void;
  chooseMute: (conversation: ConversationWithNotifications) => void;
  setRead: (conversationId: string) => void;
};

export function useRowActions({ byId, startSelection, mark, chooseMute, setRead }: List): ConversationRowActions {
  const navigation = useNavigation();
  const cache = useQueryClient();
  const userId = useUser()?.id;
  const { conversationsRepo, messagesRepo } = useDatabase();
  const setMessages = useSetMessages();
  const { deleteChat } = useClearChat();
  const prefetchConversation = useMemo(() => createPrefetchConversation(cache), [cache]);
  const prefetchMessages = useMemo(() => createPrefetchMessages(messagesRepo, setMessages), [messagesRepo, setMessages]);

  const show = (params: RouteParams['conversation']) => startTransition(() => navigation.navigate(ROUTES.CONVERSATION, params));
  // Flips what the list shows at the moment: a flag that is missing, like a missing own entry,
  // counts as off and is set to true. An unknown conversation or a missing user changes nothing.
  const toggle = (conversationId: string, flag: 'isPinned' | 'isArchived', set: 'setPinned' | 'setArchived') => {
    const conversation = byId.get(conversationId);
    if (!conversation || !userId) return;
    // The repository has logged what went wrong; the row stays as it is.
    conversationsRepo[set](userId, [conversationId], !ownParticipant(conversation, userId)?.[flag]).catch(() => {});
  };
  const current: ConversationRowActions = {
    // Navigates even when the id isn't in the list; only the snapshot depends on the row.
    open(conversationId) {
      const conversation = byId.get(conversationId);
      const { length } = conversation?.participants ?? [];
      // Of a larger group not all members are in the list.
      if (length && length <= LISTED_MEMBERS) setConversationSnapshot(conversationId, conversation);
      show({ conversationId });
    },
    openMessage: ({ id, conversationId }) => show({ conversationId, messageId: id, source: 'home_search_message' }),
    // Both run unawaited, so the press itself isn't held up.
    pressIn(conversationId) {
      prefetchConversation(conversationId);
      void prefetchMessages(conversationId);
    },
    longPress: (conversationId) => startSelection?.(conversationId),
    mark: (conversationId) => mark?.(conversationId),
    // The list's own mark is set at once, without waiting for the notifications call.
    markAsRead(conversationId) {
      void markNotificationsAsRead(conversationId);
      setRead(conversationId);
    },
    togglePin: (conversationId) => toggle(conversationId, 'isPinned', 'setPinned'),
    // Changes nothing by itself: it hands the row to the list, which lets the person choose.
    toggleMute(conversationId) {
      const conversation = byId.get(conversationId);
      if (conversation) chooseMute(conversation);
    },
    toggleArchive: (conversationId) => toggle(conversationId, 'isArchived', 'setArchived'),
    delete(conversationId) {
      const conversation = byId.get(conversationId);
      if (conversation) deleteChat(conversation);
    },
  };
  // Only the first render's object is kept; those of later renders serve as sources for the copy
  // below.
  const [actions] = useState(current);
  // Runs after each render, before the screen is painted, so a tap doesn't meet the operations of
  // an earlier render. Callers have to reach them through the object: one taken out and stored
  // would keep its old `byId` and user.
  useLayoutEffect(() => void Object.assign(actions, current));
  return actions;
}
