import { createStore } from 'zustand/vanilla';
import type { OwnDevice } from '@/device/own-device';
import { refusalText, type Topic } from '@/line/topic-registry';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import type { Incoming } from '../incoming/incoming';
import { textOf } from '../incoming/payload-shapes';
import { HistoryPublisher } from './history-publisher';
import { HistoryReceiver } from './history-receiver';

export const deviceSyncTopic = (deviceId: string) => `device_sync:${deviceId}`;

const nobody: ReadonlySet<string> = new Set();

/** Keeps this device in step with the person's others: what it missed while it was away, what happens elsewhere, and whole histories. */
export class DeviceSync {
  readonly state = createStore<{ error: string | null; onlineDevices: ReadonlySet<string> }>(() => ({
    error: null,
    onlineDevices: nobody,
  }));
  readonly publisher: HistoryPublisher;
  readonly receiver: HistoryReceiver;
  private topic: Topic | undefined;

  constructor(
    private readonly device: OwnDevice,
    private readonly incoming: Incoming,
  ) {
    this.publisher = new HistoryPublisher(device);
    this.receiver = new HistoryReceiver(device, incoming);
    incoming.moreHistory = this.receiver.moreStored;
  }

  follow(topic: Topic) {
    this.topic = topic;
    topic.on('device_sync_realtime', (payload) => {
      const message = isRecord(payload) ? payload.message : undefined;
      const conversationId = isRecord(message) ? textOf(message, 'conversationId') : undefined;
      if (!conversationId) return log.warn('📱 Realtime device sync payload missing message');
      return this.incoming.gather(message, conversationId, this.device.shown.showMissed);
    });
    topic.on('message:update', (payload) => this.incoming.update(payload));
    topic.on('start_sync_publishing', (payload) => this.publisher.start(topic, payload));
    topic.on('stop_sync_publishing', (payload) => this.publisher.stop(payload));
    this.receiver.follow(topic);
    topic.onJoin((reply) => {
      if (reply.status === 'ok') {
        this.state.setState({ error: null });
        void this.refreshOnlineDevices();
      } else if (reply.status === 'error') {
        log.error('❌ DEVICE SYNC CHANNEL FAILED:', reply.response);
        this.state.setState({ error: refusalText(reply.response) ?? 'Failed to join channel' });
      }
    });
  }

  async refreshOnlineDevices() {
    if (!this.topic) return log.warn('Cannot get online devices - channel not connected');
    const { status, response } = await this.topic.push('get_online_devices');
    if (status === 'error') log.error('❌ Failed to get online devices:', response);
    if (status !== 'ok') return;
    const online = isRecord(response) && Array.isArray(response.online_devices) ? response.online_devices : [];
    this.state.setState({ onlineDevices: new Set(online.filter((id) => typeof id === 'string')) });
  }
}
