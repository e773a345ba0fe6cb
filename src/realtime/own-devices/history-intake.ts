import { cleanStored } from '@/chat/clean-incoming';
import { isEncryptedPayload, passageOf } from '@/crypto/payload-codec';
import { RowCipher } from '@/crypto/row-cipher';
import { friendsByChat, rememberFriend } from '@/data/conversations/friend';
import { type HistoryRecord, storeHistory } from '@/data/messages/history';
import type { Message } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { showHistory } from '@/device/shown-messages';
import { nextTask } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import type { Incoming } from '../incoming/incoming';
import { isGroupEncryptedPayload, textOf } from '../incoming/payload-shapes';
import { inGroups, ROWS_AT_ONCE } from './history-publisher';

/** Opens, stores and shows what another one of the person's devices sends of its history. */
export class HistoryIntake {
  private identity?: string;
  private key?: { wrapped: string; cipher: Promise<RowCipher> };

  constructor(
    private readonly device: OwnDevice,
    private readonly incoming: Incoming,
    private readonly source: string,
    /** told how many messages that device has left to send */
    private readonly onTotal: (total: number) => void,
  ) {}

  /** Gives how many could not be read. */
  async store(entries: unknown[]): Promise<number> {
    const sealed = entries.filter((entry) => isRecord(entry) && isRecord(entry.sealed)) as { sealed: Record<string, unknown> }[];
    const opened: (HistoryRecord | undefined)[] = [];
    const friends = new Map<string, string>();
    let cipher: RowCipher | undefined;
    for (const [at, { sealed: row }] of sealed.entries()) {
      // All at once would hold up what the person does meanwhile.
      if (at % ROWS_AT_ONCE === 0) await nextTask();
      if (isRecord(row.key)) cipher = await this.open(row.key);
      const kept = await (cipher ?? (await this.key?.cipher))?.open(String(row.row)).catch(() => undefined);
      const record = this.named(cleanStored(kept));
      opened.push(record);
      const friendId = record && isRecord(kept) ? textOf(kept, 'friendId') : undefined;
      if (record && friendId) friends.set(record.conversationId, friendId);
    }
    const readable = await this.believed(opened.filter((record) => record !== undefined));
    // Unsent messages are left to the device that wrote them.
    const sent = readable.filter(({ status }) => status !== 'sending' && status !== 'failed');
    const stored = sent.length ? await storeHistory(this.device.instance.powerSync, sent) : [];
    // Noted from the sealed history: otherwise the server could name somebody else as the friend in a chat for two.
    const { powerSync } = this.device.instance;
    const known = friends.size ? await friendsByChat(powerSync) : friends;
    for (const [chat, id] of friends) if (!known.has(chat)) await rememberFriend(powerSync, chat, { id, isClear: false });
    await this.showStored(stored);
    return (
      opened.length - readable.length + (await this.storeOthers(entries.filter((entry) => !isRecord(entry) || !isRecord(entry.sealed))))
    );
  }

  /** What that device has written itself it names nobody for: here it is theirs. */
  private named(record: HistoryRecord | undefined): HistoryRecord | undefined {
    const { userId } = this.device;
    const isTheirs = record?.senderId === userId && record.senderDeviceId === this.source && !passageOf(record.metadata).hands?.length;
    return isTheirs && this.identity ? { ...record, metadata: { ...record.metadata, hands: [this.identity] } } : record;
  }

