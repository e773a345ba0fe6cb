import { isRequest } from '@/chat/may-write';
import type { MessageLink } from '@/data/schema/messages';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { showChange } from '@/realtime/incoming/message-windows';
import type { OwnDevice } from '@/realtime/own-device';
import { LinkProcessingService } from './link-processing-service';

/** A page that was asked so long ago won't answer any more: the app was closed meanwhile. */
const LEFT_AFTER_MS = 60_000;

/** Looks up what the links in messages lead to, as soon as a message is stored. Gives back the function that ends it. */
export function followMessageLinks(device: OwnDevice): () => void {
  const { messages, conversations, instance, userId } = device;

  const show = async (id: string, conversationId: string) => {
    const [message] = await messages.getMessagesByIds([id], conversationId);
    if (message) showChange(device, message, { links: message.links });
  };
  const service = new LinkProcessingService(messages, (id, conversationId) => {
    show(id, conversationId).catch((failure) => log.warn('[LinkProcessor] A preview is not shown:', failure));
  });

  /** Whoever wasn't let in yet can't make this device open anything. */
  const isStranger = async (conversationId: string) => {
    const conversation = await conversations.getConversation(conversationId);
    const own = conversation?.participants.find((participant) => participant.userId === userId);
    return !conversation || isRequest(conversation, own);
  };

  const finish = async () => {
    const left = await instance.powerSync.getAll<MessageLink>(
      `SELECT id, message_id AS messageId, conversation_id AS conversationId, url FROM message_links
       WHERE status = 'pending' AND created_at < ? ORDER BY created_at DESC LIMIT 50`,
      [new Date(Date.now() - LEFT_AFTER_MS).toISOString()],
    );
    for (const link of left) await service.fill(link);
  };
  finish().catch((failure) => log.warn('[LinkProcessor] Some previews are still missing:', failure));

  return events.on('textsStored', async (texts) => {
    try {
      if (texts.userId !== userId || (await isStranger(texts.conversationId))) return;
      await service.batchProcessMessageLinks(texts.messages.map((message) => ({ ...message, conversationId: texts.conversationId })));
    } catch (failure) {
      log.error('[LinkProcessor] Failed to process message links:', failure);
    }
  });
}
