import { createStore } from 'zustand/vanilla';
import type { PageEnd } from '@/data/page-end';
import type { OwnDevice } from '@/device/own-device';
import type { Reply } from '@/line/ask';
import { refusalText, type Topic } from '@/line/topic-registry';
import { stayInUse } from '@/platform/app/in-use';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock, wait } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { claim } from '@/platform/tabs/claim';
import { type DeviceSyncState, NO_SYNC } from '../channels';
import type { Incoming } from '../incoming/incoming';
import { normalizeIncomingMessage } from '../incoming/payload-shapes';
import { HistoryIntake } from './history-intake';
import { inGroups, NOT_SENT, PATIENCE_MS, pageEndOf } from './history-publisher';

/** so many batches are stored together when several wait */
const TOGETHER = 4;
/** A device that stores more slowly than the other one sends has it stop, and goes on from there. */
const MOST_WAITING = 40;
/** longer than the server waits for the other device */
const SILENCE_MS = 20_000;
/** The first time its person has to agree. */
const CONSENT_MS = 65_000;
const PAUSE_MS = 2000;
const UNFINISHED = '@mivra_unfinished_history_';
/** what the server answers to the device's own wish to store first */
const STORING = 'Waiting for the other device to store';

type Counts = Pick<DeviceSyncState, 'totalMessages' | 'unreadable' | 'batches'>;

type Transfer = {
  source: string;
  /** the last message that is stored here */
  place: PageEnd | null;
  /** false until the first batch of what was asked for last: others are left over from before */
  hasBegun: boolean;
  waiting: unknown[][];
  heardAt: number;
  timer?: ReturnType<typeof setTimeout>;
  isAsking: boolean;
  storing?: Promise<void>;
  intake: HistoryIntake;
  /** told once more of it is stored, or at the end */
  followers: (() => void)[];
  /** lets the device rest again when the person has turned to something else */
  release(): void;
};

// The messages received so far are cleared too, so an unfinished transfer starts from the beginning.
onClearPersonalData('unfinished history', () => keyValue.removeAll(UNFINISHED));

/** Takes in the messages of another one of the person's devices. */
export class HistoryReceiver {
  readonly state = createStore<DeviceSyncState>(() => NO_SYNC);
  private topic: Topic | undefined;
  private transfer: Transfer | undefined;
  /** where an unfinished one can go on, also when the app has ended meanwhile */
  private readonly unfinished: string;

  constructor(
    private readonly device: OwnDevice,
    private readonly incoming: Incoming,
  ) {
    this.unfinished = `${UNFINISHED}${device.userId}`;
  }

  follow(topic: Topic) {
    this.topic = topic;
    topic.on('sync_data_batch', (payload) => this.take(payload));
    topic.on('sync_completed', () => this.complete());
    topic.on('sync_cancelled', (payload) => this.cancelled(isRecord(payload) ? String(payload.reason ?? '') : ''));
    topic.onJoin(({ status }) => {
      if (status !== 'ok') return;
      if (this.transfer) void this.carryOn(this.transfer, 'The connection was lost');
      else void this.takeUp();
    });
  }

  /** The app has ended in the middle of a transfer, which nobody has called off. */
  private async takeUp() {
    const kept = await this.readUnfinished();
    if (kept?.isRunning !== true || typeof kept.source !== 'string' || !(await this.reached(kept.source))) return;
    const reply = await this.topic?.push('get_online_devices');
    const online = isRecord(reply?.response) ? reply.response.online_devices : undefined;
    if (!Array.isArray(online) || !online.includes(kept.source)) return;
    // One tab alone resumes the transfer.
    if (await claim(`${this.unfinished}:take-up`, PAUSE_MS)) await this.request(kept.source, false);
  }

  private async readUnfinished(): Promise<Record<string, unknown> | undefined> {
    const kept: unknown = JSON.parse((await keyValue.read(this.unfinished)) ?? 'null');
    return isRecord(kept) ? kept : undefined;
  }

