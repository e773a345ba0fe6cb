import type { Channel, Socket } from 'phoenix';
import { EncryptionService } from '@/crypto/encryption-service';
import { KeyDistributionService } from '@/crypto/key-distribution';
import { PendingGroupMessageStore } from '@/crypto/pending-group-messages';
import { ConversationRepository } from '@/data/conversation-repository';
import { MessageRepository } from '@/data/message-repository';
import type { PowerSyncInstance } from '@/data/power-sync-manager';
import type { ChatStoreApi } from '@/messaging/chat-store/chat-store';
import type { GroupCiphertext } from './payload-shapes';

type SenderDevice = { conversationId: string; senderUserId: string; senderDeviceId: string };
type Delivery = (conversationId: string, userId: string, groupEpoch: number, channel: Channel) => Promise<unknown>;

/** What reading in groups, and keeping their keys in step with their members, needs. */
export type GroupServices = {
  cipher: {
    fetchGroupEpoch(conversationId: string): Promise<number>;
    setGroupEpoch(conversationId: string, groupEpoch: number): Promise<unknown>;
    hasSenderKey(conversationId: string, userId: string, deviceId: string): Promise<boolean>;
    decryptGroupMessage(conversationId: string, userId: string, deviceId: string, message: GroupCiphertext): Promise<Uint8Array>;
  };
  receiver: { processReceivedDistribution(event: Record<string, unknown>): Promise<SenderDevice | undefined> };
  distribution: {
    distributeSenderKeyToDevice(
      conversationId: string,
      userId: string,
      deviceId: string,
      groupEpoch: number,
      channel: Channel,
      options?: { forceSessionRebuild?: boolean },
    ): Promise<unknown>;
  };
  membership: { handleMemberAdded: Delivery; handleMemberRemoved: Delivery; handleLeftGroup(conversationId: string): Promise<unknown> };
};

/** The signed-in person's device: what it stores, what it shows, and what opens messages that were encrypted for it. */
export class OwnDevice {
  readonly messages: MessageRepository;
  readonly conversations: ConversationRepository;
  readonly encryption: EncryptionService;
  readonly keyRequests = new KeyDistributionService();
  readonly pendingGroupMessages: PendingGroupMessageStore;

  constructor(
    readonly instance: PowerSyncInstance,
    readonly userId: string,
    readonly deviceId: string,
    readonly store: ChatStoreApi,
    /** the connected socket, if there is one just now */
    readonly socket: () => Socket | null,
    readonly groups?: GroupServices,
  ) {
    const { db, powerSync } = instance;
    this.messages = new MessageRepository(db, powerSync);
    this.conversations = new ConversationRepository(db, powerSync);
    this.encryption = new EncryptionService(db, userId, deviceId);
    this.pendingGroupMessages = new PendingGroupMessageStore(db);
  }

  isItself = (userId: string, deviceId: string | undefined | null) => userId === this.userId && deviceId === this.deviceId;
}
