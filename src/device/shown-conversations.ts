import type { ChatMessage } from '@/chat/chat-message';
import { events } from '@/platform/basics/events';
import { type Showing, showMessages } from './shown-messages';

/** What the screen of a conversation tells, and wants to know. */
export type ConversationView = {
  /** how far the reader has scrolled back from the newest message, in points */
  scrollOffset(): number;
  onFirstUnread(messageId: string): void;
  /** Runs a change of what is on the screen that may wait for more urgent ones. */
  defer(change: () => void): void;
};

type Arrivals = { userId: string; arrivedAt(messageId: string): number | undefined };

/** so far back the reader is left alone when something new comes */
const SCROLLED_BACK = 100;

/** Brings stored messages to the screens of their conversations, whoever stored them. */
export class ShownConversations {
  private readonly views = new Map<string, ConversationView>();
  /** told before messages from elsewhere are shown */
  onArrival: (conversationId: string, arrivals: ChatMessage[]) => void = () => {};
  /** told of all that is shown, also when nobody has the conversation open */
  onShow: (conversationId: string, messages: ChatMessage[]) => void = () => {};

  constructor(private readonly device: Pick<Showing, 'store' | 'shown'> & Arrivals) {}

  /** The conversation is on the screen until the returned function is called, or another screen takes its place. */
  open(conversationId: string, view: ConversationView): () => void {
    this.views.set(conversationId, view);
    return () => void (this.viewOf(conversationId) === view && this.views.delete(conversationId));
  }

  viewOf = (conversationId: string) => this.views.get(conversationId);
  isOpen = (conversationId: string) => this.views.has(conversationId);

  private show(conversationId: string, messages: ChatMessage[]) {
    showMessages(this.device, conversationId, messages);
    this.onShow(conversationId, messages);
  }

  /** Shows messages as they are, once the screen has nothing more urgent to do. */
  showSoon(conversationId: string, messages: ChatMessage[]) {
    const show = () => this.show(conversationId, messages);
    const view = this.viewOf(conversationId);
    if (view) view.defer(show);
    else show();
  }

  /** Those that aren't on the screen yet. */
  private newsAmong(messages: ChatMessage[], conversationId: string) {
    const shown = new Set(this.device.store.getState().messages[conversationId]?.map(({ id }) => id));
    return messages.filter(({ id }) => !shown.has(id));
  }

  /** Shows what the person writes. Whoever has just written wants to be at the end of the conversation. */
  showOwn = (messages: ChatMessage[]) => {
    const conversationId = messages[0]?.conversationId;
    if (!conversationId) return;
    const news = this.newsAmong(messages, conversationId);
    this.show(conversationId, messages);
    if (!news.length || !this.isOpen(conversationId)) return;
    const { hasLoadedHistory, ...actions } = this.device.store.getState();
    if (hasLoadedHistory[conversationId]) actions.trimToRecentMessages(conversationId);
    actions.setHasLoadedHistory(conversationId, false);
    events.emit('requestAutoScroll', { conversationId });
  };

  /** Shows messages of one conversation that came from elsewhere and are stored now, and does what the reader expects of new ones. */
  showArrivals = (arrivals: ChatMessage[]) => this.arrive(arrivals, true);

  /** The same for what comes while nobody looks at the conversation here: whoever left it far back finds their place again. */
  showMissed = (arrivals: ChatMessage[]) => this.arrive(arrivals, false);

  private arrive(arrivals: ChatMessage[], isFollowed: boolean) {
    const conversationId = arrivals[0]?.conversationId;
    if (!conversationId) return;
    const { store, userId, arrivedAt } = this.device;
    this.onArrival(conversationId, arrivals);
    const show = () => this.show(conversationId, arrivals);
    const view = this.viewOf(conversationId);
    const news = this.newsAmong(arrivals, conversationId);
    if (!view || !news.length) return show();
    const ofOthers = news.filter(({ senderId }) => senderId !== userId);
    const isReadingBack = view.scrollOffset() > SCROLLED_BACK;
    if (ofOthers.length < news.length && (isFollowed || !isReadingBack)) return this.showOwn(arrivals);
    if (isReadingBack) {
      show();
      // After a broken connection the server hands over again what may have been read long since.
      for (const _ of ofOthers.filter(({ id }) => arrivedAt(id) !== undefined))
        store.getState().incrementUnreadWhileScrolledUp(conversationId);
      return;
    }
    view.defer(show);
    events.emit('requestAutoScroll', { conversationId });
  }
}
