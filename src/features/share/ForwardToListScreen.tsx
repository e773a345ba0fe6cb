import { useEffect, useMemo, useState } from 'react';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { forwardContextOf } from '@/chat/forward-context';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { useMessageComposer } from '@/features/composer/use-message-composer';
import { useRouteParams } from '@/navigation/route-params';
import { log } from '@/platform/basics/log';
import { SendToMany } from './SendToMany';

/** Sends a message on to other conversations. */
export function ForwardToListScreen() {
  const { conversationId, messageId, mediaId } = useRouteParams<'forward'>();
  const message = useForwarded(conversationId, messageId);
  const [selected, setSelected] = useState<ChatConversation[]>([]);
  const initialData = useMemo(() => message && { forwardContext: forwardContextOf(message, mediaId) }, [message, mediaId]);
  const composer = useMessageComposer({ conversations: selected, mode: 'forward', initialData, autoSaveDrafts: false });
  return (
    <SendToMany
      title="Forward to"
      composer={composer}
      selected={selected}
      onSelect={setSelected}
      excludeConversationId={conversationId}
      isPreparing={!message}
    />
  );
}

/** The message as it was when somebody chose to forward it. */
function useForwarded(conversationId = '', messageId = ''): ChatMessage | undefined {
  const store = useChatStoreApi();
  const { messagesRepo } = useDatabase();
  const [message, setMessage] = useState(() => store.getState().messages[conversationId]?.find(({ id }) => id === messageId));
  const isMissing = !message;
  useEffect(() => {
    if (!isMissing || !messagesRepo || !messageId) return;
    messagesRepo.getMessage(messageId).then(setMessage, (failure) => log.error('The message could not be read:', failure));
  }, [isMissing, messagesRepo, messageId]);
  return message?.deletedAt ? undefined : message;
}
