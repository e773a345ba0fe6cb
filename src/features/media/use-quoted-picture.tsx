import { type ReactNode, useEffect, useState } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { useChatStore } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { useAttachment, useAttachments } from '@/messaging/media/use-attachments';
import { events } from '@/platform/basics/events';
import { Still } from './Still';
import { effectiveUrl } from './shown-media';

type Quoted = ChatMessage | 'deleted' | null | undefined;

/**
 * The message that an answer quotes: null when this device doesn't have it in the same conversation, nothing while that isn't known yet. It
 * counts as deleted when it was removed after the answer had been written: who quotes it later has something to say about it.
 */
export function useQuotedMessage(conversationId: string, id: string | null | undefined, answeredAt = ''): Quoted {
  const { messagesRepo } = useDatabase();
  const shown = useChatStore((state) => state.messages[conversationId]?.find((message) => message.id === id));
  const [looked, setLooked] = useState<{ id: string; found?: ChatMessage; isDeleted?: boolean }>();
  const isShown = Boolean(shown);

  useEffect(() => {
    if (!id || isShown) return;
    const look = async () => {
      const found = await messagesRepo?.getMessage(id);
      const deletedAt = found ? undefined : await messagesRepo?.whenRemoved(id);
      setLooked({ id, found, isDeleted: deletedAt !== undefined && deletedAt > answeredAt });
    };
    void look();
    // What was deleted or corrected far back mustn't live on in the quote.
    return events.on('messagesChanged', (ids) => {
      if (ids.includes(id)) void look();
    });
  }, [messagesRepo, id, isShown, answeredAt]);

  // The list recycles rows: the state may be another message's.
  if (shown || looked?.id !== id) return shown;
  if (looked?.isDeleted) return 'deleted';
  return looked?.found?.conversationId === conversationId ? looked.found : null;
}

/** The photo that an answer quotes, or a video's first picture, as this device has it; nothing when neither is quoted or it isn't here. */
export function useQuotedPicture(given: Quoted, mediaIndex: number | null | undefined): ReactNode {
  const attachments = useAttachments();
  const message = given === 'deleted' ? undefined : (given ?? undefined);
  const quoted = message?.deletedAt ? undefined : message?.media?.[Math.max(0, mediaIndex ?? 0)];
  const item = quoted && ['image', 'video'].includes(fileTypeOf(quoted)) ? quoted : undefined;
  const state = useAttachment(attachments, message, item);
  const isOwn = Boolean(message && attachments?.isOwn(message));
  return item && effectiveUrl(item, state, isOwn) ? <Still item={item} state={state} isOwn={isOwn} /> : undefined;
}
