import { clock } from '@/platform/clock';
import { log } from '@/platform/log';
import type { OwnDevice } from './own-device';
import type { Envelope } from './payload-shapes';
import { conversationTopic, withTopic } from './topic-registry';

const PAUSE_MS = 30_000;

/** Lets something happen for each key once in a while. */
export class Throttle {
  private readonly times = new Map<string, number>();
  constructor(private readonly pauseMs: number) {}

  isDue = (key: string) => clock.now() - (this.times.get(key) ?? 0) >= this.pauseMs;

  /** True for the one who may go ahead. */
  take(key: string) {
    if (!this.isDue(key)) return false;
    this.times.set(key, clock.now());
    return true;
  }

  release(key: string) {
    this.times.delete(key);
  }
}

/** What this device asks of a sender's device when it can't open what came from there. */
export class RecoveryRequests {
  private readonly resets = new Throttle(PAUSE_MS);
  private readonly redeliveries = new Throttle(PAUSE_MS);
  private readonly senderKeys = new Throttle(PAUSE_MS);

  constructor(private readonly device: OwnDevice) {}

  /** The session is broken for good: the other side starts a new one, and sends the message again. */
  repairSession = (envelope: Envelope) => this.askForMessage(envelope, true);

  /** Nothing that this device has, or can still get, opens the message: its sender sends it to this device alone. */
  redelivery = (envelope: Envelope) => this.askForMessage(envelope, false);

  private async askForMessage({ id, conversationId, senderId, senderDeviceId }: Envelope, withReset: boolean) {
    const socket = this.device.socket();
    if (!senderDeviceId || !socket) return;
    const session = `${conversationId}:${senderId}:${senderDeviceId}`;
    const message = `${session}:${id}`;
    if (!(withReset && this.resets.isDue(session)) && !this.redeliveries.isDue(message)) return;
    const { distribution } = this.device.groups;
    const whom = `${senderId}:${senderDeviceId} in conversation ${conversationId}`;
    try {
      await withTopic(socket, conversationTopic(conversationId), async ({ channel }) => {
        if (withReset && this.resets.take(session)) {
          await distribution.requestDirectSessionReset(conversationId, senderId, senderDeviceId, channel);
          log.warn(`[E2E] Requested direct session reset for ${whom}`);
        }
        if (this.redeliveries.take(message)) {
          await distribution.requestMessageRedelivery(conversationId, senderId, senderDeviceId, id, channel);
          log.warn(`[E2E] Requested message redelivery for ${id} from ${whom}`);
        }
      });
    } catch (failure) {
      log.error('[E2E] Failed to request session reset/redelivery:', failure);
    }
  }

  /** Many messages may wait for the same key: it is asked for once. */
  async senderKey(conversationId: string, senderId: string, senderDeviceId: string) {
    const socket = this.device.socket();
    const key = `${conversationId}:${senderId}:${senderDeviceId}`;
    if (!socket || !this.senderKeys.take(key)) return;
    try {
      await withTopic(socket, conversationTopic(conversationId), ({ channel }) =>
        this.device.groups.distribution.requestSenderKey(conversationId, senderId, senderDeviceId, channel),
      );
    } catch (failure) {
      this.senderKeys.release(key);
      log.error('[E2E] Failed to request a sender key:', failure);
    }
  }
}
