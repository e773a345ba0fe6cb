import { useEffect, useState } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { useChatStore } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { useAttachment, useAttachments } from '@/messaging/media/use-attachments';
import { effectiveUrl } from './shown-media';

/** The message that an answer quotes, if this device has it in the same conversation. */
export function useQuotedMessage(conversationId: string, id: string | null | undefined): ChatMessage | undefined {
  const { messagesRepo } = useDatabase();
  const shown = useChatStore((state) => state.messages[conversationId]?.find((message) => message.id === id));
  const [stored, setStored] = useState<ChatMessage>();
  const isShown = Boolean(shown);

  useEffect(() => {
    if (id && !isShown) void messagesRepo?.getMessage(id).then(setStored);
  }, [messagesRepo, id, isShown]);

  // The list recycles rows: the state may be another message's.
  return shown ?? (stored?.id === id && stored?.conversationId === conversationId ? stored : undefined);
}

/** The picture that an answer quotes, as this device has it; nothing when none is quoted or it isn't here. */
export function useQuotedPicture(message: ChatMessage | undefined, mediaIndex: number | null | undefined): string | undefined {
  const attachments = useAttachments();
  const quoted = message?.deletedAt ? undefined : message?.media?.[Math.max(0, mediaIndex ?? 0)];
  const item = quoted && fileTypeOf(quoted) === 'image' ? quoted : undefined;
  const state = useAttachment(attachments, message, item);
  return (message && item && attachments && effectiveUrl(item, state, attachments.isOwn(message))) || undefined;
}
