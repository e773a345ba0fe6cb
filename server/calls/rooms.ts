import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { gunzipSync } from 'node:zlib';
import { DisconnectReason, JoinRequest, LeaveRequest_Action, WrappedJoinRequest, WrappedJoinRequest_Compression } from '@livekit/protocol';
import { type WebSocket, WebSocketServer } from 'ws';
import { endWhenSilent } from '../realtime/silence';
import { addressOf, refuseUpgrade } from '../rest/http';
import { Participant, send } from './participant';
import { type CallServer, readSeat, type Seat } from './seats';

const SERVER = { version: '1.9.0', protocol: 16 };
/** Marks frames that a server puts in itself. This one does not, but clients want to know it for encrypted calls. */
const SIF_TRAILER = Buffer.from('server injected');
const LARGEST_JOIN_REQUEST = 1_000_000;

/** Rooms in which everybody gets what the others send, spoken to as a LiveKit server is. */
export class CallRooms {
  static readonly PATH = '/rtc/v1';
  private readonly participants = new Set<Participant>();
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: 1_000_000 });
  /** Somebody has come into a room, or is gone from it. */
  onChange: (seat: Seat, isHere: boolean) => void = () => {};
  /** A seat lasts for hours, and its owner's place in the call may not. */
  mayEnter: (seat: Seat) => boolean = () => true;

  constructor(private readonly server: CallServer) {}

  /** For a socket that was refused, clients ask `…/validate` for the reason. */
  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer) {
    const seat = this.seat(request);
    const join = seat && readJoinRequest(request);
    if (!join) return refuseUpgrade(stream, '401 Unauthorized');
    this.sockets.handleUpgrade(request, stream, head, (socket) => {
      socket.on('error', () => socket.terminate());
      endWhenSilent(socket);
      this.join(seat, join, socket);
    });
  }

  seat(request: IncomingMessage) {
    const seat = readSeat(parameter(request, 'access_token'), this.server);
    return seat && this.mayEnter(seat) ? seat : undefined;
  }

  private join(seat: Seat, { reconnect, participantSid, publisherOffer }: JoinRequest, socket: WebSocket) {
    const known = [...this.participants].find((other) => other.seat.room === seat.room && other.seat.identity === seat.identity);
    if (reconnect) {
      if (known?.info.sid === participantSid && known.isWhole) return known.comeBack(socket, SERVER);
      return send(socket, { case: 'leave', value: { reason: DisconnectReason.STATE_MISMATCH, action: LeaveRequest_Action.RECONNECT } });
    }
    known?.sendAway(DisconnectReason.DUPLICATE_IDENTITY);
    const participant = new Participant(seat, this.participants, () => this.onChange(seat, false));
    const { info, others, media } = participant;
    participant.listen(socket);
    participant.tell({
      case: 'join',
      value: {
        room: { sid: `RM_${seat.room}`, name: seat.room },
        participant: info,
        otherParticipants: others.map((other) => other.info),
        serverInfo: SERVER,
        sifTrailer: SIF_TRAILER,
        pingInterval: 5,
        pingTimeout: 15,
      },
    });
    for (const { sources } of others) for (const source of sources.values()) media.send(source);
    this.participants.add(participant);
    participant.announce();
    this.onChange(seat, true);
    if (publisherOffer) participant.hear({ case: 'offer', value: publisherOffer });
  }

  /** Every signal connection breaks, as if the network had failed. */
  dropSockets() {
    for (const socket of this.sockets.clients) socket.terminate();
  }

  /** Tells every client to open the microphone and the camera, whatever its person wants. */
  openTracks() {
    for (const participant of this.participants)
      for (const { sid } of participant.info.tracks) participant.tell({ case: 'mute', value: { sid, muted: false } });
  }

  /** For everybody, or for one person. */
  closeRoom(room: string, identity?: string) {
    for (const participant of [...this.participants])
      if (participant.seat.room === room && (identity ?? participant.seat.identity) === participant.seat.identity)
        participant.sendAway(identity ? DisconnectReason.PARTICIPANT_REMOVED : DisconnectReason.ROOM_DELETED);
  }

  close() {
    for (const participant of [...this.participants]) participant.leave();
    this.dropSockets();
    this.sockets.close();
  }
}

const parameter = (request: IncomingMessage, name: string) => addressOf(request)?.searchParams.get(name) ?? '';

function readJoinRequest(request: IncomingMessage): JoinRequest | undefined {
  try {
    const wrapped = WrappedJoinRequest.fromBinary(Buffer.from(parameter(request, 'join_request'), 'base64url'));
    const isZipped = wrapped.compression === WrappedJoinRequest_Compression.GZIP;
    return JoinRequest.fromBinary(
      isZipped ? gunzipSync(wrapped.joinRequest, { maxOutputLength: LARGEST_JOIN_REQUEST }) : wrapped.joinRequest,
    );
  } catch {
    return undefined;
  }
}
