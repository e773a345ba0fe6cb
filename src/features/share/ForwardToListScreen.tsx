/*
 * Looks up the message named by the route, first in the chat store and then in the database, and
 * hands it to `SendToMany` as a composer in forward mode. The lookup has three outcomes that steer
 * the screen: undefined while nothing is found yet, null when there is nothing to forward, and the
 * message itself. The picked conversations are held here because the composer and the picker need
 * the same list.
 */
import { useEffect, useMemo, useState } from 'react';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { forwardContextOf } from '@/chat/forward-context';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { useMessageComposer } from '@/features/composer/use-message-composer';
import { useRouteParams } from '@/navigation/route-params';
import { log } from '@/platform/basics/log';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { Blank } from '@/ui/components/waiting/Blank';
import { SendToMany } from './SendToMany';

/** Sends a message on to other conversations. */
export function ForwardToListScreen() {
  const { conversationId, messageId, mediaId } = useRouteParams<'forward'>();
  const message = useForwarded(conversationId, messageId);
  const [selected, setSelected] = useState<ChatConversation[]>([]);
  // Keeps one object for as long as the message and the medium stay the same; it is undefined
  // until the message has been found.
  const initialData = useMemo(() => (message ? { forwardContext: forwardContextOf(message, mediaId) } : undefined), [message, mediaId]);
  const composer = useMessageComposer({ conversations: selected, mode: 'forward', initialData, autoSaveDrafts: false });
  if (message === null)
    return (
      <ScreenFrame title="Forward to">
        <Blank glyph="trashcan-fill" title="Nothing to forward" text="This message is no longer there." />
      </ScreenFrame>
    );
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

/** The message as it was when somebody chose to forward it; null when it is gone, or can't be read here. */
function useForwarded(conversationId = '', messageId = ''): ChatMessage | null | undefined {
  const store = useChatStoreApi();
  const { messagesRepo } = useDatabase();
  // The store is asked on the first render only, so a later change there doesn't alter what is
  // forwarded.
  const [message, setMessage] = useState<ChatMessage | null | undefined>(() =>
    store.getState().messages[conversationId]?.find(({ id }) => id === messageId),
  );
  // A missing row becomes null, not undefined, which ends the reading.
  const isUnread = message === undefined;
  useEffect(() => {
    if (!isUnread || !messagesRepo) return;
    messagesRepo.getMessage(messageId).then(
      (found) => setMessage(found ?? null),
      (failure) => log.error('The message could not be read:', failure),
    );
  }, [isUnread, messagesRepo, messageId]);
  // Applies to both sources, so a deleted message is refused even if its row still exists.
  return message?.deletedAt || message?.type === 'unknown' ? null : message;
}
