import { isUnanswered } from '@/api/unanswered';
import type { ChatMessage } from '@/chat/chat-message';
import { isGroupConversation } from '@/chat/group-conversation';
import type { PushChannel } from '@/crypto/key-distribution';
import { fetchUserDevices } from '@/crypto/key-server';
import { createEncryptedPayload } from '@/crypto/payload-codec';
import type { Addressees } from '@/data/unsent-messages';
import { clock } from '@/platform/clock';
import { log } from '@/platform/log';
import { withoutLocalFiles } from '@/realtime/clean-incoming';
import type { OwnDevice } from '@/realtime/own-device';
import { groupPayload } from './group-payload';
import { withoutFileAddress } from './new-message';
import { SendFailure } from './send-failure';

/** Who was found to have devices that can be encrypted for. It holds for the whole process. */
export const encryptionCapableRecipients = new Set<string>();

/** The message as others get it: how they find its files is in their metadata. */
function outgoingCopy(message: ChatMessage): ChatMessage {
  const copy = withoutLocalFiles(message);
  return { ...copy, media: copy.media?.map(withoutFileAddress) };
}

type Prepared = { updatedAt: string; payload: object };

/** What is pushed for each message. */
export class Payloads {
  private readonly prepared = new Map<string, Prepared>();

  constructor(private readonly device: OwnDevice) {}

  /**
   * Fails with a `SendFailure` when there can be none. A direct message that got no answer goes out again exactly as it did before:
   * how it travels is decided once, and the keys that it may have brought along aren't lost with it.
   */
  async of(message: ChatMessage, conversation: Addressees, channel: PushChannel): Promise<object> {
    // A group may have other members by the time of the next try: its messages are encrypted anew.
    if (isGroupConversation(conversation)) return groupPayload(this.device, outgoingCopy(message), conversation, channel);
    const known = this.prepared.get(message.id);
    if (known?.updatedAt === message.updatedAt) return known.payload;
    const payload = await this.direct(outgoingCopy(message), conversation);
    this.prepared.set(message.id, { updatedAt: message.updatedAt, payload });
    return payload;
  }

  forget(messageId: string) {
    this.prepared.delete(messageId);
  }

  private async direct(message: ChatMessage, conversation: Addressees): Promise<object> {
    const { userId, encryption, conversations } = this.device;
    const recipientId = conversation.participants.find((participant) => participant.userId !== userId)?.userId;
    if (!recipientId) throw new SendFailure('Failed to send message');
    // Only the server's own word that there is nobody to encrypt for lets a text out in the clear. No answer is no such word, and for
    // somebody whose devices are known here it doesn't count.
    const mustEncrypt = conversation.isEncrypted || encryptionCapableRecipients.has(recipientId) || (await encryption.hasMet(recipientId));
    if (!mustEncrypt && !(await fetchUserDevices(recipientId)).length) return { messageWithMedia: message };

    encryptionCapableRecipients.add(recipientId);
    const payload = await createEncryptedPayload(encryption, message as never, recipientId).catch((failure) => {
      if (isUnanswered(failure)) throw failure;
      log.error('[E2E] Failed to encrypt message:', failure);
      throw new SendFailure('Failed to send message');
    });
    if (!conversation.isEncrypted)
      void conversations.updateConversation(conversation.id, { isEncrypted: true, encryptionEnabledAt: clock.iso() });
    return payload;
  }
}
