import { stayInUse } from '@/platform/app/in-use';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { callWindow } from '@/platform/calls/call-window';
import { checkAndRequestCallPermissions } from '@/platform/calls/microphone-permission';
import { nativeCalls } from '@/platform/calls/native-calls';
import { keyValue } from '@/platform/storage/key-value';
import { historyChanged } from './call-queries';
import type { CallType } from './call-records';
import { type CallError, endCall, getActiveCall, getCallToken, initiateCall, type OwnCall } from './call-requests';
import { type CallState, callActions, callsOver, talk, useCallStore } from './call-store';
import { phoneCalls } from './phone-calls';

const state = useCallStore.getState;

/** The call that this device is in. It outlives the app, which may have to find its way back. */
const LAST_HERE = 'callLastHere';
const NOTED_EVERY_MS = 1000;

export const callLastHere = async () =>
  JSON.parse((await keyValue.read(LAST_HERE)) ?? 'null') as { callId: string; isMuted: boolean; hereAt: number; seconds?: number } | null;
export const forgetLastCall = () => keyValue.remove(LAST_HERE);

/** A call that has failed, or can't be connected, is none that anybody wants to come back into. */
const callHere = ({ activeCallId, callStatus, livekitToken, livekitUrl }: CallState) =>
  livekitToken && livekitUrl && callStatus !== 'failed' ? activeCallId : null;

let notes: ReturnType<typeof setInterval> | undefined;
useCallStore.subscribe((now, before) => {
  const callId = callHere(now);
  const { isMuted } = now;
  if (callId === callHere(before) && isMuted === before.isMuted) return;
  clearInterval(notes);
  if (!callId) return void forgetLastCall();
  const note = () => keyValue.write(LAST_HERE, JSON.stringify({ callId, isMuted, hereAt: clock.now(), seconds: talk.seconds }));
  void note();
  notes = setInterval(note, NOTED_EVERY_MS);
});

/** A phone rings and talks while nobody looks at it: the line that tells of the end stays open all the same. */
let rest: (() => void) | undefined;
useCallStore.subscribe(({ activeCallId, callStatus, incomingCall }) => {
  const isNeeded = Boolean(incomingCall || (activeCallId && callStatus !== 'failed'));
  if (isNeeded === Boolean(rest)) return;
  rest?.();
  rest = isNeeded ? stayInUse() : undefined;
});

export const enterCall: typeof callActions.setActiveCall = (call, ...rest) => {
  callsOver.delete(call.callId);
  callWindow.take();
  phoneCalls.enter(call.callId);
  events.emit('listens', 'call');
  callActions.setActiveCall(call, ...rest);
};

type Callee = { conversationId: string; name: string; callType?: CallType };

const GIVEN_UP_WITHIN_MS = 30_000;
let starts = 0;

/** Whoever has read that their call failed isn't there any more: if it rings all the same, it ends as soon as the server can be asked. */
async function endUnheard(conversationId: string, start: number) {
  const until = clock.now() + GIVEN_UP_WITHIN_MS;
  let call: OwnCall | null | undefined;
  while (call === undefined && clock.now() < until) {
    await wait(1000);
    call = await getActiveCall().catch(() => undefined);
  }
  const { activeCallId, incomingCall } = state();
  const isElsewhere = start !== starts || activeCallId || incomingCall;
  if (call?.conversation_id === conversationId && !isElsewhere) await tellEnd(call.call_id);
}

