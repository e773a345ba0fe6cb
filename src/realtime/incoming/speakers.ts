import { bringLate } from '@/api/queries/late-conversation';
import { isEncryptedPayload } from '@/crypto/payload-codec';
import { rememberFriend, rememberGroup } from '@/data/conversations/friend';
import type { OwnDevice } from '@/device/own-device';
import { log } from '@/platform/basics/log';
import type { MissingMessages } from './missing-messages';
import { isClear } from './open-incoming';
import { type Envelope, isGroupEncryptedPayload } from './payload-shapes';

/** where somebody's words belong: in the conversation that they name, or not, or nobody can say yet */
export type Whereabouts = 'here' | 'elsewhere' | 'unknown';

/** Who may say something in which conversation, and what their messages tell of it: the server alone isn't believed. */
export class Speakers {
  private readonly knownGroups = new Set<string>();

  constructor(
    private readonly device: OwnDevice,
    private readonly missing: Pick<MissingMessages, 'ofBlocked'>,
  ) {}

  /** In a chat for two nobody bears a name: anybody else would pass for the friend. */
  async of(conversationId: string): Promise<(envelope: Envelope) => Whereabouts> {
    const { messages, userId } = this.device;
    const circle = await this.device.circleOf(conversationId);
    const ofBlocked = circle?.isGroup === false ? await this.missing.ofBlocked(conversationId) : undefined;
    if (circle)
      return ({ id, senderId }) => {
        if (ofBlocked?.has(id)) return 'elsewhere';
        if (circle.isGroup || senderId === userId || circle.friendIds.includes(senderId)) return 'here';
        log.warn(`[Messages] ${senderId} has no place in the chat for two that ${id} names`);
        return 'elsewhere';
      };
    void bringLate(this.device.instance.powerSync, conversationId);
    // The rows may come a moment later. Until then only those speak there who did before, or the first one in a new conversation.
    const heard = new Set(await messages.getOtherWriters(conversationId, userId));
    return (envelope) => {
      if (isClear(envelope)) return 'unknown';
      if (!heard.size && envelope.senderId !== userId) heard.add(envelope.senderId);
      return envelope.senderId === userId || heard.has(envelope.senderId) ? 'here' : 'unknown';
    };
  }

  noteHeard(envelopes: Envelope[]) {
    for (const envelope of envelopes)
      this.device.encryption
        .noteHeard(envelope.senderId, envelope.senderDeviceId ?? '', isGroupEncryptedPayload(envelope))
        .catch((failure) => log.warn('[E2E] How far somebody has read could not be written down:', failure));
  }

  /**
   * What another device of the person has encrypted for their friend shows that the friend has keys: no clear text goes there any more. And
   * where the person has read what was written to a group, there is one.
   */
  async noteCircle(conversationId: string, read: Envelope[]) {
    const { instance, userId } = this.device;
    const own = read.filter(({ senderId }) => senderId === userId);
    const isOwn = own.some(isEncryptedPayload);
    const isOwnToGroup = own.some(isGroupEncryptedPayload);
    const isToGroup = !this.knownGroups.has(conversationId) && read.some(isGroupEncryptedPayload);
    if (!isOwn && !isToGroup && !isOwnToGroup) return;
    const { isGroup, friendIds } = (await this.device.circleOf(conversationId)) ?? { friendIds: [] };
    const [friendId, ...others] = friendIds;
    if (isOwn && friendId && !others.length) await rememberFriend(instance.powerSync, conversationId, { id: friendId, isClear: false });
    if (isOwnToGroup && isGroup) await this.device.groups.keyHolders.observe(conversationId);
    if (!isToGroup || !isGroup) return;
    await rememberGroup(instance.powerSync, conversationId, userId);
    this.knownGroups.add(conversationId);
  }
}
