import type { Socket } from 'phoenix';
import { findUnread, setReadUntil } from '@/data/conversations/unread';
import { appState } from '@/platform/app/app-state';
import { log } from '@/platform/basics/log';
import type { MissingMessages } from '../incoming/missing-messages';
import { conversationTopic, type Topic, withTopic } from '../line/topic-registry';
import type { OwnDevice } from '../own-device';

/**
 * Keeps track of what the person has in front of them. It is stored, for the badges and the marker, and told to the server, which hands
 * open conversations over first and tells the writers. A conversation that is joined for anything else counts as closed.
 */
export class Reading {
  /** the conversations on the screen, each with the one who wants to know of the first unread message */
  private readonly shown = new Map<string, (firstUnreadId: string) => void>();
  private readonly topics = new Map<string, Topic>();
  /** the last message that was seen in each conversation */
  private readonly last = new Map<string, string>();
  /** where the marker stands above the first message of the person's absence: the rest of them may still be coming in */
  private readonly marked = new Set<string>();
  /** where the server hasn't confirmed that it knows of it: people read in tunnels too */
  private readonly untold = new Set<string>();

  constructor(
    private readonly device: OwnDevice,
    private readonly missing: Pick<MissingMessages, 'of'>,
  ) {}

  private isSeen = (conversationId: string) => this.shown.has(conversationId) && appState.current() !== 'background';

  /** Gives back the function that ends it. */
  follow(socket: Socket): () => void {
    for (const conversationId of this.untold) void this.tell(socket, conversationId);
    const stop = appState.onChange(() => {
      for (const conversationId of this.shown.keys()) {
        if (!this.isSeen(conversationId)) this.keep(conversationId);
        this.tellViewing(conversationId);
      }
    });
    return () => {
      stop();
      // What comes with the next connection is new.
      this.marked.clear();
      for (const conversationId of this.shown.keys()) if (this.isSeen(conversationId)) this.keep(conversationId);
    };
  }

  /** The conversation is on the screen until the returned function is called. */
  open(conversationId: string, onFirstUnread: (messageId: string) => void): () => void {
    this.shown.set(conversationId, onFirstUnread);
    this.marked.delete(conversationId);
    this.tellViewing(conversationId);
    void this.look(conversationId);
    return () => {
      if (this.shown.get(conversationId) !== onFirstUnread) return;
      if (this.isSeen(conversationId)) this.keep(conversationId);
      this.shown.delete(conversationId);
      this.tellViewing(conversationId);
    };
  }

  joined(conversationId: string, topic: Topic) {
    this.topics.set(conversationId, topic);
    if (this.isSeen(conversationId)) this.tellViewing(conversationId);
  }

  private tellViewing(conversationId: string) {
    const topic = this.topics.get(conversationId);
    if (topic?.isJoined()) void topic.push('viewing', { viewing: this.isSeen(conversationId) });
  }

  /** Messages that came while the person was away are stored now: the first of them is marked, and all are read from here on. */
  async look(conversationId: string) {
    const { instance, userId } = this.device;
    try {
      const unread = await findUnread(instance.powerSync, userId, conversationId);
      if (!unread || !this.isSeen(conversationId)) return;
      if (!this.marked.has(conversationId)) this.shown.get(conversationId)?.(unread.firstId);
      this.marked.add(conversationId);
      this.seen(conversationId, unread.last.id);
      await setReadUntil(instance.powerSync, userId, conversationId, unread.last.createdAt);
    } catch (failure) {
      log.warn('[Messages] The first unread message is unknown:', failure);
    }
  }

  /** The message, and all before it, are on the screen if their conversation is. */
  seen(conversationId: string, messageId: string) {
    if (!this.isSeen(conversationId) || this.last.get(conversationId) === messageId) return;
    this.last.set(conversationId, messageId);
    this.untold.add(conversationId);
    const socket = this.device.socket();
    if (socket) void this.tell(socket, conversationId);
  }

  private async tell(socket: Socket, conversationId: string) {
    const messageId = this.last.get(conversationId);
    try {
      const except = (await this.missing.of(conversationId)).map(({ id }) => id);
      const { status } = await withTopic(socket, conversationTopic(conversationId), (topic) =>
        topic.push('read', { message_id: messageId, ...(except.length && { except }) }),
      );
      if (status !== 'timeout' && this.last.get(conversationId) === messageId) this.untold.delete(conversationId);
    } catch (failure) {
      log.warn('[Messages] The server could not be told what was read:', failure);
    }
  }

  /** Stores how far the person has read, now that they look away. */
  private keep(conversationId: string) {
    const { instance, userId, store } = this.device;
    const last = store.getState().messages[conversationId]?.find(({ senderId }) => senderId !== userId);
    if (!last) return;
    this.seen(conversationId, last.id);
    setReadUntil(instance.powerSync, userId, conversationId, last.createdAt).catch((failure) =>
      log.warn('[Messages] What was read could not be stored:', failure),
    );
  }
}
