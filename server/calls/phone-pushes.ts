import type { Store } from '../store/store';

/** What the phones' makers are to deliver: Google to Android phones, Apple to iPhones that are called. */
export type Push = { token: string; platform: 'android' | 'ios'; priority: 'high'; data: Record<string, unknown> };
export type SendPush = (push: Push) => void;

/** Reaches the phones that sleep. */
export class PhonePushes {
  constructor(
    private readonly store: Store,
    private readonly send: SendPush,
  ) {}

  ring(userId: string, call: Record<string, unknown>) {
    this.tell(userId, { type: 'voip_call', ...call, hasVideo: call.callType === 'video' });
  }

  /** An iPhone has to ring for each push of a call, so it hears of the end over its own line. */
  quiet(userId: string, callId: string, exceptDevice?: string) {
    this.tell(userId, { type: 'voip_call_cancelled', callId }, ({ id, platform }) => platform === 'android' && id !== exceptDevice);
  }

  private tell(userId: string, data: Push['data'], isFor: (phone: { id: string; platform: string }) => boolean = () => true) {
    const phones = this.store.all<{ id: string; token: string; platform: Push['platform'] }>(
      'SELECT device_id AS id, voip_token AS token, voip_platform AS platform FROM devices WHERE user_id = ? AND voip_token IS NOT NULL',
      userId,
    );
    // Android wakes an app only for what is urgent.
    for (const phone of phones) if (isFor(phone)) this.send({ token: phone.token, platform: phone.platform, priority: 'high', data });
  }
}
