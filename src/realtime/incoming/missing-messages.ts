import type { Channel } from 'phoenix';
import { getE2EErrorCode } from '@/crypto/e2e-error';
import { fetchUserDevices } from '@/crypto/keys/key-server';
import { MissingMessageStore } from '@/data/messages/missing-message-store';
import type { MissingMessage } from '@/data/schema/messages';
import { exclusively } from '@/platform/app/exclusively';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { conversationTopic, withTopic } from '../line/topic-registry';
import type { OwnDevice } from '../own-device';
import { type Envelope, isGroupEncryptedPayload } from './payload-shapes';

const SECOND = 1000;
const DAY = 86_400 * SECOND;
/** so long an author's device has for its answer before it is asked again; it may be away for weeks */
const PAUSES = [6, 20, 60, 300, 1800, 7200].map((seconds) => seconds * SECOND);
const AT_ONCE = 500;
/** so many requests without an answer, and the reader is told that something is missing */
const TOLD_AFTER = 2;

type Asked = 'asked' | 'refused' | 'unanswered';

/**
 * The one place that knows which messages have arrived but can't be opened here. It outlives the app, and asks their authors' devices for
 * them, in growing pauses, until they are here or everybody who could have them has said no.
 */
export class MissingMessages {
  private readonly store: MissingMessageStore;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** told when the person may have to be told something else of a conversation */
  onChange: (conversationId: string) => void = () => {};

  constructor(private readonly device: OwnDevice) {
    this.store = new MissingMessageStore(device.instance);
  }

  /** Those of a conversation that can't be read here. */
  of = (conversationId: string) => this.store.of(conversationId);

  /** Asks while there is a connection, until the returned function is called. */
  follow(): () => void {
    void this.ask();
    return () => clearTimeout(this.timer);
  }

  /**
   * Whoever wrote them sends them to this device alone. Those that wait for the key of their sender mostly open without that. Gives whether
   * they could be written down.
   */
  note(envelopes: Envelope[], isWaiting = false) {
    const askAt = clock.now() + (isWaiting ? (PAUSES[0] as number) : 0);
    return this.keep(
      envelopes.map((envelope) => {
        const { id, conversationId, senderId, senderDeviceId = '', createdAt } = envelope;
        const kind = isGroupEncryptedPayload(envelope) ? 'group' : 'direct';
        const date = new Date(Date.parse(String(createdAt)) || clock.now()).toISOString();
        return { id, kind, conversationId, senderId, senderDeviceId, createdAt: date, refusedBy: [], tries: 0, askAt };
      }),
    );
  }

  /** Many messages may wait for the same key: it is asked for as long as one does. */
  async noteKey(conversationId: string, senderId: string, senderDeviceId: string) {
    const id = JSON.stringify([conversationId, senderId, senderDeviceId]);
    const now = clock.now();
    const createdAt = new Date(now).toISOString();
    await this.keep([{ id, kind: 'key', conversationId, senderId, senderDeviceId, createdAt, refusedBy: [], tries: 0, askAt: now }]);
  }

  private async keep(missing: MissingMessage[]): Promise<boolean> {
    try {
      await this.store.keep(missing);
      void this.ask();
      return true;
    } catch (failure) {
      log.error('[E2E] What is missing could not be written down:', failure);
      return false;
    }
  }

  /** A device of the author has nothing to give under this id. */
  async refused({ id, senderId, senderDeviceId }: Envelope) {
    const missing = await this.store.get(id);
    if (missing?.senderId !== senderId || !senderDeviceId || missing.refusedBy.includes(senderDeviceId)) return;
    await this.store.change(missing.id, { refusedBy: [...missing.refusedBy, senderDeviceId], askAt: clock.now() });
    void this.ask();
  }

  private ask = singleFlight(async () => {
    clearTimeout(this.timer);
    try {
      // The tabs of a browser take turns: whoever comes second finds that it was asked for.
      if (this.device.socket()) await exclusively(`missing:${this.device.deviceId}`, this.askForAll);
      await this.schedule();
    } catch (failure) {
      log.error('[E2E] Failed to ask for what is missing:', failure);
    }
  });

