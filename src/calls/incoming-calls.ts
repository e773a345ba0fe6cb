import { retrieveUserSessionWithStatus } from '@/api/session/session';
import { clock, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { checkAndRequestCallPermissions } from '@/platform/calls/microphone-permission';
import { nativeCalls } from '@/platform/calls/native-calls';
import { keyValue } from '@/platform/storage/key-value';
import { callIsOver, enterCall, failCall, hangUp, tellLater, UNTOLD } from './call-control';
import type { CallCredentials, CallType, IncomingCall, IncomingCallInfo } from './call-records';
import {
  answerCall,
  type CallError,
  declineCall,
  declineCallPublic,
  endCall,
  getActiveCall,
  getCallToken,
  getCallTokenPublic,
} from './call-requests';
import { callActions, callsOver, useCallStore } from './call-store';
import { phoneCalls } from './phone-calls';

const RINGS_FOR_MS = 45_000;
/** How long answering is retried, so that a short break of the line doesn't cost the call. */
const ANSWERS_WITHIN_MS = 10_000;
const ASKED_AFTER_MS = 1000;

const state = useCallStore.getState;
const isRinging = (callId: string) => state().incomingCall?.callId === callId;

const shownInApp = ({ callId, conversationId, callerId, callerName, roomName, callActionToken }: IncomingCallInfo): IncomingCall => ({
  callId,
  conversationId,
  callerId,
  initiatedBy: callerName,
  roomName,
  callActionToken,
});

type Waiting = { call: IncomingCallInfo; since: number };
/** Those who call while another one does. The first rings on, and they ring when that one is over and nobody talks. */
const waiting = new Map<string, Waiting>();

function ringNext() {
  const { incomingCall, activeCallId } = state();
  if (incomingCall) return;
  if (activeCallId && !callsOver.has(activeCallId)) return dismissWaiting();
  for (const [callId, { call, since }] of waiting) {
    waiting.delete(callId);
    if (callsOver.has(callId) || clock.now() - since >= RINGS_FOR_MS) continue;
    void ring(call, since);
    // Its end may have been told while the line was away.
    return void dismissWhatIsOver();
  }
}
/** Whoever talks, here or in another window, is left in peace. */
export function dismissWaiting() {
  for (const callId of waiting.keys()) dismissCall(callId);
  waiting.clear();
}
useCallStore.subscribe((now, before) => {
  // Whatever has ended the first one goes on with that before.
  if (waiting.size && before.incomingCall && !now.incomingCall) setTimeout(ringNext);
});

/** By the call's age: timers stand still while a phone or a computer sleeps. */
function ringOut(callId: string, since: number) {
  const timer = setInterval(() => {
    if (isRinging(callId) && (isAnswering(callId) || clock.now() - since < RINGS_FOR_MS)) return;
    clearInterval(timer);
    if (isRinging(callId)) dismissCall(callId);
  }, 1000);
}

/** A phone that slept may have missed the end of its own call: the server knows whether it is still in it. */
async function ignoreWhileTalking(call: IncomingCallInfo, activeCallId: string) {
  // Until it has credentials, the call is only being answered.
  const own = state().livekitToken ? await getActiveCall().catch(() => undefined) : undefined;
  if (own === undefined || own?.call_id === activeCallId) return dismissCall(call.callId);
  callIsOver(activeCallId, 'connection_lost');
  return ring(call);
}

/** The channel and a push may both tell of a call, one long after the other. */
export function ring(call: IncomingCallInfo, since = clock.now()): Promise<void> | undefined {
  const { callId, callActionToken } = call;
  const { activeCallId, incomingCall } = state();
  if (callsOver.has(callId)) return void phoneCalls.end(callId);
  if (activeCallId === callId) return;
  if (incomingCall?.callId === callId) {
    if (callActionToken) callActions.setIncomingCall({ ...incomingCall, callActionToken });
    return;
  }
  // Whoever talks, or is about to, isn't disturbed; the person's other devices ring on. Nobody is busy by reading why a call has failed.
  if (activeCallId && !callsOver.has(activeCallId)) return ignoreWhileTalking(call, activeCallId);
  if (incomingCall && isAnswering(incomingCall.callId)) return void dismissCall(callId);
  if (incomingCall) {
    waiting.set(callId, { call, since: waiting.get(callId)?.since ?? since });
    // Its end may have been told while the line was away.
    return dismissWhatIsOver();
  }
  events.emit('callRings', undefined);
  phoneCalls.ring(call);
  callActions.setIncomingCall(shownInApp(call));
  ringOut(callId, since);
}

/**
 * A push may be late, or for somebody who has signed out here without a line. Who calls waits, so the phone rings before the server has said
 * whether it still should.
 */
export async function ringForPush(call: IncomingCallInfo) {
  const { session, isLocked } = await retrieveUserSessionWithStatus();
  if (!session && !isLocked) return dismissCall(call.callId);
  await ring(call);
  await dismissWhatIsOver();
}

/** The phone's own interface may have answered already; then the call has a token for whoever answered. */
async function credentialsFor(callId: string, callActionToken?: string, until = clock.now() + ANSWERS_WITHIN_MS): Promise<CallCredentials> {
  try {
    return await answerCall(callId);
  } catch (failure) {
    const { status } = failure as CallError;
    if (!status && !callsOver.has(callId) && clock.now() < until) {
      await wait(1000);
      return credentialsFor(callId, callActionToken, until);
    }
    if (status !== 409) throw failure;
    return getCallToken(callId).catch((refusal) =>
      callActionToken ? getCallTokenPublic(callId, callActionToken) : Promise.reject(refusal),
    );
  }
}

type Answer = 'accepted' | 'refused' | 'over' | CallError;
const answers = new Map<string, Promise<Answer>>();

/**
 * Answers a ringing call, once, from whichever button. 'refused' leaves it ringing, since the microphone may still be allowed; so does
 * a failure, as the line may come back. 'over' says that there is nothing left to answer.
 */
export function acceptCall(call: IncomingCall, callType: CallType = 'voice'): Promise<Answer> {
  const { callId } = call;
  const answer = answers.get(callId) ?? accept(call, callType).finally(() => answers.delete(callId));
  answers.set(callId, answer);
  return answer;
}

export const isAnswering = (callId: string) => answers.has(callId);

/** Somebody who is asked sees the question at once, unless the phone is locked. */
async function mayTalk(needsCamera: boolean): Promise<boolean> {
  const isPhone = Boolean(nativeCalls.system || nativeCalls.foregroundService);
  const timer = setTimeout(() => callActions.setAsking(isPhone), ASKED_AFTER_MS);
  try {
    return await checkAndRequestCallPermissions(needsCamera);
  } finally {
    clearTimeout(timer);
    callActions.setAsking(false);
  }
}

async function accept(call: IncomingCall, callType: CallType): Promise<Answer> {
  const { callId, roomName, conversationId, initiatedBy: peerName, callActionToken } = call;
  if (!(await mayTalk(callType === 'video'))) return 'refused';
  phoneCalls.answering(callId);
  try {
    const credentials = await credentialsFor(callId, callActionToken);
    if (!callsOver.has(callId) && state().activeCallId !== callId) await hangUp();
    // Declined, or given up by the caller, while the server was asked.
    if (callsOver.has(callId)) {
      phoneCalls.end(callId);
      await endCall(callId).catch(() => {});
      return 'over';
    }
    enterCall({ callId, roomName, conversationId, callType, isInitiator: false, peerName }, credentials, callActionToken);
    callActions.receive({ type: 'answered', callId });
    // Not awaited: the first words must not wait for it.
    void nativeCalls.allowHeadsets?.();
    return 'accepted';
  } catch (failure) {
    log.error('[IncomingCallModal] Failed to answer call:', failure);
    const { status = 0 } = failure as CallError;
    if (status !== 404 && status !== 409) {
      if (isRinging(callId)) phoneCalls.ringOn(callId);
      return failure as CallError;
    }
    callIsOver(callId, 'cancelled');
    dismissCall(callId);
    return 'over';
  }
}

/** Answered in the phone's own call screen: it can't go back to ringing, so the call takes the app's screen at once. */
export async function answerFromPhone(call: IncomingCallInfo) {
  const { callId, roomName, conversationId, callerName: peerName, hasVideo, callActionToken } = call;
  if (callsOver.has(callId)) return phoneCalls.end(callId);
  if (state().activeCallId === callId) return;
  void hangUp();
  const callType = hasVideo ? 'video' : 'voice';
  enterCall({ callId, roomName, conversationId, callType, isInitiator: false, peerName }, undefined, callActionToken);
  const answer = await acceptCall(shownInApp(call), callType);
  if (answer === 'accepted' || answer === 'over') return;
  if (answer === 'refused') log.error('[ActiveCallScreen] Required permissions not granted');
  const text = answer === 'refused' ? 'Microphone permission is required for calls' : `Failed to setup call: ${answer.message}`;
  await failCall(callId, text, () => tellDeclined(callId, 'declined', callActionToken));
}

/** The phone also tells of what the app itself has ended there. */
export async function endFromPhone(callId: string, callActionToken = state().incomingCall?.callActionToken) {
  if (callsOver.has(callId)) return;
  return state().activeCallId === callId ? hangUp(callId) : rejectCall(callId, 'declined', callActionToken);
}

/** Takes a ringing call off this device without a word to anybody. */
export function dismissCall(callId: string) {
  if (state().activeCallId === callId) return;
  callsOver.add(callId);
  callActions.clearIncomingCall(callId);
  phoneCalls.end(callId);
}

export async function rejectCall(callId: string, reason = 'declined', callActionToken?: string) {
  dismissCall(callId);
  await tellDeclined(callId, reason, callActionToken);
}

/** A phone that wakes for a call may have nobody signed in, or no line yet: what could not be told is told when it can. */
async function tellDeclined(callId: string, reason: string, callActionToken?: string) {
  try {
    await declineCall(callId, reason).catch((failure: CallError) => {
      if (failure.status !== 401 || !callActionToken) throw failure;
      return declineCallPublic(callId, reason, callActionToken);
    });
  } catch (failure) {
    log.error('[IncomingCallModal] Failed to decline call:', failure);
    if (!(failure as CallError).status) await tellLater(callId);
  }
}

/** After a time without a line: what was declined or left meanwhile, and whether what rings here still does. */
export async function catchUpOnRinging() {
  const untold = await keyValue.read(UNTOLD);
  if (untold) {
    await keyValue.remove(UNTOLD);
    const { callId } = JSON.parse(untold) as { callId: string };
    await endCall(callId).catch((failure) => log.error('[App] Failed to call decline API:', failure));
  }
  await dismissWhatIsOver();
}

/** Asks the server whether what rings here is still to ring. */
async function dismissWhatIsOver() {
  const { incomingCall } = state();
  if (!incomingCall || isAnswering(incomingCall.callId)) return;
  // 409 says that the call still rings. With a token, or with 403 or 404, it was answered elsewhere or is over.
  const status = await getCallToken(incomingCall.callId).then(
    () => 200,
    (failure: CallError) => failure.status,
  );
  if ((status === 200 || status === 403 || status === 404) && !isAnswering(incomingCall.callId)) dismissCall(incomingCall.callId);
}
