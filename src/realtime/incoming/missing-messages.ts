import type { Channel } from 'phoenix';
import { getConversation } from '@/api/requests/conversations-api';
import { getE2EErrorCode } from '@/crypto/e2e-error';
import type { PendingGroupMessage } from '@/crypto/groups/pending-group-messages';
import { fetchUserDevices } from '@/crypto/keys/key-server';
import type { Device } from '@/crypto/sessions/device-address';
import { EarlyChanges } from '@/data/messages/early-changes';
import { EDIT, IS_BACK, MissingMessageStore, WAS_OUT } from '@/data/messages/missing-message-store';
import type { MissingMessage } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { withConversationChannel } from '@/line/topic-registry';
import { clock } from '@/platform/basics/clock';
import { groupBy } from '@/platform/basics/group-by';
import { log } from '@/platform/basics/log';
import { exclusively } from '@/platform/tabs/exclusively';
import { earlierMessages } from './earlier-messages';
import { type Envelope, isGroupEncryptedPayload, textOf } from './payload-shapes';

const SECOND = 1000;
const DAY = 86_400 * SECOND;
/** so long an author's device has for its answer before it is asked again; it may be away for weeks */
const PAUSES = [6, 20, 60, 300, 1800, 7200].map((seconds) => seconds * SECOND);
const AT_ONCE = 500;
/** so many requests without an answer, and others are asked as well, and the reader is told that something is missing */
const TOLD_AFTER = 2;
/** so many, which takes some minutes, and what was asked for comes late */
const LATE_AFTER = 4;
const LATE_MS = 600 * SECOND;

const editOf = (messageId: string) => messageId + EDIT;
/** Also after its author's device had said no, or while nobody was asked, since this one was off or one of both out of the conversation. */
const isLate = ({ tries, askAt, refusedBy }: MissingMessage) =>
  tries >= LATE_AFTER || askAt === null || refusedBy.includes(IS_BACK) || (tries > 0 && askAt + LATE_MS < clock.now());

type Asked = 'asked' | 'refused' | 'unanswered';
type Answer = { id: string; deviceId: string; outcome: Asked };

/**
 * The one place that knows which messages have arrived but can't be opened here. It outlives the app, and asks their authors' devices for
 * them, in growing pauses, until they are here or everybody who could have them has said no.
 */
export class MissingMessages {
  private readonly store: MissingMessageStore;
  /** what was done to messages that have yet to come */
  readonly early: EarlyChanges;
  private readonly noteEarlier: () => Promise<void>;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private watch: AbortController | undefined;
  private isAsking = false;
  private isWanted = false;
  /** when which device was asked for what, for as long as its answer may take */
  private readonly underWay = new Map<string, number>();

  constructor(private readonly device: OwnDevice) {
    this.store = new MissingMessageStore(device.instance);
    this.early = new EarlyChanges(device.instance);
    this.noteEarlier = earlierMessages(device, this.store);
  }

  /** Those of a conversation that can't be read here. */
  of = (conversationId: string) => this.store.of(conversationId);

  /** The same, with corrections that never come. */
  toTell = (conversationId: string) => this.store.toTell(conversationId);

  /** Asks while there is a connection, until the returned function is called. */
  follow(): () => void {
    void this.ask();
    void this.askBack();
    void this.noteEarlier();
    return () => {
      clearTimeout(this.timer);
      this.stopWatching();
    };
  }

  /** Asks for corrections as soon as an old copy of their message is here. */
  private async watchCopies() {
    if (!(await this.store.awaitsCopies())) return this.stopWatching();
    if (this.watch) return;
    this.watch = new AbortController();
    // Most changes bring no such copy: looking must cost next to nothing.
    const onChange = () => this.schedule().catch((failure) => log.warn('[E2E] Corrections of old copies wait:', failure));
    this.device.instance.powerSync.onChange({ onChange }, { tables: ['messages'], throttleMs: SECOND, signal: this.watch.signal });
  }

  private stopWatching() {
    this.watch?.abort();
    this.watch = undefined;
  }

