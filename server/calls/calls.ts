import { randomBytes, randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import { hidesFrom } from '../conversations/blocks';
import type { Membership } from '../conversations/membership';
import type { Channel } from '../realtime/channel';
import type { Connections } from '../realtime/connections';
import type { Caller } from '../rest/http';
import { forbidden, notFound, Refusal } from '../rest/refusal';
import type { Store } from '../store/store';
import type { PhonePushes } from './phone-pushes';
import type { Seat } from './seats';

export type CallType = 'voice' | 'video';
type Guest = {
  /** lets the phone's own call screen end or decline, also before anybody is signed in */
  actionToken: string;
  state: 'ringing' | 'in' | 'out';
  deviceId?: string;
  /** leaves the call for who can't */
  gone?: NodeJS.Timeout;
};
export type Call = {
  id: string;
  conversationId: string;
  type: CallType;
  startedBy: string;
  /** null while it rings */
  answeredAt: number | null;
  /** what the clients encrypt their sound and pictures with */
  key: string;
  guests: Map<string, Guest>;
  timer: NodeJS.Timeout;
};
type End = 'declined' | 'cancelled' | 'timeout' | 'ended';

/** A page that is loaded anew, or a line that broke, is soon back. */
const ARRIVES_WITHIN_MS = 30_000;
/** So long it rings for somebody who can't hear it. */
const BUSY_AFTER_MS = 2000;

const topic = (userId: string) => `call:${userId}`;
const secret = (bytes: number) => randomBytes(bytes).toString('base64');

/** Who calls whom. Every device of everybody concerned hears of each change, with the id of the call that it is about. */
export class Calls {
  private readonly calls = new Map<string, Call>();

  constructor(
    private readonly store: Store,
    private readonly membership: Membership,
    private readonly connections: Connections,
    private readonly phones: PhonePushes,
    private readonly ringMs: number,
    private readonly closeRoom: (room: string, userId?: string) => void,
  ) {}

  private tell(userId: string, event: string, payload: object, isFor: (deviceId: string) => boolean = () => true) {
    for (const channel of this.connections.channels(userId, topic(userId)))
      if (isFor(channel.caller.deviceId)) channel.push(event, payload);
  }

  private tellAll({ id, guests }: Call, event: string, payload: object = {}) {
    for (const userId of guests.keys()) this.tell(userId, event, { callId: id, ...payload });
  }

  nameOf(userId: string) {
    return this.store.get<{ alias: string }>('SELECT alias FROM users WHERE id = ?', userId)?.alias ?? '';
  }

  /** The call with the caller's place in it. */
  find(id: string, userId: string) {
    const call = this.calls.get(id);
    if (!call) throw notFound('Call');
    const guest = call.guests.get(userId);
    if (!guest) throw forbidden('This is not your call.');
    return { call, guest };
  }

  /** Whose action token this is. */
  bearer(id: string, actionToken: string) {
    const call = this.calls.get(id);
    if (!call) throw notFound('Call');
    for (const [userId, guest] of call.guests) if (actionToken && guest.actionToken === actionToken) return userId;
    throw new Refusal(401, 'The action token of this call is missing or wrong.');
  }

  activeFor(userId: string, deviceId?: string) {
    return [...this.calls.values()].find(({ guests }) => {
      const guest = guests.get(userId);
      return guest?.state === 'in' && (!deviceId || guest.deviceId === deviceId);
    });
  }

  start(conversationId: string, type: CallType, { userId, deviceId }: Caller): Call {
    const conversation = this.membership.conversationFor(conversationId, userId);
    const isOpen = conversation.type !== 'direct';
    const former = this.activeFor(userId);
    // Somebody takes a group's call along to another device: the others talk on.
    const goesAlong = isOpen && former?.conversationId === conversationId && former.answeredAt;
    if (!goesAlong) this.leaveFormer(userId);
    // Two who call each other at the same moment are in one call; so is everybody in a group, also those who joined it later.
    const running = [...this.calls.values()].find((call) => call.conversationId === conversationId && (isOpen || call.guests.has(userId)));
    if (running) {
      const guest = running.guests.get(userId);
      if (guest?.state !== 'ringing') running.guests.set(userId, { actionToken: secret(24), ...guest, state: 'ringing' });
      return this.answer(running.id, { userId, deviceId });
    }

    const others = this.membership.activeIds(conversationId).filter((otherId) => otherId !== userId);
    const called = others.filter((otherId) => !hidesFrom(this.store, conversationId, otherId, userId));
    // Whoever is blocked isn't told so: for them it rings, and nobody answers.
    if (!others.length && !this.membership.isBlocked(conversation, userId)) throw new Refusal(409, 'There is nobody here to call.');
    const guest = (state: Guest['state']): Guest => ({ actionToken: secret(24), state });
    const caller: Guest = { ...guest('in'), deviceId };
    const id = randomUUID();
    const call: Call = {
      id,
      conversationId,
      type,
      startedBy: userId,
      answeredAt: null,
      key: secret(32),
      guests: new Map([[userId, caller], ...called.map((other) => [other, guest('ringing')] as const)]),
      timer: setTimeout(() => this.ringsOut(call), this.ringMs),
    };
    this.calls.set(id, call);
    this.awaitArrival(id, userId, caller);
    this.store.insert('calls', { id, conversation_id: conversationId, call_type: type, started_by: userId, started_at: now() });
    for (const [other, guest] of call.guests) {
      if (other === userId) continue;
      this.leaveIfBusy(call, other, guest);
      const invitation = this.invitation(call, other);
      this.tell(other, 'call:incoming', invitation);
      this.phones.ring(other, invitation);
    }
    return call;
  }

  /** Somebody talks, and no other device of theirs is here to ring. */
  private leaveIfBusy({ id }: Call, userId: string, guest: Guest) {
    const talksOn = this.activeFor(userId)?.guests.get(userId)?.deviceId;
    const isBusy = talksOn && this.connections.channels(userId, topic(userId)).every(({ caller }) => caller.deviceId === talksOn);
    if (isBusy) guest.gone ??= setTimeout(() => this.leave(id, userId, 'busy'), BUSY_AFTER_MS);
  }

  private invitation({ id, startedBy, conversationId, type, guests }: Call, userId: string) {
    return {
      callId: id,
      callerId: startedBy,
      callerName: this.nameOf(startedBy),
      conversationId,
      roomName: id,
      callType: type,
      callActionToken: guests.get(userId)?.actionToken,
    };
  }

  /** Whoever comes back in the middle of the ringing hears it too. */
  ringAgain(channel: Channel) {
    const { userId } = channel.caller;
    for (const call of this.calls.values())
      if (call.guests.get(userId)?.state === 'ringing') channel.push('call:incoming', this.invitation(call, userId));
  }

  answer(id: string, { userId, deviceId }: Pick<Caller, 'userId' | 'deviceId'>): Call {
    const { call, guest } = this.find(id, userId);
    // Whoever has left a call that goes on can come back.
    if (guest.state === 'in' || (guest.state === 'out' && !call.answeredAt)) throw new Refusal(409, 'Call is not in ringing state');
    this.leaveFormer(userId);
    Object.assign(guest, { state: 'in', deviceId });
    if (!call.answeredAt) this.store.update('calls', id, { answered_at: now() });
    call.answeredAt ??= Date.now();
    this.awaitArrival(id, userId, guest);
    this.phones.quiet(userId, id, deviceId);
    this.tell(userId, 'call:cancelled', { callId: id, disconnectReason: 'answered_elsewhere' }, (device) => device !== deviceId);
    for (const [other, { state, deviceId: own }] of call.guests)
      if (state === 'in') this.tell(other, 'call:answered', { callId: id, userId }, (device) => device === own);
    // Whoever else has called meanwhile learns that nobody will answer.
    for (const other of this.calls.values()) {
      const place = other.guests.get(userId);
      if (place?.state === 'ringing') this.leaveIfBusy(other, userId, place);
    }
    return call;
  }

  /** Nobody is heard in two calls, also not from two devices. */
  private leaveFormer(userId: string) {
    const former = this.activeFor(userId);
    if (!former) return;
    this.leave(former.id, userId, 'ended');
    this.closeRoom(former.id, userId);
  }

  /** Somebody's client reports that it is connected with the room. */
  joined(id: string, userId: string) {
    const { call, guest } = this.find(id, userId);
    if (guest.state !== 'in') throw new Refusal(409, 'Call is not in valid state');
    this.hasArrived(guest);
    this.tellAll(call, 'call:participant_joined', { userId });
    if (call.answeredAt) this.tellAll(call, 'call:active');
  }

  /** While others talk it has rung out for those who haven't answered. They can still come in by themselves. */
  private ringsOut(call: Call) {
    if (!call.answeredAt) return this.end(call, 'timeout', call.startedBy);
    for (const [userId, guest] of call.guests) {
      if (guest.state !== 'ringing') continue;
      guest.state = 'out';
      this.phones.quiet(userId, call.id);
      this.tell(userId, 'call:cancelled', { callId: call.id, disconnectReason: 'timeout' });
    }
  }

  /** Declines while it rings; afterwards hangs up. A call for two ends with either of them. */
  leave(id: string, userId: string, reason: string) {
    const { call, guest } = this.find(id, userId);
    const wasRinging = guest.state === 'ringing';
    guest.state = 'out';
    clearTimeout(guest.gone);
    if (wasRinging) this.phones.quiet(userId, id);
    const states = [...call.guests.values()].map(({ state }) => state);
    const isOver =
      states.filter((state) => state === 'in').length < 2 && (call.answeredAt || userId === call.startedBy || !states.includes('ringing'));
    if (isOver) return this.end(call, call.answeredAt ? 'ended' : wasRinging ? 'declined' : 'cancelled', userId, reason);
    if (wasRinging) this.tell(userId, 'call:declined', { callId: id, disconnectReason: reason });
    else this.tellAll(call, 'call:participant_left', { userId });
  }

  /** Whoever is out of a group is out of its call too, and can't come back. */
  exclude(conversationId: string, userId: string) {
    for (const call of [...this.calls.values()]) {
      const guest = call.conversationId === conversationId ? call.guests.get(userId) : undefined;
      if (!guest) continue;
      if (guest.state !== 'out') this.leave(call.id, userId, 'removed');
      call.guests.delete(userId);
      if (!this.calls.has(call.id)) continue;
      this.tell(userId, 'call:ended', { callId: call.id, disconnectReason: 'removed' });
      this.closeRoom(call.id, userId);
    }
  }

  mayEnter = ({ room, identity }: Seat) => this.calls.get(room)?.guests.has(identity) ?? true;

  private end(call: Call, end: End, endedBy: string, disconnectReason: string = end) {
    clearTimeout(call.timer);
    for (const { gone } of call.guests.values()) clearTimeout(gone);
    this.calls.delete(call.id);
    this.store.update('calls', call.id, { ended_at: now(), end_reason: end });
    this.tellAll(call, `call:${end}`, { disconnectReason, endedBy });
    for (const [userId, { state }] of call.guests) if (state === 'ringing') this.phones.quiet(userId, call.id);
    this.closeRoom(call.id);
  }

  /** Whoever is gone from the room for good has hung up, also when their client could not say so. */
  follow({ room, identity }: Seat, isHere: boolean) {
    const guest = this.calls.get(room)?.guests.get(identity);
    if (!guest) return;
    this.hasArrived(guest);
    if (!isHere && guest.state === 'in') this.awaitArrival(room, identity, guest);
  }

  private hasArrived(guest: Guest) {
    clearTimeout(guest.gone);
    guest.gone = undefined;
  }

  /** Nobody is left waiting for somebody whose client has failed on the way into the room. */
  private awaitArrival(id: string, userId: string, guest: Guest) {
    clearTimeout(guest.gone);
    guest.gone = setTimeout(() => this.leave(id, userId, 'connection_lost'), ARRIVES_WITHIN_MS);
  }

  /** Whoever asks for a new seat is on the way back. */
  isReturning({ id }: Call, userId: string, guest: Guest) {
    if (guest.gone) this.awaitArrival(id, userId, guest);
  }

  /** Everything that rings has rung long enough. */
  ringOut() {
    for (const call of [...this.calls.values()]) this.ringsOut(call);
  }

  close() {
    for (const { timer, guests } of this.calls.values()) {
      clearTimeout(timer);
      for (const { gone } of guests.values()) clearTimeout(gone);
    }
    // Their rooms close after them.
    this.calls.clear();
  }
}
