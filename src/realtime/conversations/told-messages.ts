import type { ChatMessage } from '@/chat/chat-message';
import { cleanIncoming } from '@/chat/clean-incoming';
import { isEncryptedPayload } from '@/crypto/payload-codec';
import type { OwnDevice } from '@/device/own-device';
import { isRecord } from '@/platform/basics/is-record';
import { acceptsClearText } from '../incoming/open-incoming';
import { type Envelope, isGroupEncryptedPayload } from '../incoming/payload-shapes';

/**
 * Old messages as the server lists them, for showing alone. What the device has stored stands in place of what is told; of the rest only
 * that is shown which could have come in clear text.
 */
export async function toldMessages(device: OwnDevice, told: unknown): Promise<ChatMessage[]> {
  const shown: ChatMessage[] = [];
  for (const record of Array.isArray(told) ? told.filter(isRecord) : []) {
    const message = cleanIncoming(record);
    if (!message) continue;
    const stored = await device.messages.getMessage(message.id);
    const envelope = record as Envelope;
    if (stored) shown.push(stored);
    else if (
      !isEncryptedPayload(envelope) &&
      !isGroupEncryptedPayload(envelope) &&
      (await acceptsClearText(device, message, message.createdAt))
    )
      shown.push(message as ChatMessage);
  }
  return shown;
}