  /**
   * Writes down messages that didn't open here, whose authors are asked to encrypt them once more for this device. Those that wait for the key
   * of their sender are asked for later, as they mostly open by themselves. Gives whether they could be written down.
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

  /**
   * Somebody has corrected a message, but the new text can't be opened: the message comes once more, with that. One that isn't here yet may
   * come as it was before, out of a backup.
   */
  async noteEdit({ id, conversationId, senderId, senderDeviceId = '' }: Envelope, editedAt: string | undefined) {
    const now = clock.now();
    const createdAt = new Date(Date.parse(editedAt ?? '') || now).toISOString();
    const asking = { refusedBy: [], tries: 0, askAt: now };
    const known = await this.store.get(editOf(id));
    // Who had nothing newer then may have it now.
    if (known && known.createdAt < createdAt) await this.store.drop(known.id);
    return this.keep([{ id: editOf(id), kind: 'edit', conversationId, senderId, senderDeviceId, createdAt, ...asking }]);
  }

  /** Missing messages of blocked authors, who could send them again with other words. */
  ofBlocked = (conversationId: string) => this.store.ofBlocked(conversationId, this.device.userId);

  /** The new text is here. Where the old one stood for a while the reader is told: its author could have changed their mind only now. */
  async endEdit(messageId: string, isAnswer = false) {
    const id = editOf(messageId);
    const awaited = isAnswer ? await this.store.get(id) : undefined;
    if (awaited?.kind === 'late') return;
    await (awaited && isLate(awaited) ? this.store.cameLate(id) : this.store.drop(id));
  }

  /** The same for a whole message: its author could have written it only now. */
  async cameLate(missing: MissingMessage) {
    if (isLate(missing)) await this.keep([{ ...missing, id: editOf(missing.id), kind: 'late', askAt: null }]);
  }

  /** The same for what waited for its sender's key. */
  async keyCame(opened: PendingGroupMessage[]) {
    const late = opened.filter(({ receivedAt }) => Date.parse(receivedAt) + LATE_MS < clock.now());
    const rows = late.map(
      ({ id, payload, conversationId, senderUserId: senderId, senderDeviceId, receivedAt: createdAt }): MissingMessage => {
        const messageId = textOf(payload ?? {}, 'messageId') ?? id;
        return {
          id: editOf(messageId),
          kind: 'late',
          conversationId,
          senderId,
          senderDeviceId,
          createdAt,
          refusedBy: [],
          tries: 0,
          askAt: null,
        };
      },
    );
    if (rows.length) await this.keep([...new Map(rows.map((row) => [row.id, row])).values()]);
  }

  /** Whether a device was asked for the message a moment ago: its answer begins a new session, also when nobody needs the text any more. */
  isUnderWay = (messageId: string) =>
    [...this.underWay].some(([request, at]) => request.startsWith(`${editOf(messageId)} `) && at + LATE_MS > clock.now());

  /** Those of the messages whose new text is awaited. */
  edited = async (messageIds: string[]): Promise<Set<string>> => {
    const awaited = await this.store.among(messageIds.map(editOf));
    return new Set(awaited.flatMap(({ id, kind }) => (kind === 'edit' ? id.slice(0, -EDIT.length) : [])));
  };

  /** Those of the messages that are written down. */
  among = async (messageIds: string[]) => new Map((await this.store.among(messageIds)).map((row) => [row.id, row]));

  /** The person has agreed to somebody's device: what it has brought in vain is asked for once more. */
  async askAnew() {
    await this.store.askAnew(clock.now());
    void this.ask();
  }

