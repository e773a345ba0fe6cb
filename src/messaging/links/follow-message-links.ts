import { isRequest } from '@/chat/may-write';
import { hasAdminRole } from '@/chat/roles';
import type { OwnDevice } from '@/device/own-device';
import { showChange } from '@/device/shown-messages';
import { type AppEvents, events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { extractLinksFromText } from './find-links';
import { LinkProcessingService } from './link-processing-service';

type Text = AppEvents['textsStored']['messages'][number];

/** Looks up what the links in messages lead to, as soon as a message is stored. Gives back the function that ends it. */
export function followMessageLinks(device: OwnDevice): () => void {
  const { messages, conversations, userId, deviceId } = device;

  const show = async (id: string, conversationId: string) => {
    const [message] = await messages.getMessagesByIds([id], conversationId);
    if (message) showChange(device, message, { links: message.links });
  };
  const service = new LinkProcessingService(
    messages,
    (id, conversationId) => {
      show(id, conversationId).catch((failure) => log.warn('[LinkProcessor] A preview is not shown:', failure));
    },
    `${userId}:${deviceId}`,
  );

  /**
   * Whoever wasn't let in yet can't make this device open anything, nor a member of a group that has no previews from its members. Its own
   * person may write before the conversation itself is here.
   */
  const mayLookUp = async (conversationId: string) => {
    const conversation = await conversations.getConversation(conversationId);
    if (!conversation) return (message: Text) => message.senderId === userId;
    const placeOf = (id: string) => conversation.participants.find((participant) => participant.userId === id);
    if (isRequest(conversation, placeOf(userId))) return () => false;
    if (conversation.type === 'direct') return () => true;
    const admins = conversation.participants.filter(hasAdminRole).map((participant) => participant.userId);
    const isOpen = conversation.canSendMedia !== false && conversation.canEmbedLinks !== false;
    return ({ senderId }: Text) => isOpen || admins.includes(senderId);
  };

  const finish = async () => {
    for (const link of await messages.getPendingLinks()) await service.finish(link);
  };
  finish().catch((failure) => log.warn('[LinkProcessor] Some previews are still missing:', failure));

  return events.on('textsStored', async (texts) => {
    try {
      // Most have none, and who is in the conversation needn't be read for those.
      const linked = texts.messages.filter(({ content }) => extractLinksFromText(content ?? '').length > 0);
      if (texts.userId !== userId || !linked.length) return;
      const allowed = linked.filter(await mayLookUp(texts.conversationId));
      await service.batchProcessMessageLinks(allowed.map((message) => ({ ...message, conversationId: texts.conversationId })));
    } catch (failure) {
      log.error('[LinkProcessor] Failed to process message links:', failure);
    }
  });
}
