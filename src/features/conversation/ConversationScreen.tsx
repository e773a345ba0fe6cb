/*
 * Finds the conversation that the route names and draws it, a waiting view or the not-found
 * screen. A fetched row wins over the last one read, and that one over the cached snapshot.
 * Without any of the three, the error and state of the query and the stored messages decide.
 */
import { useMemo, useRef } from 'react';
import { View } from 'react-native';
import { useConversationQuery } from '@/api/queries/server-conversation';
import { getConversationSnapshot } from '@/api/queries/snapshot-cache';
import type { ChatConversation } from '@/chat/chat-message';
import { useChatStore } from '@/chat/store/chat-store';
import { useRouteParams } from '@/navigation/route-params';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { useTheme } from '@/ui/design';
import { ConversationNotFound } from './ConversationNotFound';
import { ChatHeader } from './header/ChatHeader';
import { OpenConversation } from './OpenConversation';

export function ConversationScreen() {
  const params = useRouteParams<'conversation'>();
  const { conversationId = '' } = params;
  const { colors } = useTheme();
  const { data, isPending, error } = useConversationQuery(conversationId, true);
  const snapshot = useMemo(() => getConversationSnapshot(conversationId), [conversationId]);
  const hasMessages = useChatStore((state) => Boolean(state.messages[conversationId]?.length));
  // Somebody who is removed loses the row. With the last one that was read the screen stays as it is.
  const last = useRef<ChatConversation>(null);
  if (data) last.current = data;
  // The ids are compared because the route can change while the ref lives on: otherwise the last
  // row of A would be drawn for B.
  const conversation = data ?? (last.current?.id === conversationId ? last.current : snapshot);

  // The key mounts everything below afresh for another id, so no scroll offset or search state is
  // carried over.
  if (conversation) return <OpenConversation key={conversationId} conversation={conversation} {...params} />;
  if (!error && (isPending || !hasMessages))
    return (
      <View style={{ flex: 1, backgroundColor: colors.fill_primary }}>
        <ChatHeader />
        <Waiting />
      </View>
    );
  return <ConversationNotFound conversationId={conversationId} error={error} />;
}
