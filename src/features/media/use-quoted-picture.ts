import { useEffect, useState } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { useChatStore } from '@/chat/store/chat-store';
import type { Message } from '@/data/schema/messages';
import { useDatabase } from '@/data/use-database';
import { useAttachment, useAttachments } from '@/messaging/media/use-attachments';
import { smallAddress } from './shown-media';

type Quoting = Pick<Message, 'replyToMessageId' | 'replyMediaIndex'>;

/** The picture that an answer quotes, as this device has it; nothing when none is quoted or it isn't here. */
export function useQuotedPicture(conversationId: string, { replyToMessageId, replyMediaIndex }: Partial<Quoting>): string | undefined {
  const attachments = useAttachments();
  const { messagesRepo } = useDatabase();
  const shown = useChatStore((state) => state.messages[conversationId]?.find(({ id }) => id === replyToMessageId));
  const [stored, setStored] = useState<ChatMessage>();
  const isShown = Boolean(shown);

  useEffect(() => {
    if (replyToMessageId && !isShown) void messagesRepo?.getMessage(replyToMessageId).then(setStored);
  }, [messagesRepo, replyToMessageId, isShown]);

  const message = shown ?? stored;
  const quoted = message?.deletedAt ? undefined : message?.media?.[Math.max(0, replyMediaIndex ?? 0)];
  const item = quoted && fileTypeOf(quoted) === 'image' ? quoted : undefined;
  const state = useAttachment(attachments, message, item);
  return (message && item && attachments && smallAddress(item, state, attachments.isOwn(message))) || undefined;
}