  private async schedule() {
    const next = await this.store.next();
    clearTimeout(this.timer);
    if (next === null || !this.device.socket()) return;
    this.timer = setTimeout(this.ask, Math.min(DAY, Math.max(0, next - clock.now())));
  }

  private askForAll = async () => {
    for (const conversationId of await this.store.forgetArrived()) this.onChange(conversationId);
    const due = await this.store.due(clock.now(), AT_ONCE);
    const byDevice = new Map<string, MissingMessage[]>();
    for (const missing of due) {
      const to = await this.whomToAsk(missing);
      if (!to) continue;
      const key = JSON.stringify([missing.conversationId, missing.senderId, to]);
      byDevice.set(key, [...(byDevice.get(key) ?? []), missing]);
    }
    await Promise.all([...byDevice].map(([key, missing]) => this.askDevice(JSON.parse(key)[2], missing)));
  };

  /** The device that wrote it, or else another one of its author. Nothing when nobody is left, or nobody knows just now. */
  private async whomToAsk(missing: MissingMessage): Promise<string | undefined> {
    const { senderId, senderDeviceId, refusedBy, conversationId } = missing;
    if (senderDeviceId && !refusedBy.includes(senderDeviceId)) return senderDeviceId;
    try {
      const others = (await fetchUserDevices(senderId)).map(({ deviceId }) => deviceId);
      const next = others.find((id) => !refusedBy.includes(id) && !this.device.isItself(senderId, id));
      if (next) return next;
      log.warn(`[E2E] Nobody has ${missing.id} any more`);
      await this.store.change(missing.id, { askAt: null });
      this.onChange(conversationId);
    } catch (failure) {
      log.warn(`[E2E] Who else may have ${missing.id} is unknown:`, failure);
      await this.store.change(missing.id, { askAt: clock.now() + (PAUSES[0] as number) });
    }
    return undefined;
  }

  private async askDevice(deviceId: string, missing: MissingMessage[]) {
    const [{ conversationId, senderId }] = missing as [MissingMessage];
    const { distribution } = this.device.groups;
    const socket = this.device.socket();
    const whom = `${senderId}:${deviceId} in conversation ${conversationId}`;
    const ask = async (channel: Channel) => {
      const isNew = missing.some(({ kind, tries }) => kind === 'direct' && !tries);
      // All leave together: they come back in the order in which they are asked for.
      const reset = isNew && this.outcome(distribution.requestDirectSessionReset(conversationId, senderId, deviceId, channel));
      const requests = missing.map(({ id, kind }) =>
        this.outcome(
          kind === 'key'
            ? distribution.requestSenderKey(conversationId, senderId, deviceId, channel)
            : distribution.requestMessageRedelivery(conversationId, senderId, deviceId, id, channel),
        ),
      );
      await reset;
      log.warn(`[E2E] Requested ${missing.length} missing messages from ${whom}`);
      return Promise.all(requests);
    };
    const outcomes = socket
      ? await withTopic(socket, conversationTopic(conversationId), ({ channel }) => ask(channel)).catch((failure) => {
          log.warn(`[E2E] Failed to reach ${whom}:`, failure);
        })
      : undefined;
    for (const [at, one] of missing.entries()) await this.asked(one, deviceId, outcomes?.[at] ?? 'unanswered');
    if (missing.some(({ tries }) => tries + 1 === TOLD_AFTER)) this.onChange(conversationId);
  }

  private outcome = (request: Promise<unknown>): Promise<Asked> =>
    request.then(
      () => 'asked',
      (failure) => (getE2EErrorCode(failure) === 'SERVER_NOT_PARTICIPANT' ? 'refused' : 'unanswered'),
    );

  private asked(missing: MissingMessage, deviceId: string, outcome: Asked) {
    const { refusedBy, tries } = missing;
    if (outcome === 'refused') return this.store.change(missing.id, { refusedBy: [...refusedBy, deviceId], askAt: clock.now() });
    const pause = PAUSES[outcome === 'asked' ? tries : 0] ?? DAY;
    return this.store.change(missing.id, { askAt: clock.now() + pause, ...(outcome === 'asked' && { tries: tries + 1 }) });
  }
}

export const isToldOf = ({ kind, tries, askAt }: MissingMessage) => kind !== 'key' && (askAt === null || tries >= TOLD_AFTER);
