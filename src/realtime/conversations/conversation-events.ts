/*
 * Connects what the server says on conversation topics with the messages, reactions and read state
 * of one device. follow watches a socket, and receive puts the handlers on each conversation
 * topic; these pass messages to incoming, along with the function of device.shown that displays
 * them. device.shown calls back through shown and arrived, which bring reactions, readers and the
 * unread position up to date. Screens take part through open and lookAt, and whatever is started
 * here is ended by the function that was given back for it.
 */
import type { Socket } from 'phoenix';
import { renewRefusedToken } from '@/api/session/token-refresh';
import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import type { OwnDevice } from '@/device/own-device';
import type { ConversationView } from '@/device/shown-conversations';
import { conversationTopic, type Topic, topicsOf, withConversationChannel } from '@/line/topic-registry';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import type { Incoming } from '../incoming/incoming';
import { textsOf } from '../incoming/payload-shapes';
import { endMissing, followMissing } from './missing-notices';
import { Reading } from './reading';
import { SyncedReactions } from './synced-reactions';
import { followReceiptRows, showReaders } from './synced-receipts';
import { showTyping } from './typing';

/**
 * The topic of an empty id is the bare prefix, so the rest of a topic's name is the conversation's
 * id.
 */
const PREFIX = conversationTopic('');

/**
 * Receives what happens in conversations, on every conversation's topic whoever joined it: the server hands a message over once, also
 * when the topic is only held for an exchange of keys or a message that leaves late.
 */
export class ConversationEvents {
  private readonly reactions: SyncedReactions;
  private readonly reading: Reading;

  constructor(
    private readonly device: OwnDevice,
    private readonly incoming: Incoming,
  ) {
    this.reactions = new SyncedReactions(device);
    this.reading = new Reading(device, incoming.missing);
    // There is one place for each handler, so a second ConversationEvents on the same device would
    // push out the first. Both handlers are arrow functions in fields: they exist before this body
    // runs and keep their "this".
    device.shown.onArrival = this.arrived;
    device.shown.onShow = this.shown;
  }

  /** Gives back the function that ends it. */
  follow = (socket: Socket) => {
    const ends = [
      topicsOf(socket).watch((topic) => {
        if (topic.name.startsWith(PREFIX)) this.receive(topic, topic.name.slice(PREFIX.length));
      }),
      events.on('ownReaction', ({ userId, conversationId, event, reaction }) => {
        // The event bus belongs to the whole app, but only this person's reactions may leave over
        // this person's socket.
        if (userId !== this.device.userId) return;
        // Members whose conversation is closed get the reaction over the sync stream.
        void withConversationChannel(socket, conversationId, (topic) => topic.push(event, { reaction })).catch((failure) =>
          log.warn('[Messages] Nobody was told of a reaction:', failure),
        );
      }),
      this.reading.follow(socket),
      this.incoming.missing.follow(),
      events.on('databaseReinitialized', this.incoming.historyCame),
      this.followDevices(),
    ];
    // Comes after all the listeners are in place, so that whatever it sets off doesn't pass them
    // by.
    this.device.connected();
    return () => {
      for (const end of ends) end();
    };
  };

  /** A new device gets what is written from the moment on in which its keys are known here. */
  private followDevices() {
    const { instance, encryption } = this.device;
    const subscription = new AbortController();
    const onChange = () =>
      encryption.devicesChanged().catch((failure) => log.warn('[E2E] Another device’s new keys are unknown yet:', failure));
    // triggerImmediate calls onChange once at the start, so keys that were stored before the
    // subscription count too. A failure is only logged, and the next change of the table tries
    // again.
    instance.powerSync.onChange({ onChange }, { tables: ['signal_device_keys'], signal: subscription.signal, triggerImmediate: true });
    return () => subscription.abort();
  }

  /** The conversation is on the screen until the returned function is called. */
  open(conversationId: string, view: ConversationView): () => void {
    const { shown } = this.device;
    const ends = [
      shown.open(conversationId, view),
      this.reactions.follow(conversationId),
      followReceiptRows(this.device, conversationId),
      followMissing(this.device, conversationId, this.incoming.missing),
    ];
    return () => {
      for (const end of ends) end();
      // The end that shown.open gave back has run by now, so isOpen tells whether another view
      // still has this conversation. The read state goes with the last view, not with the first
      // one that closes.
      if (!shown.isOpen(conversationId)) this.reading.forget(conversationId);
    };
  }

  /** No other screen covers the conversation until the returned function is called. */
  lookAt = (conversationId: string) =>
    this.reading.open(conversationId, (messageId) => this.device.shown.viewOf(conversationId)?.onFirstUnread(messageId));

