import { expect, it } from 'vitest';
import { events } from '@/platform/basics/events';
import { callIsOver, failCall } from './call-control';
import { receiveCallEvent, receiveRinging } from './call-events';
import type { CallEvent } from './call-records';
import { afterEvent, type CallState, callActions, useCallStore } from './call-store';

const call = { callId: 'now', roomName: 'now', conversationId: 'c' };
const ringing = { callId: 'next', conversationId: 'd', initiatedBy: 'Amina', roomName: 'next' };
const at = (state: Partial<CallState>): CallState => ({ ...useCallStore.getInitialState(), ...state });
const shown = ({ activeCallId, callStatus, disconnectReason, incomingCall }: CallState) =>
  [activeCallId, callStatus, disconnectReason, incomingCall?.callId ?? null].join(' ');

it.each<[string, Partial<CallState>, CallEvent, string]>([
  ['an answer', { activeCallId: 'now', callStatus: 'ringing' }, { type: 'answered', callId: 'now' }, 'now active  '],
  ['an answer of another call', { activeCallId: 'now', callStatus: 'ringing' }, { type: 'answered', callId: 'old' }, 'now ringing  '],
  [
    'somebody else who gives up while one talks',
    { activeCallId: 'now', callStatus: 'active', incomingCall: ringing },
    { type: 'cancelled', callId: 'next' },
    'now active  ',
  ],
  ['the end of the call', { activeCallId: 'now', callStatus: 'active' }, { type: 'ended', callId: 'now', reason: 'x' }, 'now ended x '],
  ['an answer after the end', { activeCallId: 'now', callStatus: 'ended' }, { type: 'active', callId: 'now' }, 'now ended  '],
  ['the end of the last call', { activeCallId: 'now', callStatus: 'ringing' }, { type: 'ended', callId: 'old' }, 'now ringing  '],
])('%s changes only the call that it names', (_, before, event, expected) => {
  expect(shown({ ...at(before), ...afterEvent(at(before), event) })).toBe(expected);
});

it('starts each call afresh, and leaves one that is told again as it is', () => {
  callActions.setActiveCall(call);
  callActions.setMuted(true);
  callActions.receive({ type: 'ended', callId: 'now', reason: 'declined', endedBy: 'them' }, 'me');
  callActions.setActiveCall({ ...call, callId: 'second' });
  expect(useCallStore.getState()).toMatchObject({
    callStatus: 'ringing',
    disconnectReason: null,
    otherParticipantEnded: false,
    isMuted: false,
  });
  callActions.receive({ type: 'answered', callId: 'second' });
  callActions.setActiveCall({ ...call, callId: 'second' });
  expect(useCallStore.getState().callStatus).toBe('active');
  callActions.clearActiveCall();
});

it('rings once for a call, and leaves a call whose end is told', () => {
  const told = { callId: 'a', conversationId: 'c', roomName: 'a', callerName: '' };
  receiveRinging({ ...told, roomName: 7 });
  expect(useCallStore.getState().incomingCall).toBeNull();
  receiveRinging(told);
  expect(useCallStore.getState().incomingCall?.initiatedBy).toBe('Unknown Caller');
  receiveCallEvent('timeout', { callId: 'b' }, 'me');
  expect(useCallStore.getState().incomingCall?.callId).toBe('a');
  receiveCallEvent('timeout', { callId: 'a' }, 'me');
  expect(useCallStore.getState().incomingCall).toBeNull();
  receiveRinging({ ...told, callId: 'unnamed' });
  receiveCallEvent('cancelled', {}, 'me');
  expect(useCallStore.getState().incomingCall).toBeNull();
  callActions.setActiveCall(call);
  receiveCallEvent('active', {}, 'me');
  expect(useCallStore.getState().callStatus).toBe('active');
  callActions.clearActiveCall();

  const notices: string[] = [];
  const stop = events.on('toast', (text) => notices.push(text));
  for (const disconnectReason of ['busy', 'constructor']) {
    callActions.setActiveCall({ ...call, callId: disconnectReason, peerName: 'Amina' });
    receiveCallEvent('declined', { callId: disconnectReason, disconnectReason }, 'me');
    expect(useCallStore.getState().activeCallId).toBeNull();
  }
  stop();
  // The reason is the other side's own word.
  expect(notices).toEqual(['Amina is busy.']);
});

it('says why a call failed here until somebody has read it, while the others hear of its end at once', () => {
  callActions.setActiveCall(call);
  const told: string[] = [];
  failCall('now', 'No room', (callId) => told.push(callId));
  receiveCallEvent('ended', { callId: 'now' }, 'me');
  expect(useCallStore.getState()).toMatchObject({ activeCallId: 'now', callStatus: 'failed', errorMessage: 'No room' });
  expect(told).toEqual(['now']);
  // Nobody is busy by reading.
  receiveRinging({ callId: 'later', conversationId: 'c', roomName: 'later' });
  expect(useCallStore.getState().incomingCall?.callId).toBe('later');
  callIsOver('now');
  expect(useCallStore.getState()).toMatchObject({ activeCallId: null, errorMessage: null });
});
