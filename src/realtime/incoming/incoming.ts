import { createStore } from 'zustand/vanilla';
import type { ChatMessage } from '@/chat/chat-message';
import type { PendingGroupMessage } from '@/crypto/groups/pending-group-messages';
import { isEncryptedPayload } from '@/crypto/payload-codec';
import { awaitCircle } from '@/data/conversations/friend';
import { isRowOfItsOwn } from '@/data/messages/missing-message-store';
import type { OwnDevice } from '@/device/own-device';
import { growingPause, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { isId } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { workQueue } from '@/platform/basics/work-queue';
import { Intake } from './intake';
import { applyUpdate } from './message-updates';
import { MissingMessages } from './missing-messages';
import { IncomingOpener, isClear, type Outcome } from './open-incoming';
import { type Envelope, normalizeIncomingMessage, textOf } from './payload-shapes';
import { Speakers, type Whereabouts } from './speakers';

type Show = (messages: ChatMessage[]) => void;
/** so many messages are shown at a time */
const SLICE = 50;
/** so long later the database may be open again, or have room for what couldn't be stored */
const AGAIN_MS = 2000;

/**
 * The one way in for what others write, wherever it arrives: opened, cleaned, stored with the key that opened it, and only then shown. Within a conversation one
 * thing follows the other, so that an edit finds its message and a message that comes twice is opened once.
 */
export class Incoming {
  readonly missing: MissingMessages;
  readonly opener: IncomingOpener;
  private readonly speakers: Speakers;
  /**
   * Whether what arrives finds no room. The server takes what it has handed over for stored soon after, so a full device leaves its own topic
   * until there is room, and is then given all that it couldn't store.
   */
  readonly isFull = createStore(() => false);
  private readonly waiting = new Map<string, unknown[]>();
  /** the conversations in which words came before anybody knows whose they may be, until they have been taken in */
  private readonly early = new Map<string, Promise<unknown>>();
  private readonly earlyInTurn = workQueue();
  /** While a whole history comes in, ends whenever more of it is stored. */
  moreHistory: () => Promise<unknown> | undefined = () => undefined;

  constructor(private readonly device: OwnDevice) {
    this.missing = new MissingMessages(device);
    this.opener = new IncomingOpener(device, this.missing);
    this.speakers = new Speakers(device, this.missing);
  }

  /** Of several tabs whoever comes second finds the messages of the first. */
  private inTurn = <Result>(conversationId: string, task: () => Promise<Result>) => this.device.inOrder(conversationId, task);

  /** Gives what could be read and is stored now, the known messages included. */
  receive = (payloads: unknown[], conversationId: string, show: Show = () => {}): Promise<ChatMessage[]> =>
    this.inTurn(conversationId, async () => (await this.takeInBatch(payloads, conversationId, show)).messages);

  /** For messages that come one by one: those that gather while others are being opened are handled, and shown, together. */
  async gather(payload: unknown, conversationId: string, show: Show) {
    const waiting = this.waiting.get(conversationId) ?? [];
    this.waiting.set(conversationId, waiting);
    // The first caller takes in the whole queue; later ones only add to it.
    if (waiting.push(payload) > 1) return;
    await this.inTurn(conversationId, async () => {
      for (let next = waiting.splice(0, SLICE); next.length; next = waiting.splice(0, SLICE))
        await this.takeInBatch(next, conversationId, show).catch((failure) =>
          log.error('❌ Failed to persist realtime synced message:', failure),
        );
    });
  }

  /** Tries again what waited for the key of its sender. */
  replayPendingGroupMessages(conversationId: string, senderUserId: string, senderDeviceId: string, show: Show): Promise<void> {
    const { pendingGroupMessages } = this.device;
    const isEdit = ({ payload }: PendingGroupMessage) => payload?.action === 'edit';
    return this.inTurn(conversationId, async () => {
      const pending = await pendingGroupMessages.listForSender(conversationId, senderUserId, senderDeviceId);
      const texts = pending.filter((entry) => !isEdit(entry));
      const { waiting, fresh } = await this.takeInBatch(
        texts.map(({ payload }) => ({ ...payload, senderDeviceId: textOf(payload ?? {}, 'senderDeviceId') ?? senderDeviceId })),
        conversationId,
        show,
      );
      const done = texts.filter(({ id }) => !waiting.has(id));
      const opened = texts.filter(({ id }) => fresh.has(id));
      for (const edit of pending.filter(isEdit)) {
        const text = async () => (await this.device.messages.getMessage(textOf(edit.payload ?? {}, 'messageId') ?? ''))?.content;
        const before = await text();
        if ((await applyUpdate({ ...edit.payload, conversationId }, this.device, this.opener)) === 'done') done.push(edit);
        if ((await text()) !== before) opened.push(edit);
      }
      await this.missing.keyCame(opened);
      await pendingGroupMessages.deleteByIds(done.map(({ id }) => id));
    });
  }

  /** Runs a change once everything that came before it in the conversation has been handled. */
  after = <Result>(conversationId: string, change: () => Promise<Result>) => this.inTurn(conversationId, change);

  /** Gives the messages that can be read, those that are new, and the ids of those that may be read soon. */
  private async takeInBatch(payloads: unknown[], conversationId: string, show: Show) {
    const envelopes = new Map<string, Envelope>();
    for (const payload of payloads) {
      const envelope = asEnvelope(payload, conversationId);
      if (envelope && isRefusal(envelope))
        this.missing.refused(envelope).catch((failure) => log.warn('[E2E] Whoever has nothing to give is asked once more:', failure));
      else if (envelope) envelopes.set(envelope.id, envelope);
    }
    const all = [...envelopes.values()];

    const found = await Promise.all([this.known(all, conversationId), this.speakers.of(conversationId)]).catch((failure) =>
      log.error('[Messages] What arrives waits, as nobody can say what is stored:', failure),
    );
    if (!found) {
      void this.postpone(all, conversationId, show);
      return { messages: [], waiting: new Set(envelopes.keys()), fresh: new Map<string, ChatMessage>() };
    }
    const [known, hear] = found;
    const unseen = all.filter(({ id }) => !known.has(id)).map((envelope) => ({ envelope, place: hear(envelope) }));
    const placed = (wanted: Whereabouts) => unseen.flatMap(({ envelope, place }) => (place === wanted ? envelope : []));
    const early = placed('unknown');
    await this.takeCorrections(all.filter((envelope) => known.get(envelope.id) && hear(envelope) === 'here'));
    if (early.length) this.awaitCircle(early, conversationId, show);

    const { read, fresh, waiting } = await this.open(placed('here'), conversationId, show);
    this.speakers.noteHeard(read.filter((envelope) => !isClear(envelope) && envelope.senderId !== this.device.userId));
    await this.speakers
      .noteCircle(conversationId, read)
      .catch((failure) => log.warn('[E2E] Who belongs there could not be remembered:', failure));

    const messages = [...envelopes.keys()].flatMap((id) => fresh.get(id) ?? known.get(id) ?? []);
    this.device.noteArrivals([...fresh.keys()]);
    show(messages);
    this.tellOf(fresh, conversationId);
    return { messages, waiting: new Set([...waiting, ...early].map(({ id }) => id)), fresh };
  }

  /** Opens and stores what is new here. What can't be read yet is written down as missing; where that fails too, it is taken in once more. */
  private async open(unknown: Envelope[], conversationId: string, show: Show) {
    const intake = new Intake(this.device);
    const outcomes = await this.opener.messages(unknown, intake.take);
    // Opened but not stored: the transaction was rolled back, so the keys are still there for another try.
    const unstored = unknown.filter(({ id }, at) => outcomes[at] !== 'read' && intake.has(id));
    const having = (outcome: Outcome) => unknown.filter((envelope, at) => outcomes[at] === outcome && !unstored.includes(envelope));
    const [missing, keyless] = [having('missing'), [...having('waiting'), ...having('later')]];
    if (missing.length && !(await this.missing.note(missing))) unstored.push(...missing);
    if (keyless.length && !(await this.missing.note(keyless, true))) unstored.push(...keyless);
    if (unstored.length) void this.postpone(unstored, conversationId, show);
    const rowless = having('later').filter(isClear);
    if (rowless.length) this.awaitCircle(rowless, conversationId, show);
    const read = unknown.filter((_, at) => outcomes[at] === 'read');
    const fresh = new Map(read.flatMap(({ id }) => intake.shown(id)).map((message) => [message.id, message]));
    return { read, fresh, waiting: [...unstored, ...keyless] };
  }

  private tellOf(fresh: Map<string, ChatMessage>, conversationId: string) {
    if (!fresh.size) return;
    void this.applyEarly();
    this.device.otherTabs.tell({ conversationId, arrived: [...fresh.keys()] });
    events.emit('textsStored', { userId: this.device.userId, conversationId, messages: [...fresh.values()] });
  }

  /** A known message that comes once more may bring the new text that couldn't be opened. */
  private async takeCorrections(again: Envelope[]) {
    const sealed = again.filter(isEncryptedPayload);
    const awaited = await this.missing.edited(sealed.map(({ id }) => id));
    for (const envelope of sealed.filter(({ id }) => awaited.has(id) || this.missing.isUnderWay(id))) {
      const correction = { ...envelope, action: 'edit', messageId: envelope.id, editedAt: undefined, isEdited: true };
      const isDone = (await applyUpdate(correction, this.device, this.opener, true)) === 'done';
      // The device that sent this has only the old text, so another one is asked for the correction.
      if (isDone && (await this.missing.edited([envelope.id])).size) await this.missing.refused(envelope);
    }
  }

  private untilRoom = singleFlight(async () => {
    await import('./wait-for-room')
      .then(({ untilRoom }) => untilRoom(this.device, () => this.isFull.setState(true)))
      .catch((failure) => log.warn('Whether there is room is unknown:', failure));
    this.isFull.setState(false);
  });

  /** The server may not hand it over again. */
  private async postpone(envelopes: Envelope[], conversationId: string, show: Show) {
    const { store, userId } = this.device;
    await Promise.all([this.untilRoom(), wait(AGAIN_MS)]);
    if (store.getState().user?.id === userId) for (const envelope of envelopes) void this.gather(envelope, conversationId, show);
  }

  private awaitCircle(envelopes: Envelope[], conversationId: string, show: Show) {
    const { instance, store, userId } = this.device;
    // Should the app end before that, their authors are asked for them.
    const encrypted = envelopes.filter((envelope) => !isClear(envelope));
    if (encrypted.length) void this.missing.note(encrypted, true);
    const isKnown = awaitCircle(instance.powerSync, conversationId, this.device, !encrypted.length);
    const taken = Promise.all([this.early.get(conversationId), isKnown])
      .then(() => (store.getState().user?.id === userId ? this.receive(envelopes, conversationId, show) : undefined))
      .catch((failure) => log.error('[Messages] What came early is lost:', failure))
      .finally(() => this.early.get(conversationId) === taken && this.early.delete(conversationId));
    this.early.set(conversationId, taken);
  }

  /** The messages that are stored already; null stands for one that the person removed, and for somebody else's with the same id. */
  private async known(envelopes: Envelope[], conversationId: string): Promise<Map<string, ChatMessage | null>> {
    const { messages, store } = this.device;
    const known = new Map<string, ChatMessage | null>();
    // Saves a read: what another tab has opened is mostly on the screen by now.
    const shown = new Map(store.getState().messages[conversationId]?.map((message) => [message.id, message]));
    const unseen = envelopes.filter(({ id, senderId }) => {
      const message = shown.get(id);
      if (message?.senderId === senderId) known.set(id, message);
      return !known.has(id);
    });
    if (!unseen.length) return known;
    const found = await messages.findKnown(unseen.map(({ id }) => id));
    for (const { id } of found) known.set(id, null);
    for (const message of await messages.getMessagesByIds(found.flatMap(({ id, isRemoved }) => (isRemoved ? [] : [id])))) {
      const isSame = unseen.some(({ id, senderId }) => id === message.id && senderId === message.senderId);
      if (!isSame) log.warn(`A record reuses the id of another message and is skipped: ${message.id}`);
      known.set(message.id, isSame ? message : null);
    }
    return known;
  }

  /** An edit, a deletion or a pin. Devices hand them on without saying where they belong, so the message tells. */
  async update(payload: unknown, topicConversationId?: string, tries = 0) {
    const update = normalizeIncomingMessage(payload);
    if (!isRecord(update)) return;
    const first = Array.isArray(update.messageIds) ? update.messageIds.find(isId) : undefined;
    const messageId = textOf(update, 'messageId') ?? first;
    if (update.action === 'edit' && !messageId) return log.warn('📱 Missing messageId for edit update via device sync');
    const conversationId =
      topicConversationId ??
      textOf(update, 'conversationId') ??
      (typeof messageId === 'string' ? (await this.device.messages.getMessage(messageId))?.conversationId : undefined);
    // A deletion for oneself is noted by the id alone, and needn't wait for the message.
    const needsMessage = update.action !== 'delete' || update.isDeletedForAll === true;
    if (needsMessage && typeof messageId === 'string') await this.arrivalOf(messageId);
    if (!conversationId) return;
    // Changes keep their order: only where words wait for their place do corrections wait with them.
    const early = this.early.get(conversationId);
    if (early && update.action === 'edit') await early;
    const outcome = await this.inTurn(conversationId, () => applyUpdate({ ...update, conversationId }, this.device, this.opener));
    // Tried again later, as once there is room on a full device.
    if (outcome === 'later') void this.updateLater(payload, conversationId, tries + 1);
  }

  /** A whole history has come, out of a backup or from another device. */
  historyCame = async () => {
    await this.missing.forgetArrived();
    await this.applyEarly();
  };

  /** Does what was done to messages before they came. */
  private applyEarly = () =>
    this.earlyInTurn('early', async () => {
      const { early } = this.missing;
      for (const change of await early.due())
        await this.inTurn(change.conversationId, async () => {
          if (!(await early.isKept(change))) return;
          const { conversationId, messageId, update } = change;
          const outcome = await applyUpdate({ ...update, conversationId }, this.device, this.opener);
          if (outcome !== 'later' && update.action === 'edit') await early.drop('edit', messageId);
        });
    }).catch((failure) => log.warn('[Messages] What was done to late messages waits:', failure));

  /** A full device is given it once more by the server, any other one tries by itself. */
  private async updateLater(payload: unknown, conversationId: string, tries: number) {
    const { store, userId } = this.device;
    await Promise.all([this.untilRoom(), wait(growingPause(tries - 1, AGAIN_MS, 60_000))]);
    if (store.getState().user?.id === userId) await this.update(payload, conversationId, tries);
  }

  /** While a whole history comes in, a change may be here long before its message, which the other device has read without it. */
  private async arrivalOf(messageId: string) {
    for (let more = this.moreHistory(); more && !(await this.device.messages.getMessage(messageId)); more = this.moreHistory()) await more;
  }
}

/** A message with nothing in it for anybody is the answer of a device that can't give what it was asked for. */
const isRefusal = (envelope: Envelope) => isEncryptedPayload(envelope) && (envelope.recipients as unknown[]).length === 0;

/** Nothing for what names no message and no sender, or belongs to another conversation than the one it came through. */
function asEnvelope(payload: unknown, conversationId: string): Envelope | undefined {
  const envelope = normalizeIncomingMessage(payload);
  if (!isRecord(envelope)) return undefined;
  const [id, senderId] = [textOf(envelope, 'id'), textOf(envelope, 'senderId')];
  if (!id || isRowOfItsOwn(id) || !senderId || (textOf(envelope, 'conversationId') ?? conversationId) !== conversationId) return undefined;
  return { ...envelope, id, senderId, conversationId, senderDeviceId: textOf(envelope, 'senderDeviceId') };
}
