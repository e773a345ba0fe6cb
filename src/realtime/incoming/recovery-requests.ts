import { claim } from '@/platform/app/claim';
import { log } from '@/platform/basics/log';
import type { OwnDevice } from '../own-device';
import { insist } from './insist';
import type { Envelope } from './payload-shapes';

const PAUSE_MS = 30_000;

/** Lets something happen for each key once in a while, however many tabs want it. */
export class Throttle {
  private readonly taken = new Map<string, () => void>();
  constructor(
    private readonly name: string,
    private readonly pauseMs: number,
  ) {}

  /** True for the one who may go ahead. */
  async take(key: string): Promise<boolean> {
    const giveBack = await claim(`${this.name}:${key}`, this.pauseMs);
    if (giveBack) this.taken.set(key, giveBack);
    return giveBack !== undefined;
  }

  release(key: string) {
    this.taken.get(key)?.();
    this.taken.delete(key);
  }
}

/** What this device asks of a sender's device when it can't open what came from there. */
export class RecoveryRequests {
  private readonly resets: Throttle;
  private readonly redeliveries: Throttle;
  private readonly senderKeys: Throttle;

  constructor(private readonly device: OwnDevice) {
    const once = (what: string) => new Throttle(`${device.deviceId}:ask:${what}`, PAUSE_MS);
    [this.resets, this.redeliveries, this.senderKeys] = [once('reset'), once('message'), once('key')];
  }

  /** The session is broken for good: the other side starts a new one, and sends the message again. */
  repairSession = (envelope: Envelope) => this.askForMessage(envelope, true);

  /** Nothing that this device has, or can still get, opens the message: its sender sends it to this device alone. */
  redelivery = (envelope: Envelope) => this.askForMessage(envelope, false);

  private async askForMessage({ id, conversationId, senderId, senderDeviceId }: Envelope, withReset: boolean) {
    if (!senderDeviceId) return;
    const session = JSON.stringify([conversationId, senderId, senderDeviceId]);
    const message = JSON.stringify([conversationId, senderId, senderDeviceId, id]);
    const asksForReset = withReset && (await this.resets.take(session));
    const asksForMessage = await this.redeliveries.take(message);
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
    if (!(await this.senderKeys.take(key))) return;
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
