import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import type { Delivery } from '../conversations/delivery';
import type { MembershipNews } from '../conversations/membership-news';
import { camelKeys } from '../rest/camel';
import { type Input, isRecord } from '../rest/input';
import type { Store } from '../store/store';
import { type Channel, Refused, type Topic } from './channel';
import type { Connections } from './connections';
import { ownTopicOnly } from './presence';

type Transfer = { id: string; from: Channel; to: Channel; messages: number; isDone: boolean; timer?: NodeJS.Timeout };

const SILENCE_MS = 15_000;
/** The person has to agree before the first messages leave a device. */
const CONSENT_MS = 60_000;

/** A device's own topic: what it missed, what happens while a conversation isn't open on it, and history from device to device. */
export class DeviceSync {
  /** the latest of each person; one runs at a time */
  private readonly transfers = new Map<string, Transfer>();

  constructor(
    private readonly store: Store,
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
      joined: () => {
        this.seen(channel);
        this.news.catchUp(channel, this.delivery.open(channel));
      },
      left: () => {
        this.seen(channel);
        this.delivery.close(channel);
        this.cancelBy(channel, 'A device went offline');
      },
      events: {
        get_online_devices: () => {
          const devices = new Set(this.connections.of(userId).map((connection) => connection.caller.deviceId));
          return { online_devices: [...devices].filter((id) => this.device(userId, id)) };
        },
        request_complete_sync: (request) => this.request(channel, request),
        publish_sync_batch: (batch) => this.pass(userId, batch),
        cancel_sync: ({ reason }) => this.cancelBy(channel, typeof reason === 'string' ? reason : 'Cancelled'),
      },
    };
  };

  private seen({ caller }: Channel) {
    this.store.run('UPDATE devices SET last_seen_at = ? WHERE user_id = ? AND device_id = ?', now(), caller.userId, caller.deviceId);
  }

  /** What else is asked for, such as sealed messages or only those after a certain one, is for the other device to understand. */
  private request(channel: Channel, { target_device_id: from, sealed, after }: Input) {
    const { userId, deviceId: to } = channel.caller;
    const source = from === to ? undefined : this.device(userId, String(from));
    if (!source) throw new Refused('NOT_FOUND', 'That device is offline.');
    if (this.transfers.get(userId)?.isDone === false)
      throw new Refused('INVALID_ACTION', 'Another transfer is running. Try again when it has ended.');
    const transfer: Transfer = { id: randomUUID(), from: source, to: channel, messages: 0, isDone: false };
    this.transfers.set(userId, transfer);
    this.expectBatch(userId, transfer, isRecord(after) ? SILENCE_MS : CONSENT_MS);
    const wish = { ...(sealed === true && { sealed }), ...(isRecord(after) && { after: camelKeys(after) }) };
    channel.afterReply(() => source.push('start_sync_publishing', { sessionId: transfer.id, targetDeviceId: to, ...wish }));
  }

  private expectBatch(userId: string, transfer: Transfer, withinMs = SILENCE_MS) {
    clearTimeout(transfer.timer);
    transfer.timer = setTimeout(() => this.cancel(userId, 'The other device sent nothing'), withinMs).unref();
  }

  /** Messages that came in meanwhile can make the history longer than announced: these batches are taken too. */
  private pass(userId: string, { session_id: id, messages, batch_number: number, total_batches: total }: Input) {
    const transfer = this.transfers.get(userId);
    if (!transfer || transfer.id !== id) throw new Refused('NOT_FOUND', 'The transfer has ended.');
    if (!Array.isArray(messages)) throw new Refused('INVALID_PAYLOAD', 'The batch has no messages.');
    const { to: target } = transfer;
    target.push('sync_data_batch', { isFirstBatch: transfer.messages === 0, messages });
    transfer.messages += messages.length;
    transfer.isDone = Number(number) >= Number(total);
    if (!transfer.isDone) return this.expectBatch(userId, transfer);
    clearTimeout(transfer.timer);
    target.push('sync_completed', { totalMessages: transfer.messages });
  }

  /** Only the two devices that take part can end it. */
  private cancelBy(channel: Channel, reason: string) {
    const { userId } = channel.caller;
    const transfer = this.transfers.get(userId);
    if (transfer?.from === channel || transfer?.to === channel) this.cancel(userId, reason);
  }

  private cancel(userId: string, reason: string) {
    const transfer = this.transfers.get(userId);
    this.transfers.delete(userId);
    clearTimeout(transfer?.timer);
    if (transfer?.isDone !== false) return;
    transfer.to.push('sync_cancelled', { reason });
    transfer.from.push('stop_sync_publishing', { sessionId: transfer.id });
  }
}