  private keepUnfinished = ({ source, place }: Transfer, isRunning: boolean) => {
    const { totalMessages, unreadable, batches } = this.state.getState();
    return keyValue.write(this.unfinished, JSON.stringify({ source, place, isRunning, totalMessages, unreadable, batches }));
  };

  private show = (changes: Partial<DeviceSyncState>) => this.state.setState(changes);

  /** The other device has said how many messages it has left. */
  private expect = (total: number) => {
    const { totalMessages, unreadable } = this.state.getState();
    this.show({ expectedMessages: totalMessages + unreadable + total });
  };

  /** A transfer that the app started by itself fails silently: another tab may be running it. */
  async request(source: string, isAsked = true) {
    if (!this.topic) return log.warn('Cannot request complete sync - channel not connected');
    if (this.transfer) return;
    const transfer: Transfer = {
      source,
      place: null,
      hasBegun: false,
      waiting: [],
      heardAt: clock.now(),
      isAsking: false,
      intake: new HistoryIntake(this.device, this.incoming, source, this.expect),
      followers: [],
      release: stayInUse(),
    };
    this.transfer = transfer;
    this.state.setState({ ...NO_SYNC, isRequestingSync: true, sourceDeviceId: source }, true);
    void this.device.encryption.getDeviceNumber(source).then(
      (number) => this.transfer === transfer && number && this.show({ number: inGroups(number.digits) }),
      (failure) => log.warn('The number of that device is unknown:', failure),
    );
    const reached = await this.reached(source);
    if (reached && this.transfer === transfer) {
      const { place, totalMessages, unreadable, batches } = reached;
      transfer.place = place;
      this.show({ totalMessages, unreadable, batches });
    }
    const reply = await this.ask(transfer);
    if (this.transfer !== transfer) return;
    this.watch(transfer);
    if (reply.status === 'ok' || transfer.hasBegun) return this.show({ isRequestingSync: false });
    log.error('❌ Failed to request complete sync:', reply.response);
    this.end(transfer, refusalText(reply.response) ?? 'Failed to request complete sync', isAsked);
  }

  /** Whoever has emptied the device meanwhile starts from the beginning. */
  private async reached(source: string): Promise<(Counts & { place: PageEnd }) | null> {
    const kept = await this.readUnfinished();
    const place = kept?.source === source ? pageEndOf(kept.place) : null;
    if (!place || !(await this.device.messages.getMessage(place.id))) return null;
    const count = (name: keyof Counts) => Number(kept?.[name]) || 0;
    return { place, totalMessages: count('totalMessages'), unreadable: count('unreadable'), batches: count('batches') };
  }

  cancel(reason: string) {
    if (!this.topic) return log.warn('Cannot cancel sync - channel not connected');
    if (this.transfer) this.end(this.transfer, `Sync cancelled: ${reason}`);
    void this.tellEnd(reason);
  }

  private async tellEnd(reason: string) {
    const reply = await this.topic?.push('cancel_sync', { reason });
    if (reply?.status === 'error') log.error('❌ Failed to cancel sync:', reply.response);
  }

  private ask({ source, place }: Transfer): Promise<Reply> {
    const after = place && { after: { created_at: place.createdAt, id: place.id } };
    const request = { target_device_id: source, sealed: true, ...after };
    return this.topic?.push('request_complete_sync', request) ?? Promise.resolve({ status: 'timeout' });
  }

  /** Ends once more of the history is stored, or the transfer is over. Gives nothing when no history is coming in. */
  moreStored = (): Promise<void> | undefined => {
    const { transfer } = this;
    return transfer && new Promise((done) => transfer.followers.push(done));
  };

  private tell({ followers }: Transfer) {
    for (const follow of followers.splice(0)) follow();
  }

