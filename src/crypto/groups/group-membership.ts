import type { PushChannel } from '@/line/ask';
import type { GroupCipherService } from './group-cipher';
import type { DistributionResult, KeyDistributionService } from './key-distribution';
import type { SignalSenderKeyStore } from './sender-key-store';

/** Lets those who come read from now on, and keeps what is written from now on from those who go. */
export class GroupMembershipHandler {
  constructor(
    private readonly senderKeys: Pick<SignalSenderKeyStore, 'deleteSenderKeysForConversation'>,
    private readonly cipher: Pick<GroupCipherService, 'setGroupEpoch'>,
    private readonly distribution: KeyDistributionService,
  ) {}

  /** The key stays as it is: from its present place on it opens nothing that was written before. */
  handleMemberAdded = (conversationId: string, userId: string, groupEpoch: number, channel: PushChannel) =>
    this.distribution.distributeSenderKeyToMember(conversationId, userId, groupEpoch, channel);

  /**
   * Everybody who stays gets a new key, unless a message for this epoch has already seen to that. The keys of the one who went stay too:
   * their last messages may still be on the way, and the server takes no new ones from them.
   */
  async handleMemberRemoved(
    conversationId: string,
    _userId: string,
    groupEpoch: number,
    channel: PushChannel,
  ): Promise<DistributionResult> {
    await this.cipher.setGroupEpoch(conversationId, groupEpoch);
    return this.distribution.distributeSenderKey(conversationId, groupEpoch, channel);
  }

  handleLeftGroup = (conversationId: string) => this.senderKeys.deleteSenderKeysForConversation(conversationId);

  /** @public */
  handleDeviceAdded = (conversationId: string, userId: string, deviceId: string, groupEpoch: number, channel: PushChannel) =>
    this.distribution.distributeSenderKeyToDevice(conversationId, userId, deviceId, groupEpoch, channel);
}
