import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Sessions } from '../accounts/sessions';
import { addressOf, type Caller, refuseUpgrade } from '../rest/http';
import { entryOf } from '../rest/input';
import { Channel, type Connection, Refused, type Topic } from './channel';
import type { Connections } from './connections';
import { type Frame, Payload, readFrame, writeFrame } from './frames';
import { endWhenSilent } from './silence';

const SESSION_CHECK_MS = 3000;
/** clearing a long conversation names each of its messages */
const LARGEST_FRAME = 32_000_000;

/** The channel socket. It knows nothing of what its topics do. */
export class ChannelSocket {
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: LARGEST_FRAME });
  private readonly checks: NodeJS.Timeout;
  /** in tests: the replies to the next pushes that are not sent */
  repliesToLose = 0;

  constructor(
    private readonly sessions: Sessions,
    private readonly connections: Connections,
    private readonly topics: Record<string, Topic>,
  ) {
    this.checks = setInterval(() => this.endOldSessions(), SESSION_CHECK_MS);
  }

  /** Whose session has run out, or gave way to a new sign-in on the device, hears nothing more. */
  private endOldSessions() {
    for (const { socket, caller } of this.connections.all()) if (!this.sessions.isOpen(caller.sessionId)) socket.close(1000);
  }

  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer) {
    const url = addressOf(request);
    if (url?.pathname !== '/socket/websocket') return refuseUpgrade(stream, '404 Not Found');
    const token = url.searchParams.get('token') ?? '';
    const caller = this.sessions.find('api', token);
    if (typeof caller === 'string') return refuseUpgrade(stream, '403 Forbidden');
    this.server.handleUpgrade(request, stream, head, (socket) => this.open(socket, caller, token));
  }

  private open(socket: WebSocket, caller: Caller, token: string) {
    const connection: Connection = { caller, socket, channels: new Map() };
    const forget = this.connections.add(connection);
    endWhenSilent(socket);
    socket.on('message', (data) => {
      const frame = readFrame(String(data));
      if (frame) this.receive(connection, frame, token);
    });
    socket.on('error', () => socket.terminate());
    socket.on('close', () => {
      forget();
      leaveAll(connection);
    });
  }

  private receive(connection: Connection, frame: Frame, token: string) {
    const { joinRef, ref, topic, event } = frame;
    const reply = (status: 'ok' | 'error', response: object) =>
      connection.socket.send(writeFrame(joinRef, ref, topic, 'phx_reply', Payload.of({ status, response })));
    if (topic === 'phoenix') return reply('ok', {});

    try {
      const channel = connection.channels.get(topic);
      if (event === 'phx_leave') {
        channel?.close();
        return reply('ok', {});
      }
      // The socket of an expired token goes on receiving; what it asks for waits until the client has a new one.
      if (typeof this.sessions.find('api', token) === 'string') throw new Refused('AUTH_REQUIRED', 'The token has expired.');
      if (event === 'phx_join') {
        const joined = this.join(connection, topic, joinRef);
        reply('ok', {});
        joined.handlers.joined?.();
        return;
      }
      if (!channel) throw new Refused('NOT_JOINED', 'This topic is not joined.');
      const response = channel.handle(event, frame.payload);
      if (this.repliesToLose > 0) this.repliesToLose--;
      else reply('ok', response);
      channel.replied();
    } catch (failure) {
      const refused = failure instanceof Refused ? failure : new Refused('INTERNAL_ERROR', 'Something went wrong on the server.');
      if (refused !== failure) console.error(`"${event}" on ${topic.split(':')[0]} failed:`, failure);
      // Clients refresh their token on this reason; any other is for people to read.
      const reason = event === 'phx_join' && refused.code === 'AUTH_REQUIRED' ? 'unauthorized' : refused.message;
      reply('error', { code: refused.code, reason, message: refused.message });
    }
  }

  private join(connection: Connection, topic: string, joinRef: string | null) {
    const find = entryOf(this.topics, topic.split(':', 1)[0] ?? '');
    if (!find) throw new Refused('NOT_FOUND', 'There is no such topic.');
    const channel = new Channel(connection, topic, joinRef);
    channel.handlers = find(channel);
    // A second join of a topic on one socket takes the place of the first.
    connection.channels.get(topic)?.close(true);
    connection.channels.set(topic, channel);
    return channel;
  }

  /** Ends the sockets of a session that was signed out. */
  endSession(sessionId: string) {
    for (const { caller, socket } of this.connections.all()) if (caller.sessionId === sessionId) socket.close(1000);
  }

  /** As if the network had failed; of one person or of everybody. */
  drop(userId?: string) {
    for (const connection of userId ? this.connections.of(userId) : this.connections.all()) {
      leaveAll(connection);
      connection.socket.terminate();
    }
  }

  close() {
    clearInterval(this.checks);
    this.drop();
    this.server.close();
  }
}

function leaveAll(connection: Connection) {
  for (const channel of [...connection.channels.values()]) channel.close();
}
