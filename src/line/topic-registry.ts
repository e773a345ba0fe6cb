import type { Channel, Socket } from 'phoenix';
import { invariant } from '@/platform/basics/invariant';
import { log } from '@/platform/basics/log';
import { ask, endChannel, hasEnded, REPLY_MS, type Reply } from './ask';

type Handler = (payload: unknown) => void | Promise<void>;
type Watcher = (topic: Topic) => void;
type JoinListener = (reply: Reply) => void;
type Frame = { event: string; payload: unknown; ref: string | null; join_ref: string | null };
/** what the channel client's types keep to themselves */
type LeavableChannel = Omit<Channel, 'leave'> & {
  joinRef(): string;
  leave(): { ref: string };
  trigger(event: string, payload: unknown, ref: string | null, joinRef: string): void;
};
type Opened = { channel: Channel; users: number; joins: Set<JoinListener>; views: Map<Watcher, Topic> };

/** A topic that was lent out. Its channel is shared: only `giveBack` ends one's use of it, never the channel's own `leave`. */
export class Topic {
  private readonly stops: (() => void)[] = [];

  constructor(
    readonly name: string,
    private readonly opened: Opened,
    private readonly onGivenBack: () => void,
  ) {}

  /** For services that push by themselves. */
  get channel() {
    return this.opened.channel;
  }

  isJoined = () => this.channel.state === 'joined';

  /** Tells how each join ends: the first, and after a drop the next. */
  onJoin(listener: JoinListener) {
    this.opened.joins.add(listener);
    this.stops.push(() => this.opened.joins.delete(listener));
    if (this.isJoined()) listener({ status: 'ok', response: {} });
  }

  /** Waits for the end of the join that is under way. */
  joined(timeoutMs = REPLY_MS): Promise<Reply> {
    if (hasEnded(this.channel)) return Promise.resolve({ status: 'timeout' });
    if (this.isJoined()) return Promise.resolve({ status: 'ok', response: {} });
    return new Promise((done) => {
      const settle = (reply: Reply) => {
        clearTimeout(timer);
        this.opened.joins.delete(settle);
        done(reply);
      };
      const timer = setTimeout(settle, timeoutMs, { status: 'timeout' });
      this.opened.joins.add(settle);
    });
  }

  /** Sends once the topic is joined, and never fails. What couldn't be sent counts as unanswered. */
  async push(event: string, payload: object = {}, timeoutMs = REPLY_MS): Promise<Reply> {
    if ((await this.joined(timeoutMs)).status !== 'ok') return { status: 'timeout' };
    return ask(this.channel, event, payload, timeoutMs);
  }

  /** Ends with the returned function, at the latest when the topic is given back. One handler's failure doesn't reach the others. */
  on(event: string, handler: Handler): () => void {
    const failed = (failure: unknown) => log.error(`[Topics] A handler of "${event}" failed:`, failure);
    const ref = this.channel.on(event, (payload) => {
      try {
        void Promise.resolve(handler(payload)).catch(failed);
      } catch (failure) {
        failed(failure);
      }
    });
    const stop = () => this.channel.off(event, ref);
    this.stops.push(stop);
    return stop;
  }

  giveBack() {
    for (const stop of this.stops.splice(0)) stop();
    this.onGivenBack();
  }
}

/**
 * The joined topics of one socket. The channel client drops the first join of a topic when it is joined a second time, so there is
 * one channel for each, shared by all who need it and left by the last of them.
 */
export class TopicRegistry {
  private readonly topics = new Map<string, Opened>();
  private readonly watchers = new Set<Watcher>();
  private isEnded = false;

  constructor(private readonly socket: Socket) {}

  /** Joins when nobody else has. Handlers that are installed right away miss nothing. */
  lend(name: string): Topic {
    const opened = this.topics.get(name) ?? this.open(name);
    opened.users++;
    let isLent = true;
    return new Topic(name, opened, () => {
      if (!isLent) return;
      isLent = false;
      opened.users--;
      if (!opened.users) this.close(name, opened);
    });
  }

