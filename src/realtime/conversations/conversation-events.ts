import type { Socket } from 'phoenix';
import { renewRefusedToken } from '@/api/session/token-refresh';
import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import type { OwnDevice } from '@/device/own-device';
import { showMessages } from '@/device/shown-messages';
import { conversationTopic, type Topic, topicsOf, withConversationChannel } from '@/line/topic-registry';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import type { Incoming } from '../incoming/incoming';
import { textsOf } from '../incoming/payload-shapes';
import { endMissing, tellMissing } from './missing-notices';
import { Reading } from './reading';
import { SyncedReactions } from './synced-reactions';
import { followReceiptRows, showReaders } from './synced-receipts';
import { showTyping } from './typing';

/** What the screen of a conversation tells, and wants to know. */
export type ConversationView = {
  /** how far the reader has scrolled back from the newest message, in points */
  scrollOffset(): number;
  onFirstUnread(messageId: string): void;
  /** Runs a change of what is on the screen that may wait for more urgent ones. */
  defer(change: () => void): void;
};

/** so far back the reader is left alone when something new comes */
const SCROLLED_BACK = 100;
const PREFIX = conversationTopic('');

/**
 * Receives what happens in conversations, on every conversation's topic whoever joined it: the server hands a message over once, also
 * when the topic is only held for an exchange of keys or a message that leaves late.
 */
export class ConversationEvents {
  private readonly views = new Map<string, ConversationView>();
  private readonly reactions: SyncedReactions;
  private readonly reading: Reading;

  constructor(
    private readonly device: OwnDevice,
    private readonly incoming: Incoming,
  ) {
    this.reactions = new SyncedReactions(device);
    this.reading = new Reading(device, incoming.missing);
    incoming.missing.onChange = this.tellMissing;
  }

  /** Gives back the function that ends it. */
  follow = (socket: Socket) => {
    const ends = [
      topicsOf(socket).watch((topic) => {
        if (topic.name.startsWith(PREFIX)) this.receive(topic, topic.name.slice(PREFIX.length));
      }),
      events.on('ownReaction', ({ userId, conversationId, event, reaction }) => {
        if (userId !== this.device.userId) return;
        // Members whose conversation is closed get the reaction over the sync stream.
        void withConversationChannel(socket, conversationId, (topic) => topic.push(event, { reaction })).catch((failure) =>
          log.warn('[Messages] Nobody was told of a reaction:', failure),
        );
      }),
      this.reading.follow(socket),
      this.incoming.missing.follow(),
      this.followDevices(),
    ];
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
    instance.powerSync.onChange({ onChange }, { tables: ['signal_device_keys'], signal: subscription.signal });
    return () => subscription.abort();
  }

  /** The conversation is on the screen until the returned function is called. */
  open(conversationId: string, view: ConversationView): () => void {
    this.views.set(conversationId, view);
    const ends = [this.reactions.follow(conversationId), followReceiptRows(this.device, conversationId)];
    void this.tellMissing(conversationId);
    return () => {
      for (const end of ends) end();
      if (this.views.get(conversationId) !== view) return;
      this.views.delete(conversationId);
      this.reading.forget(conversationId);
    };
  }

  /** No other screen covers the conversation until the returned function is called. */
  lookAt = (conversationId: string) =>
    this.reading.open(conversationId, (messageId) => this.views.get(conversationId)?.onFirstUnread(messageId));

  /** The message, the newest one of somebody else, stands where it can be seen. */
  saw = (conversationId: string, message: Pick<ChatMessage, 'id' | 'createdAt'>) => this.reading.saw(conversationId, message);

  /** Says in place of messages that can't be read here that they are missing. */
  private tellMissing = async (conversationId: string) => {
    if (this.views.has(conversationId)) await tellMissing(this.device, conversationId, await this.incoming.missing.of(conversationId));
  };

  isOpen = (conversationId: string) => this.views.has(conversationId);

