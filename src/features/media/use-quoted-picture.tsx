import { type ReactNode, useEffect, useState } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { useChatStore } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { useAttachment, useAttachments } from '@/messaging/media/use-attachments';
import { events } from '@/platform/basics/events';
import { Still } from './Still';
import { effectiveUrl } from './shown-media';

/** The message that an answer quotes: null when this device doesn't have it in the same conversation, nothing while that isn't known yet. */
export function useQuotedMessage(conversationId: string, id: string | null | undefined): ChatMessage | null | undefined {
  const { messagesRepo } = useDatabase();
  const shown = useChatStore((state) => state.messages[conversationId]?.find((message) => message.id === id));
  const [looked, setLooked] = useState<{ id: string; found?: ChatMessage }>();
  const isShown = Boolean(shown);

  useEffect(() => {
    if (!id || isShown) return;
    const look = () => void messagesRepo?.getMessage(id).then((found) => setLooked({ id, found }));
    look();
    // What was deleted or corrected far back mustn't live on in the quote.
    return events.on('messagesChanged', (ids) => {
      if (ids.includes(id)) look();
    });
  }, [messagesRepo, id, isShown]);

  // The list recycles rows: the state may be another message's.
  if (shown || looked?.id !== id) return shown;
  return looked?.found?.conversationId === conversationId ? looked.found : null;
}

/** The photo that an answer quotes, or a video's first picture, as this device has it; nothing when neither is quoted or it isn't here. */
export function useQuotedPicture(given: ChatMessage | null | undefined, mediaIndex: number | null | undefined): ReactNode {
  const attachments = useAttachments();
  const message = given ?? undefined;
  const quoted = message?.deletedAt ? undefined : message?.media?.[Math.max(0, mediaIndex ?? 0)];
  const item = quoted && ['image', 'video'].includes(fileTypeOf(quoted)) ? quoted : undefined;
  const state = useAttachment(attachments, message, item);
  const isOwn = Boolean(message && attachments?.isOwn(message));
  return item && effectiveUrl(item, state, isOwn) ? <Still item={item} state={state} isOwn={isOwn} /> : undefined;
}
