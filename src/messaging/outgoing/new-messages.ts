import { getBackupSettings } from '@/backup/backup-settings';
import type { ChatMessage } from '@/chat/chat-message';
import { mergeMessages } from '@/chat/merge-messages';
import { EMPTY_QUOTE } from '@/data/messages/message-upserts';
import { countUnsent } from '@/data/messages/unsent-messages';
import type { Message } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { showChange } from '@/device/shown-messages';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { once } from '@/platform/basics/once';
import { singleFlight } from '@/platform/basics/single-flight';
import { together } from '@/platform/basics/together';
import { askToKeepData } from '@/platform/storage/keep-data';
import { alerts } from '@/platform/system/alerts';
import { newMessage, type OutgoingMessage, type SendMessageInput } from './message-input';
import type { Outbox, SendOutcome } from './outbox';
import { SendFailure } from './send-failure';
import { unstored } from './unstored';

const RETRY_MS = 15_000;

/** What a person writes, from the press on "Send" until the server has it. */
export class NewMessages {
  private readonly recovered: Promise<void>;
  /** the messages in the spare copy that the database couldn't take, above all on a full device */
  private readonly waiting = new Set<string>();
  /** what others may follow: when it is stored, and when it has left or can't for now */
  private readonly underWay = new Map<string, Record<'stored' | 'ended', Promise<unknown>>>();
  private hasTold = false;
  /** Whoever writes here has something to lose, and knows what a question about this site is for. */
  private readonly askToKeepData = once(() => {
    const { enabled, lastBackupAt } = getBackupSettings();
    return askToKeepData(enabled || lastBackupAt !== null);
  });
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly device: OwnDevice,
    private readonly outbox: Outbox,
  ) {
    this.findSpareCopies();
    this.recovered = this.storeWaiting().then(() => outbox.finishClearing());
    device.whenConnected(() => void this.retryPendingMessages());
    device.otherTabs.onLeave = () => {
      this.findSpareCopies();
      void this.retryPendingMessages();
    };
  }

  /** Messages that the end of the app, or of another tab, kept from the database: their spare copies are stored next. */
  private findSpareCopies() {
    for (const { id } of unstored.of(this.device)) if (!this.underWay.has(id)) this.waiting.add(id);
    this.showWaiting();
  }

  /** Without those that another tab has sent meanwhile, or whose writer has signed out. */
  private waitingMessages = () => unstored.of(this.device).filter(({ id }) => this.waiting.has(id));

  /** Stores what waits, in the order of writing. What still can't be stored stays on the screen and in the spare copy. */
  private storeWaiting = singleFlight(async () => {
    clearTimeout(this.retry);
    for (let [next] = this.waitingMessages(); next; [next] = this.waitingMessages()) {
      try {
        if (!(await this.device.messages.getMessage(next.id))) {
          await this.store(next);
          this.device.shown.showOwn([next]);
        }
      } catch (failure) {
        return this.wait(failure);
      }
      this.waiting.delete(next.id);
      unstored.drop(next.id);
    }
    this.waiting.clear();
    this.hasTold = false;
  });

  /** What was written a moment ago, or right before the app ended, is on the screen before the database has it. */
  untilStored = (messageId: string) => Promise.all([this.storeWaiting(), this.underWay.get(messageId)?.stored]);

  /** Puts them into every conversation's window, also unopened ones: the rows that fill a window don't have them yet. */
  private showWaiting() {
    const { setMessages } = this.device.store.getState();
    for (const message of this.waitingMessages()) setMessages(message.conversationId, (window) => mergeMessages(window, [message]));
  }

  private wait(failure: unknown) {
    log.error('Messages could not be stored and wait:', failure);
    this.showWaiting();
    this.retry = setTimeout(() => void this.retryPendingMessages(), RETRY_MS);
    if (this.hasTold) return;
    this.hasTold = true;
    alerts.show(
      'No room left on this device',
      'What you write is kept here and will be sent as soon as there is room. Please delete something you no longer need.',
    );
  }

  /** Ends when the message is stored. Each commit takes many times as long as a message: who writes fast doesn't wait for one after the other. */
  private store = together(async (written: OutgoingMessage[]) => {
    const { messages, otherTabs, userId } = this.device;
    let rows: Message[] = [];
    // With their attachments: once a message is stored, any retry may send it, and it would leave without them.
    await messages.inTransaction(async (tx) => {
      rows = await messages.storeWithin(tx, written);
    });
    // The quoted message may have been deleted since.
    for (const row of rows)
      if (row.replyToMessageId && !row.replyPreview && !row.replyMedia?.length) showChange(this.device, row, EMPTY_QUOTE);
    for (const message of written) {
      otherTabs.tell({ conversationId: message.conversationId, arrived: [message.id] });
      events.emit('textsStored', { userId, conversationId: message.conversationId, messages: [message] });
    }
  });

  /**
   * Ends when the server has the message, or when it has to wait, which it tells, and fails when it can't be sent. Messages leave in the order of the
   * calls, so nobody has to wait for one before writing the next.
   */
  sendMessage = async (input: SendMessageInput): Promise<SendOutcome> => {
    const { store, userId } = this.device;
    const { user, messages, getComposerForwardContext } = store.getState();
    if (user?.id !== userId) throw new SendFailure('User not authenticated');
    const { isForward, composerKey = '' } = input.metadata ?? {};
    const forwarded = isForward ? (input.forwarded ?? getComposerForwardContext(composerKey)) : null;
    const message = newMessage(input, this.device, messages[input.conversationId]?.[0], forwarded);
    // Storing takes longer than a frame, and the writer wants to see the text in the next one.
    unstored.keep(message);
    this.device.shown.showOwn([message]);
    const before = this.underWay.get(input.follows ?? '');
    const stored = Promise.resolve(before?.stored).then(() => this.keep(message));
    const ended = stored.then(async (isStored) => {
      if (!isStored) return 'waiting';
      await before?.ended;
      return this.outbox.send(message);
    });
    const settled = ended.catch(() => {}).finally(() => this.underWay.delete(message.id));
    this.underWay.set(message.id, { stored, ended: settled });
    return ended;
  };

  /** Stores a new message, or lets it wait behind those that couldn't be stored either. */
  private async keep(message: OutgoingMessage): Promise<boolean> {
    if (!this.waiting.size) {
      try {
        await this.store(message);
        // A race: who has opened the conversation meanwhile was shown the rows without it.
        const shown = this.device.store.getState().messages[message.conversationId];
        if (!shown?.some(({ id }) => id === message.id)) this.device.shown.showOwn([message]);
        unstored.drop(message.id);
        void this.askToKeepData();
        return true;
      } catch (failure) {
        log.error('A message could not be stored:', failure);
      }
    }
    this.waiting.add(message.id);
    await this.storeWaiting();
    if (this.waiting.size) return false;
    void this.outbox.sendRest();
    return true;
  }

  /** Whether the server can read what is written in the conversation: for somebody without keys nothing can be encrypted. */
  leavesInClear = async (conversationId: string): Promise<boolean> => {
    const conversation = await this.device.conversations.getConversation(conversationId);
    if (!conversation || conversation.isEncrypted) return false;
    // While the server doesn't answer, nothing is sent in clear text either.
    return this.outbox.encrypts(conversation).then(
      (isEncrypted) => !isEncrypted,
      () => false,
    );
  };

  /** How many messages haven't left this device yet, in one conversation or in all. */
  countUnsent = async (conversationId?: string, isForOthers?: boolean): Promise<number> => {
    await this.recovered;
    // Messages that are still being stored count as well.
    await Promise.all([...this.underWay.values()].map(({ stored }) => stored));
    const waiting = this.waitingMessages().filter((message) => !conversationId || message.conversationId === conversationId);
    return waiting.length + (await countUnsent(this.device.instance.powerSync, this.device, conversationId, isForOthers));
  };

  /** The person tries again with a message that failed. Never fails. */
  retryMessage = async (message: ChatMessage): Promise<void> => {
    const { messages, userId, deviceId } = this.device;
    if (message.senderId !== userId || message.senderDeviceId !== deviceId) return;
    try {
      // One that is on its way may have arrived by now; marked anew it would leave as a duplicate.
      const isStored = message.status === 'sending' || (await this.outbox.mark(message, 'sending'));
      if (!isStored) await messages.createMessage({ ...message, status: 'sending' });
    } catch {
      await this.outbox.mark(message, 'failed');
      return;
    }
    await this.outbox.send(message).catch((failure) => log.error('Failed to send message via channel:', failure));
    // Later messages may have waited for this one.
    void this.outbox.sendRest(message.conversationId);
  };

  /** Sends what hasn't left yet, in one conversation or in all. Each new connection does the same by itself. Never fails. */
  retryPendingMessages = async (conversationId?: string): Promise<void> => {
    await this.recovered;
    if (this.waiting.size) await this.storeWaiting();
    await this.outbox.sendRest(conversationId);
  };
}
