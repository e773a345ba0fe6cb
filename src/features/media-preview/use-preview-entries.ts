import { useEffect, useMemo, useState } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import { useMessages } from '@/chat/store/chat-store';
import type { MessageMedia } from '@/data/schema/messages';
import { useDatabase } from '@/data/use-database';
import type { RouteParams } from '@/navigation/route-params';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';

/** An attachment with the message that it came in. */
export type PreviewEntry = { message: ChatMessage; item: MessageMedia };

const MOST = 500;

/** What there is to look at; nothing until it has been read. */
export function usePreviewEntries({
  conversationId = '',
  messageId,
  mediaId,
}: Partial<RouteParams['mediaPreviewScreen']>): PreviewEntry[] | undefined {
  const { messagesRepo } = useDatabase();
  const shown = useMessages(conversationId);
  const [stored, setStored] = useState<PreviewEntry[]>();

  useEffect(() => {
    if (!messagesRepo) return;
    const read = async (): Promise<PreviewEntry[]> => {
      if (messageId) {
        const message = await messagesRepo.getMessage(messageId);
        return message ? entriesOf(message) : [];
      }
      const page = (before?: MessageMedia) => messagesRepo.getMediaByConversation(conversationId, MOST, before, ['image', 'video']);
      let rows = await page();
      // Somebody may have come to a photo from years ago.
      while (mediaId && rows.length === MOST && !rows.some(({ id }) => id === mediaId)) rows = await page(rows.at(-1));
      return rows.flatMap(({ message, ...item }) => (message && !message.deletedAt ? { message, item } : []));
    };
    let seen = new Set<string>();
    const look = async () => {
      const entries = await read().catch((failure) => {
        log.error('The attachments could not be read:', failure);
        return [];
      });
      seen = new Set(entries.map(({ message }) => message.id));
      setStored(entries);
    };
    void look();
    // What is taken back goes from here too.
    return events.on('messagesChanged', (ids) => {
      if (ids.some((id) => seen.has(id))) void look();
    });
  }, [messagesRepo, conversationId, messageId, mediaId]);

  // Prefers the messages on the screen, which are newer than their rows.
  return useMemo(() => {
    if (messageId) {
      const message = shown.find(({ id }) => id === messageId);
      return message ? entriesOf(message) : stored;
    }
    return stored?.flatMap(({ message, item }) => {
      const current = shown.find(({ id }) => id === message.id) ?? message;
      return current.deletedAt ? [] : { message: current, item: current.media?.find(({ id }) => id === item.id) ?? item };
    });
  }, [messageId, shown, stored]);
}

const entriesOf = (message: ChatMessage): PreviewEntry[] =>
  (message.deletedAt ? [] : (message.media ?? [])).filter(({ type }) => !type.startsWith('audio/')).map((item) => ({ message, item }));