/** Rings the others of a conversation. Fails when the server can't start the call; false says that the microphone was refused, or that another call is under way. */
export async function startCall({ conversationId, name, callType = 'voice' }: Callee): Promise<boolean> {
  if (state().activeCallId || !(await checkAndRequestCallPermissions(callType === 'video'))) return false;
  // The server would end that call for this one.
  if (await callWindow.isTaken()) {
    events.emit('toast', 'You are in a call in another window.');
    return false;
  }
  await nativeCalls.allowHeadsets?.();
  const start = ++starts;
  const credentials = await initiateCall(conversationId, callType).catch(async (failure: CallError) => {
    // The call may be ringing already, and only the server's answer have been lost.
    const call = failure.status ? null : await getActiveCall().catch(() => void endUnheard(conversationId, start));
    if (call?.conversation_id !== conversationId) throw failure;
    return getCallToken(call.call_id);
  });
  const { call_id: callId, room_name: roomName, call_action_token: token } = credentials;
  // Another call was answered while this one was being started.
  if (state().activeCallId && state().activeCallId !== callId) {
    await tellEnd(callId);
    return false;
  }
  phoneCalls.start({ callId, callerId: conversationId, callerName: name, conversationId, roomName, hasVideo: callType === 'video' });
  enterCall({ callId, roomName, conversationId, callType, isInitiator: true, peerName: name }, credentials, token);
  return true;
}

/** Why a call ended that nobody here hung up; what was a talk needs no explanation. Anybody may have written the reason. */
const FAREWELLS = new Map<string, (name: string) => string>([
  ['busy', (name) => `${name} is busy.`],
  ['declined', (name) => `${name} declined the call.`],
  ['timeout', (name) => `${name} didn't answer.`],
  ['connection_lost', () => 'The call was interrupted.'],
  ['failed', () => 'The call failed. Please try again.'],
]);

/**
 * Once the store holds no call, its screen goes and the room closes with it: whatever ends a call comes through here, once for each.
 * By itself it is for a call that the server or the other side has ended already.
 */
export function callIsOver(callId: string, reason = 'ended') {
  const { activeCallId, peerName } = state();
  if (activeCallId !== callId) return false;
  callsOver.add(callId);
  callActions.clearActiveCall();
  callWindow.leave();
  phoneCalls.end(callId);
  const text = FAREWELLS.get(reason)?.(peerName || 'The other side');
  if (text) events.emit('toast', text);
  return true;
}

onClearPersonalData('calls', () => {
  const { activeCallId, incomingCall } = state();
  void keyValue.remove(UNTOLD);
  if (activeCallId) callIsOver(activeCallId);
  if (!incomingCall) return;
  phoneCalls.end(incomingCall.callId);
  callActions.clearIncomingCall(incomingCall.callId);
});

/** Left by somebody without a line, whom the others still wait for. */
export const UNTOLD = 'decliningCall';
export const tellLater = (callId: string) => keyValue.write(UNTOLD, JSON.stringify({ callId }));

const tellEnd = (callId: string) =>
  endCall(callId).catch((failure: CallError) => {
    log.error('[ActiveCallScreen] Error with call action:', failure);
    if (!failure.status) return tellLater(callId);
  });

/** For who signs out, in whichever window the call takes place: the others aren't left waiting. */
export async function leaveCall() {
  const last = await callLastHere();
  if (last) await tellEnd(last.callId);
}

/** Ends the active call here and at the server, from whichever button or event. */
export async function hangUp(callId = state().activeCallId, reason?: string) {
  if (!callId) return;
  const isTold = callsOver.has(callId);
  const { conversationId } = state();
  if (!callIsOver(callId, reason) || isTold) return;
  await tellEnd(callId);
  if (conversationId) await historyChanged(conversationId);
}

const OPENS_AGAIN_MS = 3000;
let absence: ReturnType<typeof setTimeout> | undefined;

/** A phone may close the app's window in the middle of a call, and open it anew after a change of its settings. Whoever doesn't come back has left. */
export function showCall(callId: string) {
  clearTimeout(absence);
  return () => {
    absence = setTimeout(() => void hangUp(callId), OPENS_AGAIN_MS);
  };
}

/** The call can't take place here. Its screen says why until somebody leaves it; the others aren't kept waiting. */
export function failCall(callId: string, text: string, tell: (callId: string) => unknown = tellEnd) {
  if (state().activeCallId !== callId || callsOver.has(callId)) return;
  callsOver.add(callId);
  callActions.setCallError(callId, text);
  callWindow.leave();
  phoneCalls.end(callId);
  return tell(callId);
}