  /**
   * That device may not know that a friend was verified here, and has believed somebody whom the server signed in as them. Their words aren't
   * taken over, nor do they change what is stored.
   */
  private async believed(records: HistoryRecord[]): Promise<HistoryRecord[]> {
    const { encryption, messages, userId } = this.device;
    const doubtful = new Map<string, HistoryRecord>();
    for (const senderId of new Set(records.map((record) => record.senderId))) {
      const isTrusted = senderId === userId ? () => true : await encryption.trusted.of(senderId);
      for (const record of records)
        if (record.senderId === senderId && !(passageOf(record.metadata).hands ?? []).every(isTrusted)) doubtful.set(record.id, record);
    }
    if (!doubtful.size) return records;
    const known = new Set((await messages.findKnown([...doubtful.keys()])).map(({ id }) => id));
    for (const [id, { senderId, updatedAt, createdAt }] of doubtful) {
      const isOlder = new Date((updatedAt ?? createdAt) as string).toISOString() < (await encryption.trusted.comparedAt(senderId));
      if (isOlder && !known.has(id)) doubtful.delete(id);
    }
    if (doubtful.size) log.warn(`[History] ${doubtful.size} messages came through devices that the person has yet to agree to`);
    return records.filter(({ id }) => !doubtful.has(id));
  }

  private async showStored(messages: Pick<Message, 'id' | 'conversationId'>[]) {
    const moved = new Map<string, string[]>();
    for (const { id, conversationId } of messages) moved.set(conversationId, [...(moved.get(conversationId) ?? []), id]);
    for (const [conversationId, ids] of moved) {
      this.device.otherTabs.tell({ conversationId, moved: ids });
      await showHistory(this.device, conversationId, ids);
    }
  }

  /** What comes in clear text the server could have written, in anybody's name: asked for sealed, no device of ours sends it. */
  private async storeOthers(entries: unknown[]): Promise<number> {
    const byConversation = new Map<string, unknown[]>();
    for (const entry of entries) {
      const isEncrypted = isRecord(entry) && (isGroupEncryptedPayload(entry) || isEncryptedPayload(entry));
      const conversationId = isEncrypted ? textOf(entry, 'conversationId') : undefined;
      if (conversationId) byConversation.set(conversationId, [...(byConversation.get(conversationId) ?? []), entry]);
    }
    let stored = 0;
    for (const [conversationId, payloads] of byConversation) {
      const messages = await this.incoming.receive(payloads, conversationId);
      await this.showStored(messages);
      stored += messages.length;
    }
    return entries.length - stored;
  }

  /** The key comes with each batch, but a message between two devices opens only once. */
  private open({ ciphertext, messageType }: Record<string, unknown>): Promise<RowCipher> {
    const wrapped = String(ciphertext);
    if (this.key?.wrapped !== wrapped) this.key = { wrapped, cipher: this.unwrap(wrapped, String(messageType)) };
    return this.key.cipher;
  }

  /** A device that was there before this one is the person's. Any other could be somebody's who puts words into everybody's mouth. */
  private async requireAgreement(identity: string) {
    const { encryption, userId } = this.device;
    if ((await encryption.trusted.of(userId))(identity)) return;
    const number = await encryption.getDeviceNumber(this.source);
    if (number?.identity !== identity) throw new Error('That device has other keys by now. Try again.');
    const isSame = await new Promise<boolean>((done) =>
      alerts.show(
        'Do both devices show the same number?',
        `${inGroups(number.digits)}\n\nYour other device shows it when it asks whether to send your messages. If it doesn’t ask, or the numbers differ, the messages don’t come from there.`,
        [
          { text: 'No', style: 'cancel', onPress: () => done(false) },
          { text: 'Same Number', onPress: () => done(true) },
        ],
      ),
    );
    if (!isSame) throw new Error('The numbers differ. Nothing was taken over.');
    await encryption.agreeToIdentities(userId, [identity]);
  }

  private async unwrap(ciphertext: string, messageType: string): Promise<RowCipher> {
    const { encryption, userId } = this.device;
    const opened = encryption.decryptMessage<{ type: string; content: unknown; total?: unknown }>(
      { ciphertext, messageType },
      userId,
      this.source,
    );
    const { payload, identity = '' } = await opened.catch(() => ({ payload: undefined, identity: undefined }));
    if (payload?.type !== 'history' || typeof payload.content !== 'string')
      throw new Error('What that device sends can’t be opened here. Try again, or restart Mivra there.');
    await this.requireAgreement(identity);
    this.identity = identity;
    if (Number.isSafeInteger(payload.total)) this.onTotal(payload.total as number);
    return RowCipher.fromText(payload.content);
  }
}
