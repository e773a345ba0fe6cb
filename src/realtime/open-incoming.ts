import { getE2EErrorCode, isRecoverableGroupDecryptError } from '@/crypto/e2e-error';
import type { GroupCiphertext } from '@/crypto/group-cipher';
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
import { type Envelope, either, isGroupEncryptedPayload, normalizeGroupCiphertext } from './payload-shapes';
import type { RecoveryRequests } from './recovery-requests';

/** What is 'waiting' may open later, what is 'unreadable' never will. */
export type Opened<Content> = { outcome: 'read'; content: Content } | { outcome: 'waiting' | 'unreadable' };

const read = <Content>(content: Content): Opened<Content> => ({ outcome: 'read', content });
const WAITING = { outcome: 'waiting' } as const;
const UNREADABLE = { outcome: 'unreadable' } as const;

/** Turns what arrives encrypted into records and texts, and sees to it that what can't be read yet can be read later. */
export class IncomingOpener {
  constructor(
    private readonly device: OwnDevice,
    private readonly requests: RecoveryRequests,
  ) {}

  /** Direct ones are opened together, which takes one transaction for all that a device wrote. */
  messages(envelopes: Envelope[]): Promise<Opened<unknown>[]> {
    let last: Promise<unknown> = Promise.resolve();
    return Promise.all(
      envelopes.map((envelope) => {
        if (!isGroupEncryptedPayload(envelope)) return this.message(envelope);
        const opened = last.then(() => this.message(envelope));
        last = opened;
        return opened;
      }),
    );
  }

  /** Never fails: one message must not hold up the others. */
  private async message(envelope: Envelope): Promise<Opened<unknown>> {
    try {
      return await this.openMessage(envelope);
    } catch (failure) {
      log.error(`[Messages] Failed to open message ${envelope.id}:`, failure);
      return WAITING;
    }
  }

  private async openMessage(envelope: Envelope): Promise<Opened<unknown>> {
    const isGroup = isGroupEncryptedPayload(envelope);
    if (!isGroup && !isEncryptedPayload(envelope)) return read(envelope);
    // What this device wrote was encrypted for all others.
    if (this.device.isItself(envelope.senderId, envelope.senderDeviceId)) return UNREADABLE;
    if (!isGroup) return this.directMessage(envelope);
    const opened = await this.groupPayload(envelope, envelope.id);
    if (opened.outcome !== 'read') return opened;
    return read(buildMessageFromPlaintextPayload(opened.content as PlaintextPayload, envelope as unknown as MessageMeta));
  }

  private async directMessage(envelope: Envelope): Promise<Opened<unknown>> {
    const result = await decryptIncomingMessage(this.device.encryption, envelope as ReceivedEnvelope & Envelope, this.device.deviceId);
    if (result.success) return read(result.message);
    log.error(`[Messages] Failed to decrypt message ${envelope.id}:`, result.error);
    if (result.errorCode !== 'DIRECT_SESSION_RESET_REQUIRED') return UNREADABLE;
    void this.requests.repairSession(envelope);
    return WAITING;
  }

  /** The new text of an edit. When an encrypted one can't be read, no clear text ever takes its place. */
  async edit(update: Envelope, editedAt: string | undefined): Promise<Opened<string>> {
    const { id, content } = update;
    const version = Number(either(update, 'encryptionVersion') ?? 0);
    if (version === 0 && typeof content === 'string') return read(content);
    if (version === 1) return this.directEdit(update);
    if (version !== 2) return UNREADABLE;
    const opened = await this.groupPayload(update, `${id}:edit:${editedAt ?? clock.now()}`);
    if (opened.outcome !== 'read') return opened;
    const edit = opened.content;
    if (edit.type === 'edit' && typeof edit.content === 'string' && (edit.messageId ?? id) === id) return read(edit.content);
    log.warn(`[Messages] Invalid group edit payload for ${id}`);
    return UNREADABLE;
  }

  private async directEdit({ id, senderId, senderDeviceId, recipients }: Envelope): Promise<Opened<string>> {
    const edit = { senderId, senderDeviceId: senderDeviceId ?? '', recipients: recipients as ReceivedEnvelope['recipients'] };
    const result = await decryptIncomingEdit(this.device.encryption, edit, this.device.deviceId);
    if (result.success && typeof result.content === 'string') return read(result.content);
    log.warn(`[Messages] Failed to decrypt edit for ${id}:`, result.success ? 'no text' : result.error);
    return UNREADABLE;
  }

  /** What the sender wrote to the group. Without the sender's key it waits under the id until the key is here. */
  private async groupPayload(envelope: Envelope, pendingId: string): Promise<Opened<Record<string, unknown>>> {
    const { conversationId, senderId, senderDeviceId } = envelope;
    const { cipher } = this.device.groups;
    const message = normalizeGroupCiphertext(envelope);
    if (!message || !senderDeviceId) return UNREADABLE;
    try {
      const plaintext = await cipher.decryptGroupMessage(conversationId, senderId, senderDeviceId, message);
      const payload: unknown = JSON.parse(new TextDecoder().decode(plaintext));
      return isRecord(payload) ? read(payload) : UNREADABLE;
    } catch (failure) {
      if (getE2EErrorCode(failure) === 'GROUP_MESSAGE_KEY_EXPIRED') {
        // What was read is stored and doesn't come here again: the app ended before that, or the key came too late.
        log.warn(`[E2E] The key of group ciphertext ${pendingId} is gone`);
        if (pendingId === envelope.id) void this.requests.redelivery(envelope);
        return UNREADABLE;
      }
      log.error('[E2E] Failed to decrypt group message', failure);
      return isRecoverableGroupDecryptError(failure) ? this.keepForLater(envelope, senderDeviceId, pendingId, message) : WAITING;
    }
  }

  private async keepForLater(payload: Envelope, senderDeviceId: string, id: string, message: GroupCiphertext) {
    const { conversationId, senderId: senderUserId } = payload;
    const sender = { conversationId, senderUserId, senderDeviceId };
    await this.device.pendingGroupMessages.enqueue({ id, ...sender, ...message, payload, receivedAt: clock.iso() });
    void this.requests.senderKey(conversationId, senderUserId, senderDeviceId);
    return WAITING;
  }
}