  /** The transfer is over, with a sentence when it failed. */
  private end(transfer: Transfer, error: string | null, isNews = true) {
    clearTimeout(transfer.timer);
    transfer.release();
    this.transfer = undefined;
    this.tell(transfer);
    if (!isNews) return this.show(NO_SYNC);
    if (error === null) void keyValue.remove(this.unfinished);
    else if (transfer.place) void this.keepUnfinished(transfer, false);
    this.show({ isSyncing: false, isRequestingSync: false, isInterrupted: false, error });
  }

  private watch(transfer: Transfer) {
    clearTimeout(transfer.timer);
    const patience = transfer.hasBegun || transfer.place ? SILENCE_MS : CONSENT_MS;
    transfer.timer = setTimeout(() => this.carryOn(transfer, 'The other device sent nothing'), patience);
  }

  private take(payload: unknown) {
    const { transfer } = this;
    if (!transfer || !isRecord(payload) || !Array.isArray(payload.messages)) return;
    if (payload.isFirstBatch === true) transfer.hasBegun = true;
    if (!transfer.hasBegun) return;
    transfer.heardAt = clock.now();
    this.watch(transfer);
    const { isSyncing, isInterrupted } = this.state.getState();
    if (!isSyncing || isInterrupted) this.show({ isSyncing: true, isRequestingSync: false, isInterrupted: false });
    transfer.waiting.push(payload.messages);
    // The server's answer to this makes it go on once all that came is stored.
    if (transfer.waiting.length === MOST_WAITING) void this.tellEnd(STORING);
    transfer.storing ??= this.storeAll(transfer).finally(() => {
      transfer.storing = undefined;
    });
  }

  private async storeAll(transfer: Transfer) {
    while (this.transfer === transfer && transfer.waiting.length) {
      const batches = transfer.waiting.splice(0, TOGETHER);
      try {
        const entries = batches.flat();
        const unreadable = await transfer.intake.store(entries);
        if (this.transfer !== transfer) return;
        if (entries.length && unreadable === entries.length) log.warn('⚠️ No device sync messages were processed successfully');
        transfer.place = pageEndOf(normalizeIncomingMessage(entries.at(-1))) ?? transfer.place;
        const state = this.state.getState();
        // Together with the place: whoever calls it off now goes on from both.
        this.show({
          totalMessages: state.totalMessages + entries.length - unreadable,
          unreadable: state.unreadable + unreadable,
          batches: state.batches + batches.length,
        });
        await this.keepUnfinished(transfer, true);
        this.tell(transfer);
      } catch (failure) {
        log.error('❌ Failed to persist device sync batch:', failure);
        // Ends the transfer, since going on would leave a gap that is never filled.
        if (this.transfer !== transfer) return;
        this.end(transfer, failure instanceof Error ? failure.message : 'Failed to sync messages');
        void this.tellEnd('The messages can’t be stored');
      }
    }
  }

  private async complete() {
    const { transfer } = this;
    if (!transfer?.hasBegun) return;
    clearTimeout(transfer.timer);
    await transfer.storing;
    if (this.transfer !== transfer) return;
    this.end(transfer, null);
    this.show({ isComplete: true });
  }

  private async cancelled(reason: string) {
    if (this.transfer && reason === NOT_SENT) return this.end(this.transfer, reason);
    if (this.transfer) await this.carryOn(this.transfer, reason);
  }

  /** Whatever broke, the rest is asked for from where it stopped, for as long as there is hope. */
  private async carryOn(transfer: Transfer, reason: string) {
    if (transfer.isAsking || this.transfer !== transfer) return;
    transfer.isAsking = true;
    clearTimeout(transfer.timer);
    transfer.hasBegun = false;
    if (reason !== STORING) this.show({ isInterrupted: true });
    await transfer.storing;
    while (this.transfer === transfer && !transfer.hasBegun) {
      if (clock.now() - transfer.heardAt > PATIENCE_MS) return this.end(transfer, `Sync cancelled: ${reason}`);
      const { status } = await this.ask(transfer);
      if (status === 'ok') break;
      await wait(PAUSE_MS);
    }
    transfer.isAsking = false;
    if (this.transfer === transfer) this.watch(transfer);
  }
}
