import { type E2EErrorCode, getE2EErrorCode, isRecoverableGroupDecryptError } from '@/crypto/e2e-error';
import {
  buildMessageFromPlaintextPayload,
  decryptIncomingEdit,
  decryptIncomingMessage,
  isEncryptedPayload,
  type MessageMeta,
  type PlaintextPayload,
  type ReceivedEnvelope,
} from '@/crypto/payload-codec';
import { clock } from '@/platform/clock';
import { log } from '@/platform/log';
import { isRecord } from './clean-incoming';
import type { OwnDevice } from './own-device';
import { type Envelope, either, type GroupCiphertext, isGroupEncryptedPayload, normalizeGroupCiphertext } from './payload-shapes';
import type { RecoveryRequests } from './recovery-requests';

type GroupEdit = { type: 'edit'; messageId?: string; conversationId?: string; content?: unknown; editedAt?: string };

/** Turns what arrives encrypted into records and texts, and sees to it that what can't be read yet can be read later. */
export class IncomingOpener {
  constructor(
    private readonly device: OwnDevice,
    private readonly requests: RecoveryRequests,
  ) {}

  /** Gives nothing for a message that can't be read, or not yet. */
  async message(envelope: Envelope): Promise<unknown> {
    const isGroup = isGroupEncryptedPayload(envelope);
    if (!isGroup && !isEncryptedPayload(envelope)) return envelope;
    // What this device wrote was encrypted for all others.
    if (this.device.isItself(envelope.senderId, envelope.senderDeviceId)) return undefined;
    return isGroup ? this.groupMessage(envelope) : this.directMessage(envelope);
  }

  private async directMessage(envelope: Envelope) {
    const result = await decryptIncomingMessage(this.device.encryption, envelope as ReceivedEnvelope & Envelope, this.device.deviceId);
    if (result.success) return result.message;
    log.error(`[Messages] Failed to decrypt message ${envelope.id}:`, result.error);
    if (result.errorCode === 'DIRECT_SESSION_RESET_REQUIRED') void this.requests.repairSession(envelope);
    return undefined;
  }

  private async groupMessage(envelope: Envelope) {
    const payload = await this.groupPayload(envelope, envelope.id, envelope);
    return payload && buildMessageFromPlaintextPayload(payload as PlaintextPayload, envelope as unknown as MessageMeta);
  }

  /** The new text of an edit. An encrypted one that can't be read gives nothing: no clear text ever takes its place. */
  async edit(update: Envelope, editedAt: string | undefined): Promise<string | undefined> {
    const { id, senderId, senderDeviceId } = update;
    const version = Number(either(update, 'encryptionVersion') ?? 0);
    if (version === 0) return typeof update.content === 'string' ? update.content : undefined;
    if (!senderDeviceId) return undefined;
    if (version === 1) {
      const recipients = update.recipients as ReceivedEnvelope['recipients'];
      const result = await decryptIncomingEdit(this.device.encryption, { senderId, senderDeviceId, recipients }, this.device.deviceId);
      if (result.success && typeof result.content === 'string') return result.content;
      log.warn(`[Messages] Failed to decrypt edit for ${id}:`, result.success ? 'no text' : result.error);
      return undefined;
    }
    const payload = await this.groupPayload(update, `${id}:edit:${editedAt ?? clock.now()}`, update);
    const { type, content } = (payload ?? {}) as GroupEdit;
    if (type === 'edit' && typeof content === 'string') return content;
    if (payload) log.warn(`[Messages] Invalid group edit payload for ${id}`);
    return undefined;
  }

  /** What the sender wrote to the group. Without the sender's key it waits under the id until the key is here. */
  private async groupPayload(envelope: Envelope, pendingId: string, received: Record<string, unknown>): Promise<unknown> {
    const { conversationId, senderId, senderDeviceId } = envelope;
    const { groupCipher } = this.device;
    const message = normalizeGroupCiphertext(envelope);
    if (!message || !senderDeviceId || !groupCipher) return undefined;
    if (!(await groupCipher.hasSenderKey(conversationId, senderId, senderDeviceId))) {
      await this.keepForLater(envelope, senderDeviceId, pendingId, message, received);
      return undefined;
    }
    try {
      const plaintext = await groupCipher.decryptGroupMessage(conversationId, senderId, senderDeviceId, message);
      const payload: unknown = JSON.parse(new TextDecoder().decode(plaintext));
      return isRecord(payload) ? payload : undefined;
    } catch (failure) {
      const code: E2EErrorCode | undefined = getE2EErrorCode(failure);
      // Its key was used already: it was read before, or comes too late.
      if (code === 'GROUP_MESSAGE_KEY_EXPIRED') {
        log.warn(`[E2E] Skipping duplicate/expired group ciphertext for ${pendingId}`);
        return undefined;
      }
      if (isRecoverableGroupDecryptError(failure)) await this.keepForLater(envelope, senderDeviceId, pendingId, message, received);
      log.error('[E2E] Failed to decrypt group message', failure);
      return undefined;
    }
  }

  private async keepForLater(
    { conversationId, senderId }: Envelope,
    senderDeviceId: string,
    id: string,
    message: GroupCiphertext,
    payload: Record<string, unknown>,
  ) {
    const receivedAt = clock.iso();
    await this.device.pendingGroupMessages.enqueue({
      id,
      conversationId,
      senderUserId: senderId,
      senderDeviceId,
      ...message,
      payload,
      receivedAt,
    });
    void this.requests.senderKey(conversationId, senderId, senderDeviceId);
  }
}
