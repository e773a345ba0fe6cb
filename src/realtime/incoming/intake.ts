import type { ChatMessage } from '@/chat/chat-message';
import { cleanIncoming, type IncomingMessage } from '@/chat/clean-incoming';
import type { Write } from '@/crypto/sessions/open-together';
import type { Message, MessageMedia } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import type { Envelope } from './payload-shapes';

/** Messages on their way from the cipher into the database. */
export class Intake {
  private readonly taken = new Set<string>();
  private readonly unwritten = new Map<string, IncomingMessage>();
  private readonly rows = new Map<string, Message & { media: MessageMedia[] }>();

  constructor(private readonly device: OwnDevice) {}

  /** The text says nothing about who wrote it, and where. What is no message leaves nothing to write. */
  take = (content: unknown, { id, conversationId, senderId, senderDeviceId }: Envelope): Write | undefined => {
    const message = isRecord(content) ? cleanIncoming({ ...content, id, conversationId, senderId, senderDeviceId }) : undefined;
    if (!message) {
      log.warn(`[Messages] What arrived under ${id} is no message`);
      return undefined;
    }
    message.status = senderId === this.device.userId ? 'sent' : 'delivered';
    this.taken.add(id);
    this.unwritten.set(id, message);
    return this.write;
  };

  /** One write for all that a transaction has opened. */
  private write: Write = async (tx) => {
    const records = [...this.unwritten.values()];
    this.unwritten.clear();
    for (const row of await this.device.messages.storeWithin(tx, records)) this.rows.set(row.id, row);
  };

  has = (id: string) => this.taken.has(id);

  /** The message as it will be read from the database. */
  shown(id: string): ChatMessage[] {
    const row = this.rows.get(id);
    if (!row) return [];
    return [{ ...row, updatedAt: row.updatedAt || row.createdAt, readReceipts: [], reactions: [], links: [] }];
  }
}