  /** Shows the watcher every topic, whoever opens it, so that nothing that arrives on it is lost. Watching keeps no topic open. */
  watch(watcher: Watcher): () => void {
    this.watchers.add(watcher);
    for (const [name, opened] of this.topics) this.show(watcher, name, opened);
    return () => {
      this.watchers.delete(watcher);
      for (const { views } of this.topics.values()) {
        views.get(watcher)?.giveBack();
        views.delete(watcher);
      }
    };
  }

  /** For a socket that is given up: whoever still sends over it hears at once that they have to do so over the next. */
  end() {
    this.isEnded = true;
    for (const { channel, joins } of this.topics.values()) {
      endChannel(channel);
      for (const listener of [...joins]) listener({ status: 'timeout' });
    }
  }

  private show(watcher: Watcher, name: string, opened: Opened) {
    const view = new Topic(name, opened, () => {});
    opened.views.set(watcher, view);
    watcher(view);
  }

  private open(name: string): Opened {
    const channel = this.socket.channel(name);
    if (this.isEnded) endChannel(channel);
    const opened: Opened = { channel, users: 0, joins: new Set(), views: new Map() };
    this.topics.set(name, opened);
    for (const watcher of this.watchers) this.show(watcher, name, opened);
    const tell = (reply: Reply) => {
      for (const listener of [...opened.joins]) listener(reply);
    };
    // Also when the server closes it: the next caller must not be lent a closed channel.
    channel.onClose(() => this.forget(name, opened));
    channel
      .join()
      .receive('ok', (response) => tell({ status: 'ok', response }))
      .receive('error', (response) => tell({ status: 'error', response }))
      .receive('timeout', () => tell({ status: 'timeout' }));
    return opened;
  }

  private forget(name: string, opened: Opened) {
    if (this.topics.get(name) === opened) this.topics.delete(name);
  }

  private close(name: string, opened: Opened) {
    invariant(opened.users === 0, `${name} is left while somebody uses it.`);
    this.forget(name, opened);
    try {
      this.leave(opened.channel as unknown as LeavableChannel);
    } catch (failure) {
      log.warn(`Error leaving channel: ${name}`, failure);
    }
  }

  /** The channel client drops what comes once it has left. But until the server knows of that, it may send what comes only once. */
  private leave(channel: LeavableChannel) {
    const joinRef = channel.joinRef();
    const { ref: leaveRef } = channel.leave();
    const hear = (message: object) => {
      const { event, payload, ref, join_ref } = message as Frame;
      if (join_ref !== joinRef) return;
      if (ref === leaveRef) stop();
      else if (!event.startsWith('phx_')) channel.trigger(event, payload, ref, joinRef);
    };
    const listener = this.socket.onMessage(hear);
    const stop = () => {
      clearTimeout(timer);
      this.socket.off([listener]);
    };
    const timer = setTimeout(stop, REPLY_MS);
  }
}

const registries = new WeakMap<Socket, TopicRegistry>();

/** The one registry of a socket. Nobody joins a topic past it. */
export function topicsOf(socket: Socket): TopicRegistry {
  const registry = registries.get(socket) ?? new TopicRegistry(socket);
  registries.set(socket, registry);
  return registry;
}

/** the sentence that the server refuses something with */
export const refusalText = (response: unknown): string | undefined => {
  const { reason } = (response ?? {}) as { reason?: unknown };
  return typeof reason === 'string' && reason ? reason : undefined;
};

/** Joins a topic for one exchange. Fails when it can't be joined, or as the exchange does. */
export async function withTopic<Result>(socket: Socket, name: string, exchange: (topic: Topic) => Promise<Result>): Promise<Result> {
  const topic = topicsOf(socket).lend(name);
  try {
    const join = await topic.joined();
    if (join.status === 'error') throw new Error(`Join failed: ${refusalText(join.response) ?? 'refused'}`);
    if (join.status === 'timeout') throw Object.assign(new Error('join timeout'), { code: 'CHANNEL_PUSH_TIMEOUT' });
    return await exchange(topic);
  } finally {
    topic.giveBack();
  }
}

export const conversationTopic = (conversationId: string) => `conversation:${conversationId}`;

/** `withTopic` for an exchange about a conversation, whether it is on the screen or not. */
export const withConversationChannel = <Result>(socket: Socket, conversationId: string, exchange: (topic: Topic) => Promise<Result>) =>
  withTopic(socket, conversationTopic(conversationId), exchange);
