import { clock } from '@/platform/clock';
import { log } from '@/platform/log';
import { insist } from './insist';
import type { OwnDevice } from './own-device';
import type { Envelope } from './payload-shapes';

const PAUSE_MS = 30_000;

/** Lets something happen for each key once in a while. */
export class Throttle {
  private readonly times = new Map<string, number>();
  constructor(private readonly pauseMs: number) {}

  /** True for the one who may go ahead. */
  take(key: string) {
    if (clock.now() - (this.times.get(key) ?? 0) < this.pauseMs) return false;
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
    if (!senderDeviceId) return;
    const session = JSON.stringify([conversationId, senderId, senderDeviceId]);
    const message = JSON.stringify([conversationId, senderId, senderDeviceId, id]);
    const asksForReset = withReset && this.resets.take(session);
    const asksForMessage = this.redeliveries.take(message);
    if (!asksForReset && !asksForMessage) return;
    const { distribution } = this.device.groups;
    const whom = `${senderId}:${senderDeviceId} in conversation ${conversationId}`;
    try {
      await insist(this.device, conversationId, async (channel) => {
        if (asksForReset) await distribution.requestDirectSessionReset(conversationId, senderId, senderDeviceId, channel);
        if (asksForMessage) await distribution.requestMessageRedelivery(conversationId, senderId, senderDeviceId, id, channel);
      });
      if (asksForReset) log.warn(`[E2E] Requested direct session reset for ${whom}`);
      if (asksForMessage) log.warn(`[E2E] Requested message redelivery for ${id} from ${whom}`);
    } catch (failure) {
      // Nobody was asked: the next time that it can't be opened it is asked for at once.
      if (asksForReset) this.resets.release(session);
      if (asksForMessage) this.redeliveries.release(message);
      log.error('[E2E] Failed to request session reset/redelivery:', failure);
    }
  }

  /** Many messages may wait for the same key: it is asked for once. */
  async senderKey(conversationId: string, senderId: string, senderDeviceId: string) {
    const key = JSON.stringify([conversationId, senderId, senderDeviceId]);
    if (!this.senderKeys.take(key)) return;
    try {
      await insist(this.device, conversationId, (channel) =>
        this.device.groups.distribution.requestSenderKey(conversationId, senderId, senderDeviceId, channel),
      );
    } catch (failure) {
      this.senderKeys.release(key);
      log.error('[E2E] Failed to request a sender key:', failure);
    }
  }
}
