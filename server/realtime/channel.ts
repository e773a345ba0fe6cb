import type { WebSocket } from 'ws';
import type { Caller } from '../rest/http';
import { entryOf, type Input, isRecord } from '../rest/input';
import { Payload, writeFrame } from './frames';

/** What a push or a join is refused with: a code that clients act on, and a sentence. */
export class Refused extends Error {
  readonly name = 'Refused';
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** One device's socket. */
export type Connection = { caller: Caller; socket: WebSocket; channels: Map<string, Channel> };

/** A topic that one socket has joined. */
export class Channel {
  constructor(
    readonly connection: Connection,
    readonly topic: string,
    private readonly joinRef: string | null,
  ) {}

  /** set by its topic, which decides who may join */
  handlers: TopicHandlers = {};
  private readonly afterwards: (() => void)[] = [];

  /** what follows the topic's colon */
  get id() {
    return this.topic.slice(this.topic.indexOf(':') + 1);
  }

  get caller() {
    return this.connection.caller;
  }

  push(event: string, payload: object | Payload) {
    const text = payload instanceof Payload ? payload : Payload.of(payload);
    this.connection.socket.send(writeFrame(this.joinRef, null, this.topic, event, text));
  }

  handle(event: string, payload: Input): object {
    const handler = entryOf(this.handlers.events ?? {}, event);
    if (!handler) throw new Refused('INVALID_ACTION', `There is no event "${event}" here.`);
    const response = handler(payload);
    return isRecord(response) ? response : {};
  }

  /** Puts off what others are sent until the one who asked has the answer. */
  afterReply(step: () => void) {
    this.afterwards.push(step);
  }

  replied() {
    for (const step of this.afterwards.splice(0)) step();
  }

  /** Ends it on both sides; without `tell`, the client knows already. */
  close(tell = false) {
    if (this.connection.channels.get(this.topic) !== this) return;
    this.connection.channels.delete(this.topic);
    this.handlers.left?.();
    if (tell) this.push('phx_close', {});
  }
}

export type TopicHandlers = {
  joined?: () => void;
  left?: () => void;
  events?: Record<string, (payload: Input) => unknown>;
};

/** Checks who joins, and gives what the topic does for them. */
export type Topic = (channel: Channel) => TopicHandlers;