  /** The message, the newest one of somebody else, stands where it can be seen. */
  saw = (conversationId: string, message: Pick<ChatMessage, 'id' | 'createdAt'>) => this.reading.saw(conversationId, message);

  private receive(topic: Topic, conversationId: string) {
    const { store, shown } = this.device;
    // The message comes either wrapped as { message } or as the payload itself; anything that is
    // no record is passed on as undefined.
    topic.on('new:local_message', (payload) =>
      this.incoming.gather(isRecord(payload) ? (payload.message ?? payload) : undefined, conversationId, shown.showArrivals),
    );
    topic.on('new:unread_messages', async (payload) => {
      if (!isRecord(payload) || !Array.isArray(payload.messages)) return;
      const coming = this.incoming.receive(payload.messages, conversationId, (messages) => shown.showSoon(conversationId, messages));
      // The promise is handed over, not its result, so the search for the first unread message
      // starts while the batch is still being worked through. Later batches don't start it again.
      if (payload.isFirstBatch === true) void this.reading.findFirstUnreadMessage(conversationId, coming);
      if (!(await coming).length) log.warn('[Messages] No unread messages processed successfully');
    });
    topic.on('message:update', (payload) => this.incoming.update(payload, conversationId));
    topic.on('user_typing', (payload) => {
      const typing = textsOf(payload, 'userId');
      if (typing) showTyping(store, conversationId, typing.userId, payload);
    });
    // The rows come over the sync stream; here they are only shown earlier.
    topic.on('reaction:added', (payload) => this.reaction(payload, conversationId, true));
    topic.on('reaction:removed', (payload) => this.reaction(payload, conversationId, false));
    topic.onJoin(({ status, response }) => {
      if (status === 'ok') this.reading.joined(conversationId, topic);
      if (isRecord(response) && response.reason === 'unauthorized') void renewToken();
    });
  }

  private shown = (conversationId: string, messages: ChatMessage[]) => {
    // Runs for closed conversations as well. Reactions and readers below are only fetched for an
    // open one, and open starts following both itself.
    endMissing(messages);
    if (!this.device.shown.isOpen(conversationId)) return;
    void this.reactions.refresh(conversationId, messages);
    void showReaders(this.device, conversationId, messages);
  };

  private arrived = (conversationId: string, arrivals: ChatMessage[]) => {
    const ofOthers = arrivals.filter(({ senderId }) => senderId !== this.device.userId);
    // Newest first puts the oldest at the end: of 10:02, 10:00 and 10:01 it picks 10:00. filter
    // has made a new array, so sorting leaves the caller's order alone, and arrivals that are all
    // one's own give undefined and change nothing.
    const oldest = ofOthers.sort(newestFirst).at(-1);
    if (oldest) this.reading.cameLate(conversationId, oldest);
  };

  /**
   * Nothing is touched until the reaction has its id, messageId and emoji, the payload a userId,
   * and the message is found among the loaded ones of this conversation. A reaction to a message
   * that isn't loaded is dropped here.
   */
  private reaction(payload: unknown, conversationId: string, isAdded: boolean) {
    const { messages, addReaction, removeReaction } = this.device.store.getState();
    const reaction = isRecord(payload) ? textsOf(payload.reaction, 'id', 'messageId', 'emoji') : undefined;
    const from = textsOf(payload, 'userId');
    // Another conversation's messages are none of this topic's business.
    if (!reaction || !from || !messages[conversationId]?.some(({ id }) => id === reaction.messageId)) return;
    const { messageId, emoji } = reaction;
    this.reactions.hear({ ...reaction, ...from }, isAdded);
    // Removal goes by message, person and emoji; the id of the reaction plays no part in it.
    if (!isAdded) return removeReaction(messageId, from.userId, emoji);
    const userName = textsOf(payload, 'userName')?.userName ?? null;
    // The cast holds because textsOf has already found the texts of payload.reaction above.
    // Without a createdAt of its own the reaction gets this device's present time.
    const createdAt = textsOf((payload as { reaction: unknown }).reaction, 'createdAt')?.createdAt ?? clock.iso();
    addReaction(messageId, { ...reaction, ...from, userName, conversationId, createdAt });
  }
}

/**
 * Called without waiting from the join handler. It renews the token and logs any answer but
 * "valid"; joining the topic again is not its task.
 */
async function renewToken() {
  log.warn('[Messages] Channel unauthorized - attempting token refresh...');
  if ((await renewRefusedToken()) !== 'valid') log.warn('[Messages] 🔄 Token refresh failed');
}
