import type { Socket } from 'phoenix';
import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import { findUnread, setReadUntil } from '@/data/conversations/unread';
import type { OwnDevice } from '@/device/own-device';
import { type Topic, withConversationChannel } from '@/line/topic-registry';
import { appState } from '@/platform/app/app-state';
import { attendance } from '@/platform/app/attendance';
import { log } from '@/platform/basics/log';
import type { MissingMessages } from '../incoming/missing-messages';

type Seen = Pick<ChatMessage, 'id' | 'createdAt'>;

/**
 * Keeps track of what the person has in front of them. It is stored, for the badges and the marker, and told to the server, which hands
 * open conversations over first and tells the writers. A conversation that is joined for anything else counts as closed.
 */
export class Reading {
  /** the conversations on the screen, each with the one who wants to know of the first unread message */
  private readonly shown = new Map<string, (firstUnreadId: string) => void>();
  private readonly topics = new Map<string, Topic>();
  /** the newest message that stands where it can be seen in each conversation, once the person looks at it */
  private readonly inView = new Map<string, Seen>();
  /** the newest message that the person has looked at in each conversation, until it counts as read */
  private readonly lookedAt = new Map<string, Seen>();
  /** the last message that was seen in each conversation */
  private readonly last = new Map<string, Seen>();
  /** how often the first unread message is being looked for in each: soon after they are read nobody could tell any more */
  private readonly sought = new Map<string, number>();
  /** where the badge counts messages */
  private readonly counted = new Set<string>();
  /** where the marker stands above the first message of the person's absence: the rest of them may still be coming in */
  private readonly marked = new Set<string>();
  /** where the server hasn't confirmed that it knows of it: people read in tunnels too */
  private readonly untold = new Set<string>();

  constructor(
    private readonly device: OwnDevice,
    private readonly missing: Pick<MissingMessages, 'of'>,
  ) {}

  private isSeen = (conversationId: string) => this.shown.has(conversationId) && appState.current() !== 'background';
  /** A link may have brought it to the screen. */
  private isLookedAt = (conversationId: string) => this.isSeen(conversationId) && attendance.isHere();

  /** Gives back the function that ends it. */
  follow(socket: Socket): () => void {
    for (const conversationId of this.untold) void this.tell(socket, conversationId);
    const look = () => {
      for (const conversationId of this.shown.keys()) {
        if (!this.isSeen(conversationId)) this.lookAway(conversationId);
        this.tellViewing(conversationId);
        this.read(conversationId);
      }
    };
    const stops = [appState.onChange(look), attendance.onArrival(look)];
    return () => {
      for (const stop of stops) stop();
      // What comes with the next connection is new.
      this.marked.clear();
      for (const conversationId of this.shown.keys()) if (this.isSeen(conversationId)) this.lookAway(conversationId);
    };
  }

  /** The conversation is before the person until the returned function is called. Others may cover it and leave it again. */
  open(conversationId: string, onFirstUnread: (messageId: string) => void): () => void {
    this.shown.set(conversationId, onFirstUnread);
    this.marked.delete(conversationId);
    this.tellViewing(conversationId);
    void this.findFirstUnreadMessage(conversationId);
    return () => {
      if (this.shown.get(conversationId) !== onFirstUnread) return;
      if (this.isSeen(conversationId)) this.lookAway(conversationId);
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
    if (topic?.isJoined()) void topic.push('viewing', { viewing: this.isLookedAt(conversationId) });
  }

  /** Marks the first of the messages that came while the person was away. None counts as read before: some may still be `coming` in. */
  async findFirstUnreadMessage(conversationId: string, coming?: Promise<unknown>) {
    const { instance, userId } = this.device;
    this.sought.set(conversationId, (this.sought.get(conversationId) ?? 0) + 1);
    try {
      await coming;
      const unread = await findUnread(instance.powerSync, userId, conversationId);
      if (unread) this.counted.add(conversationId);
      if (unread && this.isSeen(conversationId)) {
        if (!this.marked.has(conversationId)) this.shown.get(conversationId)?.(unread.firstId);
        this.marked.add(conversationId);
      }
    } catch (failure) {
      log.warn('[Messages] The first unread message is unknown:', failure);
    }
    const others = (this.sought.get(conversationId) ?? 1) - 1;
    if (others) this.sought.set(conversationId, others);
    else this.sought.delete(conversationId);
    this.read(conversationId);
  }

  /** The message, and all before it, stand where they are seen as soon as the person looks at their conversation. */
  saw(conversationId: string, message: Seen) {
    this.inView.set(conversationId, message);
    this.read(conversationId);
  }

  /** The conversation has left the screen for good. */
  forget(conversationId: string) {
    this.inView.delete(conversationId);
  }

  /** One that could only be opened now has come in among those that were read. */
  cameLate(conversationId: string, message: Seen) {
    const last = this.last.get(conversationId);
    if (last && this.isSeen(conversationId) && newestFirst(message, last) > 0) this.tellLast(conversationId);
  }

  private read(conversationId: string) {
    const inView = this.inView.get(conversationId);
    if (inView && this.isLookedAt(conversationId)) this.setNewest(this.lookedAt, conversationId, inView);
    const message = this.lookedAt.get(conversationId);
    if (!message || this.sought.has(conversationId)) return;
    this.lookedAt.delete(conversationId);
    if (this.setNewest(this.last, conversationId, message)) this.tellLast(conversationId);
    if (this.counted.delete(conversationId)) this.keep(conversationId);
  }

  /** Whoever scrolls back, or leaves, has still read what came after. Tells whether the message is newer than the one before. */
  private setNewest(messages: Map<string, Seen>, conversationId: string, message: Seen) {
    const before = messages.get(conversationId);
    if (before && newestFirst(message, before) >= 0) return false;
    messages.set(conversationId, message);
    return true;
  }

  private tellLast(conversationId: string) {
    this.untold.add(conversationId);
    const socket = this.device.socket();
    if (socket) void this.tell(socket, conversationId);
  }

  private async tell(socket: Socket, conversationId: string) {
    const last = this.last.get(conversationId);
    try {
      const except = (await this.missing.of(conversationId)).map(({ id }) => id);
      const { status } = await withConversationChannel(socket, conversationId, (topic) =>
        topic.push('read', { message_id: last?.id, ...(except.length && { except }) }),
      );
      if (status === 'ok' && this.last.get(conversationId) === last) this.untold.delete(conversationId);
    } catch (failure) {
      log.warn('[Messages] The server could not be told what was read:', failure);
    }
  }

  private lookAway(conversationId: string) {
    if (this.inView.has(conversationId) || this.isLookedAt(conversationId)) this.keep(conversationId);
  }

  /** Stores how far the person has read, and what they had no way to read. */
  private keep(conversationId: string) {
    const { instance, userId } = this.device;
    setReadUntil(instance.powerSync, userId, conversationId, this.last.get(conversationId)?.createdAt ?? '').catch((failure) =>
      log.warn('[Messages] What was read could not be stored:', failure),
    );
  }
}