  private receive(topic: Topic, conversationId: string) {
    topic.on('new:local_message', (payload) =>
      this.incoming.gather(isRecord(payload) ? (payload.message ?? payload) : undefined, conversationId, this.arrived),
    );
    topic.on('new:unread_messages', async (payload) => {
      if (!isRecord(payload) || !Array.isArray(payload.messages)) return;
      const coming = this.incoming.receive(payload.messages, conversationId, (messages) => {
        this.defer(conversationId, () => this.show(conversationId, messages));
      });
      if (payload.isFirstBatch === true) void this.reading.markFirstUnread(conversationId, coming);
      if (!(await coming).length) log.warn('[Messages] No unread messages processed successfully');
    });
    topic.on('message:update', (payload) => this.incoming.update(payload, conversationId));
    topic.on('user_typing', (payload) => {
      const typing = textsOf(payload, 'userId');
      if (typing) showTyping(this.device.store, conversationId, typing.userId, payload);
    });
    // The rows come over the sync stream; here they are only shown earlier.
    topic.on('reaction:added', (payload) => this.reaction(payload, conversationId, true));
    topic.on('reaction:removed', (payload) => this.reaction(payload, conversationId, false));
    topic.onJoin(({ status, response }) => {
      if (status === 'ok') this.reading.joined(conversationId, topic);
      if (isRecord(response) && response.reason === 'unauthorized') void renewRefusedToken();
    });
  }

  private show(conversationId: string, messages: ChatMessage[]) {
    const isOpen = this.views.has(conversationId);
    showMessages(this.device, conversationId, messages, isOpen);
    endMissing(messages);
    if (!isOpen) return;
    void this.reactions.refresh(conversationId, messages);
    void showReaders(this.device, conversationId, messages);
  }

  private defer(conversationId: string, change: () => void) {
    const view = this.views.get(conversationId);
    if (view) view.defer(change);
    else change();
  }

  /** Those that aren't on the screen yet. */
  private newsAmong(messages: ChatMessage[], conversationId: string) {
    const shown = new Set(this.device.store.getState().messages[conversationId]?.map(({ id }) => id));
    return messages.filter(({ id }) => !shown.has(id));
  }

  /** Shows what the person writes. Whoever has just written wants to be at the end of the conversation. */
  written = (messages: ChatMessage[]) => {
    const conversationId = messages[0]?.conversationId;
    if (!conversationId) return;
    const news = this.newsAmong(messages, conversationId);
    this.show(conversationId, messages);
    if (!news.length || !this.views.has(conversationId)) return;
    const { hasLoadedHistory, ...actions } = this.device.store.getState();
    if (hasLoadedHistory[conversationId]) actions.trimToRecentMessages(conversationId);
    actions.setHasLoadedHistory(conversationId, false);
    events.emit('requestAutoScroll', { conversationId });
  };

  /** Shows messages of one conversation that came from elsewhere and are stored now, and does what the reader expects of new ones. */
  arrived = (arrivals: ChatMessage[]) => {
    const conversationId = arrivals[0]?.conversationId;
    if (!conversationId) return;
    const { store, userId } = this.device;
    const view = this.views.get(conversationId);
    const oldest = arrivals
      .filter(({ senderId }) => senderId !== userId)
      .sort(newestFirst)
      .at(-1);
    if (oldest) this.reading.cameLate(conversationId, oldest);
    const show = () => this.show(conversationId, arrivals);
    const news = this.newsAmong(arrivals, conversationId);
    if (!view || !news.length) return show();
    if (news.some(({ senderId }) => senderId === userId)) return this.written(arrivals);
    if (view.scrollOffset() > SCROLLED_BACK) {
      show();
      for (const _ of news) store.getState().incrementUnreadWhileScrolledUp(conversationId);
      return;
    }
    view.defer(show);
    events.emit('requestAutoScroll', { conversationId });
  };

  private reaction(payload: unknown, conversationId: string, isAdded: boolean) {
    const { messages, addReaction, removeReaction } = this.device.store.getState();
    const reaction = isRecord(payload) ? textsOf(payload.reaction, 'id', 'messageId', 'emoji') : undefined;
    const from = textsOf(payload, 'userId');
    // Another conversation's messages are none of this topic's business.
    if (!reaction || !from || !messages[conversationId]?.some(({ id }) => id === reaction.messageId)) return;
    const { messageId, emoji } = reaction;
    this.reactions.hear({ ...reaction, ...from }, isAdded);
    if (!isAdded) return removeReaction(messageId, from.userId, emoji);
    const userName = textsOf(payload, 'userName')?.userName ?? null;
    const createdAt = textsOf((payload as { reaction: unknown }).reaction, 'createdAt')?.createdAt ?? clock.iso();
    addReaction(messageId, { ...reaction, ...from, userName, conversationId, createdAt });
  }
}
