import { isUnanswered } from '@/api/requests/unanswered';
import { getBackupSettings } from '@/backup/backup-settings';
import type { ChatMedia, ChatMessage } from '@/chat/chat-message';
import { withoutLocalFiles } from '@/chat/clean-incoming';
import { attachmentKeys, withoutAttachmentKeys } from '@/chat/encrypted-attachment';
import { lacksOwnKeys } from '@/crypto/e2e-error';
import { fetchUserDevices } from '@/crypto/keys/key-server';
import { createEncryptedEditPayload, createEncryptedPayload, createEncryptedPayloads, passageOf } from '@/crypto/payload-codec';
import { awaitsAgreement } from '@/crypto/sessions/withheld';
import { type Friend, rememberedFriend, rememberFriend, rememberGroup } from '@/data/conversations/friend';
import { isGroupConversation } from '@/data/conversations/group-conversation';
import type { Addressees } from '@/data/messages/unsent-messages';
import type { Message } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import type { PushChannel } from '@/line/ask';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { groupCiphertexts, groupPayloads } from './group-payload';
import { withoutFileAddress } from './message-input';
import { SendFailure } from './send-failure';

const EDIT_FAILURES = {
  log: '[E2E] Group edit encryption failed:',
  notReady: 'Group encryption is initializing. Edit not sent.',
  incomplete: 'Group key distribution incomplete. Edit not sent.',
  other: 'Group encryption failed. Edit not sent.',
};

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
  /** how messages have left for a group that wait for their answer */
  private readonly unanswered = new Map<string, object>();
  /** to whom this device writes in chats for two, as the database remembers it */
  private readonly friends = new Map<string, Friend>();
  private readonly groups = new Set<string>();

  constructor(private readonly device: OwnDevice) {}

  /**
   * For messages that leave together, in their order. One that can't be encrypted ends them: it is tried alone once those before it are sent,
   * and fails then, with a `SendFailure` when there can be no payload for it.
   */
  async of(messages: ChatMessage[], conversation: Addressees, channel: PushChannel): Promise<object[]> {
    // A group may have other members by the time of a retry: its messages are encrypted anew.
    if (await this.isGroup(conversation)) {
      const named = await this.timed(await this.named(messages, () => this.membersOf(conversation)), conversation);
      try {
        const payloads = await groupPayloads(this.device, named.map(outgoingCopy), conversation, channel);
        for (const [at, { id }] of messages.entries()) this.unanswered.set(id, payloads[at] as object);
        return payloads;
      } catch (failure) {
        const payloads = failure instanceof SendFailure ? await this.ofFormerMember(messages, conversation) : [];
        if (!payloads.length) throw failure;
        return payloads;
      }
    }
    await this.prepare(messages, conversation);
    const payloads: object[] = [];
    for (const message of messages) {
      const payload = await this.ofDirect(message, conversation).catch((failure) => {
        if (!payloads.length) throw failure;
      });
      if (!payload) break;
      payloads.push(payload);
    }
    return payloads;
  }

  /**
   * Whoever is out of a group can encrypt nothing for it any more. But what they wrote before may have arrived, and only the answer got lost:
   * it goes to the server once more as it was, which says so or refuses it.
   */
  private async ofFormerMember(messages: ChatMessage[], { id }: Addressees): Promise<object[]> {
    const firstNew = messages.findIndex((message) => !this.unanswered.has(message.id));
    const repeated = firstNew < 0 ? messages : messages.slice(0, firstNew);
    if (!repeated.length || (await this.device.groups.cipher.fetchGroupEpoch(id).then(() => true, isUnanswered))) return [];
    return repeated.map((message) => this.unanswered.get(message.id) as object);
  }

  /**
   * The retry of a direct message that got no answer is the same, byte for byte: how it travels is decided once, and the keys that it may
   * have brought along aren't lost with it.
   */
  private async ofDirect(message: ChatMessage, conversation: Addressees): Promise<object> {
    const known = this.prepared.get(message.id);
    if (known?.updatedAt === message.updatedAt) return known.payload;
    const payload = await this.direct(outgoingCopy(message), conversation);
    this.prepared.set(message.id, { updatedAt: message.updatedAt, payload });
    return payload;
  }

  /** Gets several messages ready in one go, as far as they have no attachments and nobody has asked for them before. */
  private async prepare(messages: ChatMessage[], conversation: Addressees) {
    const first = messages.findIndex(({ type, id }) => type === 'media' || this.prepared.has(id));
    const texts = first < 0 ? messages : messages.slice(0, first);
    const friend = texts.length > 1 ? await this.friendIn(conversation.id) : undefined;
    // Whom this device hasn't written to yet gets the first one alone.
    if (!friend || friend.isClear || !conversation.participants.some(({ userId }) => userId === friend.id)) return;
    const named = await this.named(texts, () => [friend.id]);
    const copies = named.map((message) => outgoingCopy(message) as never);
    const payloads = await this.sealed('Failed to send message', () =>
      createEncryptedPayloads(this.device.encryption, copies, conversation.id, friend.id),
    );
    for (const [at, { id, updatedAt }] of texts.entries()) this.prepared.set(id, { updatedAt, payload: payloads[at] as object });
  }

  /** Whether what is written to them is encrypted. Their attachments leave before their message does. */
  encrypts = async (conversation: Addressees): Promise<boolean> =>
    (await this.isGroup(conversation)) || Boolean(await this.recipientOf(conversation, 'Failed to send message'));

  /** The new text of a message, as it travels beside the message's id. Whoever can read the message can read it, and nobody else. */
  async ofEdit(message: ChatMessage, edit: { content: string; editedAt: string }, conversation: Addressees, channel: PushChannel) {
    if (await this.isGroup(conversation)) {
      const [named] = await this.named([message], () => this.membersOf(conversation));
      const { readers } = passageOf(named?.metadata);
      const early = await this.device.groups.keyHolders.readersOf(message);
      if (early) return { ...(await this.editForEach(message, edit, early, readers)), ...(await this.copyForOneself(message.id, edit)) };
      const text = { type: 'edit', messageId: message.id, ...edit, ...(readers && { readers }) };
      const [group_ciphertext] = await groupCiphertexts(this.device, [text], conversation, channel, EDIT_FAILURES);
      return { encryption_version: 2, group_ciphertext, ...(await this.copyForOneself(message.id, edit)) };
    }
    const recipientId = await this.recipientOf(conversation, 'Failed to edit message');
    if (!recipientId) return { content: edit.content };
    // A new device asks again for messages that weren't encrypted for it, but never for an edit.
    this.device.encryption.forgetDevices(recipientId);
    const [named = message] = await this.named([message], () => [recipientId]);
    const { recipients } = await this.sealed('Failed to edit message', () =>
      createEncryptedEditPayload(this.device.encryption, outgoingCopy(named) as never, recipientId, edit),
    );
    return { encryption_version: 1, recipients, ...(await this.copyForOneself(message.id, edit)) };
  }

  /** Somebody in the group has come, or come back, since the message was written: its new text goes to the others one by one. */
  private async editForEach(
    { id, conversationId }: ChatMessage,
    edit: { content: string; editedAt: string },
    people: string[],
    readers?: string[],
  ) {
    const { encryption } = this.device;
    const text = { id, conversationId, type: 'text', metadata: { readers } } as never;
    const recipients = new Map<string, object>();
    for (const personId of people) {
      const encrypt = () => createEncryptedEditPayload(encryption, text, personId, edit);
      const sealed = await this.sealed('Failed to edit message', encrypt).catch((failure) => {
        // Whoever is left out asks for it.
        if (!(failure instanceof SendFailure)) throw failure;
      });
      for (const entry of sealed?.recipients ?? []) recipients.set(`${entry.userId} ${entry.deviceId}`, entry);
    }
    return { encryption_version: 1, recipients: [...recipients.values()] };
  }

  /**
   * The backup that brings the message back to a new phone may be older than its correction. Only for those who have backups: whoever has their
   * keys from there can read the message itself.
   */
  private async copyForOneself(messageId: string, edit: { content: string; editedAt: string }) {
    if (!getBackupSettings().passphraseConfigured) return {};
    return { own_copy: await (await this.device.encryption.ownCipher()).seal({ messageId, ...edit }) };
  }

  isGroup = async (conversation: Addressees) => {
    if (await this.friendIn(conversation.id)) return false;
    return isGroupConversation(conversation) || (await this.device.circleOf(conversation.id))?.isGroup === true;
  };

  /** What is written is for those whom its writer sees there now: the server may name others before it can leave. */
  async remember({ id }: Addressees) {
    const { instance, userId } = this.device;
    if (this.groups.has(id) || (await this.friendIn(id))) return;
    const { isGroup, friendIds } = (await this.device.circleOf(id)) ?? { friendIds: [] };
    const [friendId, ...others] = friendIds;
    if (isGroup) {
      await rememberGroup(instance.powerSync, id, userId);
      this.groups.add(id);
    } else if (friendId && !others.length) await rememberFriend(instance.powerSync, id, { id: friendId, isClear: true });
  }

  private async friendIn(conversationId: string): Promise<Friend | undefined> {
    const friend = this.friends.get(conversationId) ?? (await rememberedFriend(this.device.instance.powerSync, conversationId));
    if (friend && !friend.isClear) this.friends.set(conversationId, friend);
    return friend;
  }

  forget(messageId: string) {
    this.prepared.delete(messageId);
    this.unanswered.delete(messageId);
  }

  private async direct(message: ChatMessage, conversation: Addressees): Promise<object> {
    const { encryption, conversations } = this.device;
    const recipientId = await this.recipientOf(conversation, 'Failed to send message');
    if (!recipientId) {
      // Its files were encrypted, and their keys must not be read on the way.
      if (message.media?.some(attachmentKeys)) throw new SendFailure('Failed to send message');
      const replyMedia = (message.replyMedia as ChatMedia[] | null)?.map(withoutAttachmentKeys);
      return { messageWithMedia: { ...message, replyMedia } };
    }

    const friend = { id: recipientId, isClear: false };
    if (!this.friends.has(conversation.id)) await rememberFriend(this.device.instance.powerSync, conversation.id, friend);
    const [named] = await this.named([message], () => [recipientId]);
    const payload = await this.sealed('Failed to send message', () => createEncryptedPayload(encryption, named as never, recipientId));
    if (!conversation.isEncrypted)
      void conversations.updateConversation(conversation.id, { isEncrypted: true, encryptionEnabledAt: clock.iso() });
    return payload;
  }

  /** Whom to encrypt for; nobody when the text may travel in the clear. Fails with the notice when there is nobody to write to. */
  private async recipientOf(conversation: Addressees, failed: string): Promise<string | undefined> {
    const { encryption } = this.device;
    const friend = await this.friendIn(conversation.id);
    const friendIds = friend ? [friend.id] : (await this.device.circleOf(conversation.id))?.friendIds;
    const recipientId = conversation.participants.find((participant) => friendIds?.includes(participant.userId))?.userId;
    if (!recipientId) throw new SendFailure(failed);
    // Only the server's own word that there is nobody to encrypt for lets a text out in the clear. No answer is no such word, and for
    // somebody whose keys were seen, here or on another device of the writer's, it doesn't count.
    const mustEncrypt =
      friend?.isClear === false ||
      conversation.isEncrypted ||
      encryptionCapableRecipients.has(recipientId) ||
      (await encryption.hasKeys(recipientId));
    if (!mustEncrypt && !(await fetchUserDevices(recipientId)).length) return undefined;
    encryptionCapableRecipients.add(recipientId);
    return recipientId;
  }

  /** Who has verified their readers names them, for everybody who could hand the messages on: in the rows, too, since histories are made of them. */
  private async named<Text extends Pick<Message, 'id' | 'metadata'>>(texts: Text[], findReaders: () => Promise<string[]> | string[]) {
    const { encryption, messages } = this.device;
    const readers = await encryption.trusted.readersAmong(findReaders);
    if (!readers) return texts;
    const ids = texts.map(({ id }) => id);
    await messages
      .noteInMetadata(ids, { readers })
      .catch((failure) => log.warn('[E2E] Whom a message is for isn’t written down:', failure));
    return texts.map((text) => ({ ...text, metadata: { ...text.metadata, readers } }));
  }

  /** Where messages delete themselves each says when: whoever has no line then needn't be told by the server. */
  private async timed(messages: ChatMessage[], { autoDeleteMessages: vanishesAfter }: Addressees) {
    if (!vanishesAfter) return messages;
    await this.device.messages.noteInMetadata(
      messages.map(({ id }) => id),
      { vanishesAfter },
    );
    return messages.map((message) => ({ ...message, metadata: { ...message.metadata, vanishesAfter } }));
  }

  private async membersOf({ id }: Addressees): Promise<string[]> {
    const { participants = [] } = (await this.device.conversations.getConversation(id)) ?? {};
    return participants.flatMap(({ userId, status }) => (status === 'left' || status === 'deleted' ? [] : userId));
  }

  private async sealed<Payload>(failed: string, encrypt: () => Promise<Payload>): Promise<Payload> {
    try {
      await this.device.encryption.requireOwnKeys();
      return await encrypt();
    } catch (failure) {
      if (isUnanswered(failure) || awaitsAgreement(failure) || lacksOwnKeys(failure)) throw failure;
      log.error('[E2E] Failed to encrypt message:', failure);
      throw new SendFailure(failed);
    }
  }
}
