import type { Delivery } from '../conversations/delivery';
import type { MembershipNews } from '../conversations/membership-news';
import type { Input } from '../rest/input';
import { type Channel, Refused, type Topic } from './channel';
import type { Connections } from './connections';
import { ownTopicOnly } from './presence';

type Transfer = { id: string; from: string; to: string; messages: number; isDone: boolean; timer?: NodeJS.Timeout };

const SILENCE_MS = 15_000;

/** A device's own topic: what it missed, what happens while a conversation isn't open on it, and history from device to device. */
export class DeviceSync {
  /** the latest of each person; one runs at a time */
  private readonly transfers = new Map<string, Transfer>();
  private count = 0;

  constructor(
    private readonly connections: Connections,
    private readonly delivery: Delivery,
    private readonly news: MembershipNews,
  ) {}

  private device(userId: string, deviceId: string): Channel | undefined {
    return this.connections.channels(userId, `device_sync:${deviceId}`)[0];
  }

  readonly topic: Topic = (channel) => {
    const { userId, deviceId } = channel.caller;
    ownTopicOnly(channel.id, deviceId);
    return {
      joined: () => this.news.catchUp(channel, this.delivery.open(channel)),
      left: () => {
        this.delivery.close(channel);
        const transfer = this.transfers.get(userId);
        if (transfer?.from === deviceId || transfer?.to === deviceId) this.cancel(userId, 'A device went offline');
      },
      events: {
        get_online_devices: () => {
          const devices = new Set(this.connections.of(userId).map((connection) => connection.caller.deviceId));
          return { online_devices: [...devices].filter((id) => this.device(userId, id)) };
        },
        request_complete_sync: ({ target_device_id: from }) => this.request(channel, String(from)),
        publish_sync_batch: (batch) => this.pass(userId, batch),
        cancel_sync: ({ reason }) => this.cancel(userId, typeof reason === 'string' ? reason : 'Cancelled'),
      },
    };
  };

  private request(channel: Channel, from: string) {
    const { userId, deviceId: to } = channel.caller;
    const source = from === to ? undefined : this.device(userId, from);
    if (!source) throw new Refused('NOT_FOUND', 'That device is offline.');
    if (this.transfers.get(userId)?.isDone === false) throw new Refused('INVALID_ACTION', 'Another transfer is running.');
    const transfer: Transfer = { id: `transfer-${++this.count}`, from, to, messages: 0, isDone: false };
    this.transfers.set(userId, transfer);
    this.expectBatch(userId, transfer);
    channel.afterReply(() => source.push('start_sync_publishing', { sessionId: transfer.id, targetDeviceId: to }));
  }

  private expectBatch(userId: string, transfer: Transfer) {
    clearTimeout(transfer.timer);
    transfer.timer = setTimeout(() => this.cancel(userId, 'The other device sent nothing'), SILENCE_MS).unref();
  }

  /** Messages that came in meanwhile can make the history longer than announced: these batches are taken too. */
  private pass(userId: string, { session_id: id, messages, batch_number: number, total_batches: total }: Input) {
    const transfer = this.transfers.get(userId);
    const target = transfer && this.device(userId, transfer.to);
    if (!target || transfer.id !== id) throw new Refused('NOT_FOUND', 'The transfer has ended.');
    if (!Array.isArray(messages)) throw new Refused('INVALID_PAYLOAD', 'The batch has no messages.');
    target.push('sync_data_batch', { isFirstBatch: transfer.messages === 0, messages });
    transfer.messages += messages.length;
    transfer.isDone = Number(number) >= Number(total);
    if (!transfer.isDone) return this.expectBatch(userId, transfer);
    clearTimeout(transfer.timer);
    target.push('sync_completed', { totalMessages: transfer.messages });
  }

  private cancel(userId: string, reason: string) {
    const transfer = this.transfers.get(userId);
    this.transfers.delete(userId);
    clearTimeout(transfer?.timer);
    if (transfer?.isDone === false) this.device(userId, transfer.to)?.push('sync_cancelled', { reason });
  }
}
