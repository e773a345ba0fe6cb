import { callWindow } from '@/platform/call-window';
import { events } from '@/platform/events';
import { log } from '@/platform/log';
import { checkAndRequestCallPermissions } from '@/platform/microphone-permission';
import { phoneCalls } from '@/platform/phone-calls';
import type { CallCredentials, CallType, IncomingCall } from './call-records';
import {
  answerCall,
  type CallError,
  declineCall,
  endCall,
  getActiveCall,
  getCallToken,
  getCallTokenPublic,
  initiateCall,
} from './call-requests';
import { callActions, useCallStore } from './call-store';

const state = useCallStore.getState;

type Callee = { conversationId: string; name: string; callType?: CallType };

const enter: typeof callActions.setActiveCall = (...call) => {
  callWindow.take();
  callActions.setActiveCall(...call);
};

/** Rings the others of a conversation. Fails when the server can't start the call; false says that the microphone was refused. */
export async function startCall({ conversationId, name, callType = 'voice' }: Callee): Promise<boolean> {
  if (state().activeCallId || !(await checkAndRequestCallPermissions(callType === 'video'))) return false;
  const credentials = await initiateCall(conversationId, callType);
  const { call_id: callId, room_name: roomName, call_action_token: token } = credentials;
  phoneCalls.start({ callId, callerId: conversationId, callerName: name, conversationId, roomName, hasVideo: callType === 'video' });
  enter({ callId, roomName, conversationId, callType, isInitiator: true, peerName: name }, credentials, token);
  return true;
}

/** The phone's own interface may have answered already; then the call has a token for whoever answered. */
async function credentialsFor(callId: string, callActionToken?: string): Promise<CallCredentials> {
  try {
    return await answerCall(callId);
  } catch (failure) {
    if ((failure as CallError).status !== 409) throw failure;
    return getCallToken(callId).catch((refusal) =>
      callActionToken ? getCallTokenPublic(callId, callActionToken) : Promise.reject(refusal),
    );
  }
}

/**
 * Answers a ringing call. 'refused' leaves it ringing, since the microphone may still be allowed; so does 'failed', as the line may come
 * back. 'over' says that there is nothing left to answer.
 */
export async function acceptCall(call: IncomingCall, callType: CallType = 'voice'): Promise<'accepted' | 'refused' | 'over' | 'failed'> {
  const { callId, roomName, conversationId, initiatedBy: peerName, callActionToken } = call;
  if (!(await checkAndRequestCallPermissions(callType === 'video'))) return 'refused';
  try {
    const credentials = await credentialsFor(callId, callActionToken);
    if (state().activeCallId && state().activeCallId !== callId) await hangUp();
    enter({ callId, roomName, conversationId, callType, isInitiator: false, peerName }, credentials, callActionToken);
    callActions.receive({ type: 'answered', callId });
    return 'accepted';
  } catch (failure) {
    log.error('[IncomingCallModal] Failed to answer call:', failure);
    const { status = 0 } = failure as CallError;
    if (status !== 404 && status !== 409) return 'failed';
    dismissCall(callId);
    return 'over';
  }
}

/** Takes a ringing call off this device without a word to anybody. */
export function dismissCall(callId: string) {
  phoneCalls.end(callId);
  callActions.clearIncomingCall(callId);
}

export async function rejectCall(callId: string, reason = 'declined') {
  dismissCall(callId);
  await declineCall(callId, reason).catch((failure) => log.error('[IncomingCallModal] Failed to decline call:', failure));
}

/** Why a call ended that nobody here hung up; what was a talk needs no explanation. */
const farewell = (name: string, reason: string) =>
  ({
    busy: `${name} is busy.`,
    declined: `${name} declined the call.`,
    timeout: `${name} didn't answer.`,
    connection_lost: 'The call was interrupted.',
    failed: 'The call failed. Please try again.',
  })[reason];

/** Once the store holds no call, its screen goes and the room closes with it: whatever ends a call comes through here, once for each. */
function leave(callId: string) {
  if (state().activeCallId !== callId) return false;
  phoneCalls.end(callId);
  callWindow.leave();
  callActions.clearActiveCall();
  return true;
}

/** Ends the active call here and at the server, from whichever button or event. */
export async function hangUp(callId = state().activeCallId) {
  if (!callId || !leave(callId)) return;
  await endCall(callId).catch((failure) => log.error('[ActiveCallScreen] Error with call action:', failure));
}

/** The server or the other side has ended the call already. */
export function callIsOver(callId: string, reason: string) {
  const { peerName } = state();
  const text = farewell(peerName ?? 'The other side', reason);
  if (leave(callId) && text) events.emit('notice', text);
}

/** Back into the call that this device was in when the app was closed or its page loaded anew. */
export async function resumeCall(ownId: string) {
  if (state().activeCallId || (await callWindow.isTaken())) return;
  const call = await getActiveCall().catch((failure) => void log.warn('[Calls] The call under way is not known:', failure));
  if (!call || state().activeCallId) return;
  const credentials = await getCallToken(call.call_id).catch(() => undefined);
  if (!credentials || state().activeCallId) return;
  const { call_id: callId, room_name: roomName, conversation_id: conversationId, call_type: callType } = call;
  enter(
    { callId, roomName, conversationId, callType, isInitiator: call.started_by === ownId, peerName: call.peer_name },
    credentials,
    credentials.call_action_token,
  );
}