  /** Somebody may be back in a conversation, be it the person: what couldn't be asked for meanwhile comes late. */
  async askBack() {
    try {
      for (const place of await this.store.shut()) {
        // Their rows may come a moment later, as they do to the others: so the server is asked, and they are given some time.
        const { participants = [] } = await getConversation(place.conversationId).catch(() => ({ participants: [] }));
        if (!participants.some(({ userId, status }) => userId === place.senderId && status === 'active')) continue;
        await this.store.letIn(place, clock.now() + (PAUSES[0] as number));
        void this.ask();
      }
    } catch (failure) {
      log.warn('[E2E] What is missing from before is asked for later:', failure);
    }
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

  get = (id: string) => this.store.get(id);

  /** What was missing may be here, as when a whole history has come, or be deleted: nobody waits for it any more. */
  forgetArrived = () => this.store.forgetArrived().catch((failure) => log.warn('[E2E] What is here now still counts as missing:', failure));

  /** A device of the author, or another one of the reader, has nothing to give under this id. */
  async refused({ id, senderId, senderDeviceId }: Envelope) {
    const missing = (await this.store.get(id)) ?? (await this.store.get(editOf(id)));
    if (!missing || missing.kind === 'late' || ![missing.senderId, this.device.userId].includes(senderId)) return;
    if (!senderDeviceId || missing.refusedBy.includes(senderDeviceId)) return;
    await this.store.change(missing.id, { refusedBy: [...missing.refusedBy, senderDeviceId], askAt: clock.now() });
    void this.ask();
  }

  /** Runs once more when rows were added during a run, which may have missed them. */
  private ask = async () => {
    this.isWanted = true;
    if (this.isAsking) return;
    this.isAsking = true;
    while (this.isWanted) {
      this.isWanted = false;
      await this.askOnce();
    }
    this.isAsking = false;
  };

  private async askOnce() {
    clearTimeout(this.timer);
    try {
      // The tabs of a browser take turns: whoever comes second finds that it was asked for.
      if (this.device.socket()) await exclusively(`missing:${this.device.deviceId}`, this.askForAll);
      await this.schedule();
    } catch (failure) {
      log.error('[E2E] Failed to ask for what is missing:', failure);
    }
  }

  private async schedule() {
    const next = await this.store.next();
    clearTimeout(this.timer);
    if (!this.device.socket()) return;
    await this.watchCopies();
    if (next === null) return;
    this.timer = setTimeout(this.ask, Math.min(DAY, Math.max(0, next - clock.now())));
  }

  private askForAll = async () => {
    await this.store.forgetArrived();
    const due = await this.store.due(clock.now(), AT_ONCE);
    const lists = new Map<string, ReturnType<typeof fetchUserDevices>>();
    const devicesOf = (userId: string) => {
      const list = lists.get(userId) ?? fetchUserDevices(userId);
      lists.set(userId, list);
      return list;
    };
    const earliest = clock.now() - (PAUSES[0] as number);
    for (const [request, at] of this.underWay) if (at <= earliest) this.underWay.delete(request);
    const byDevice = new Map<string, MissingMessage[]>();
    for (const missing of due) {
      const devices = await this.whomToAsk(missing, devicesOf);
      // One of several devices has refused: those that still have the request aren't asked twice.
      const silent = devices.filter(({ deviceId }) => !this.underWay.has(`${missing.id} ${deviceId}`));
      if (devices.length && !silent.length) await this.store.change(missing.id, { askAt: clock.now() + (PAUSES[0] as number) });
      for (const { userId, deviceId } of silent) {
        const key = JSON.stringify([missing.conversationId, userId, deviceId]);
        byDevice.set(key, [...(byDevice.get(key) ?? []), missing]);
        this.underWay.set(`${missing.id} ${deviceId}`, clock.now());
      }
    }
    const heard = await Promise.all(
      [...byDevice].map(async ([key, missing]) => {
        const [conversationId, userId, deviceId] = JSON.parse(key);
        const outcomes = await this.askDevice(conversationId, { userId, deviceId }, missing);
        return missing.map(({ id }, at): Answer => ({ id, deviceId, outcome: outcomes?.[at] ?? 'unanswered' }));
      }),
    );
    const answersTo = groupBy(heard.flat(), ({ id }) => id);
    for (const missing of due) await this.asked(missing, answersTo(missing.id));
  };

  /**
   * The device that wrote it. When that one has nothing, or is silent, then whoever else may hold it: the author's other devices and, for a
   * device that has just signed in, the reader's own. Nobody when nobody is left, or nobody knows just now.
   */
  private async whomToAsk(missing: MissingMessage, devicesOf: typeof fetchUserDevices): Promise<Device[]> {
    const { senderId, senderDeviceId, refusedBy, kind, tries } = missing;
    // Written here before the person signed out: only another device of theirs can still have it.
    const isGone = refusedBy.includes(senderDeviceId) || this.device.isItself(senderId, senderDeviceId);
    const writer = senderDeviceId && !isGone ? [{ userId: senderId, deviceId: senderDeviceId }] : [];
    // Only its owner can send a sender key.
    if (writer.length && (tries < TOLD_AFTER || kind === 'key')) return writer;
    const readers = kind === 'key' || kind === 'edit' ? [] : [this.device.userId];
    try {
      const left: Device[] = [];
      for (const userId of new Set([senderId, ...readers]))
        for (const { deviceId } of await devicesOf(userId))
          if (!refusedBy.includes(deviceId) && !this.device.isItself(userId, deviceId)) left.push({ userId, deviceId });
      if (left.length) return left;
      if (writer.length) return writer;
      log.warn(`[E2E] Nobody has ${missing.id} any more`);
      await (refusedBy.includes(WAS_OUT) ? this.store.shutOut(missing.id) : this.store.change(missing.id, { askAt: null }));
    } catch (failure) {
      log.warn(`[E2E] Who else may have ${missing.id} is unknown:`, failure);
      if (writer.length) return writer;
      await this.store.change(missing.id, { askAt: clock.now() + (PAUSES[0] as number) });
    }
    return [];
  }

  private async askDevice(conversationId: string, { userId, deviceId }: Device, missing: MissingMessage[]) {
    const { distribution } = this.device.groups;
    const socket = this.device.socket();
    const whom = `${userId}:${deviceId} in conversation ${conversationId}`;
    const ask = async (channel: Channel) => {
      const isNew = missing.some(({ kind, tries }) => kind === 'direct' && !tries);
      // All leave together: they come back in the order in which they are asked for.
      const reset = isNew && this.outcome(distribution.requestDirectSessionReset(conversationId, userId, deviceId, channel));
      const requests = missing.map(({ id, kind }) =>
        this.outcome(
          kind === 'key'
            ? distribution.requestSenderKey(conversationId, userId, deviceId, channel)
            : distribution.requestMessageRedelivery(
                conversationId,
                userId,
                deviceId,
                kind === 'edit' ? id.slice(0, -EDIT.length) : id,
                channel,
              ),
        ),
      );
      await reset;
      if (isNew) log.warn(`[E2E] Requested direct session reset for ${whom}`);
      const [first, ...others] = missing.filter(({ kind }) => kind !== 'key');
      if (first)
        log.warn(`[E2E] Requested message redelivery for ${others.length ? `${others.length + 1} messages` : first.id} from ${whom}`);
      return Promise.all(requests);
    };
    if (!socket) return undefined;
    return withConversationChannel(socket, conversationId, ({ channel }) => ask(channel)).catch((failure) => {
      log.warn('[E2E] Failed to request session reset/redelivery:', whom, failure);
    });
  }

  private outcome = (request: Promise<unknown>): Promise<Asked> =>
    request.then(
      () => 'asked',
      (failure) => (getE2EErrorCode(failure) === 'SERVER_NOT_PARTICIPANT' ? 'refused' : 'unanswered'),
    );

  private async asked({ id, refusedBy: before }: MissingMessage, answers: readonly Answer[]) {
    const current = answers.length ? await this.store.get(id) : undefined;
    if (!current) return;
    const { refusedBy, tries, askAt } = current;
    const refused = answers.flatMap(({ outcome, deviceId }) => (outcome === 'refused' ? deviceId : []));
    const isAsked = answers.some(({ outcome }) => outcome === 'asked');
    // A refusal may have come in meanwhile.
    const isAnswered = refused.length === answers.length || refusedBy.length > before.length;
    await this.store.change(id, {
      askAt: askAt === null ? null : clock.now() + (isAnswered ? 0 : (PAUSES[isAsked ? tries : 0] ?? DAY)),
      refusedBy: [...refusedBy, ...refused, ...(refused.length ? [WAS_OUT] : [])],
      tries: tries + Number(isAsked),
    });
  }
}

export const isToldOf = ({ kind, tries, askAt }: MissingMessage) =>
  kind !== 'key' && (askAt === null || (kind !== 'edit' && tries >= TOLD_AFTER));
