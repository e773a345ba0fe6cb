import { callWindow } from '@/platform/call-window';
import { events } from '@/platform/events';
import { log } from '@/platform/log';
import { checkAndRequestCallPermissions } from '@/platform/microphone-permission';
import { onClearPersonalData } from '@/platform/personal-data';
import { singleFlight } from '@/platform/single-flight';
import type { CallType } from './call-records';
import { endCall, getActiveCall, getCallToken, initiateCall } from './call-requests';
import { callActions, callsOver, useCallStore } from './call-store';
import { phoneCalls } from './phone-calls';

const state = useCallStore.getState;

export const enterCall: typeof callActions.setActiveCall = (call, ...rest) => {
  callsOver.delete(call.callId);
  callWindow.take();
  callActions.setActiveCall(call, ...rest);
};

type Callee = { conversationId: string; name: string; callType?: CallType };

/** Rings the others of a conversation. Fails when the server can't start the call; false says that the microphone was refused. */
export async function startCall({ conversationId, name, callType = 'voice' }: Callee): Promise<boolean> {
  if (state().activeCallId || !(await checkAndRequestCallPermissions(callType === 'video'))) return false;
  const credentials = await initiateCall(conversationId, callType);
  const { call_id: callId, room_name: roomName, call_action_token: token } = credentials;
  // Somebody was answered while the server was asked.
  if (state().activeCallId && state().activeCallId !== callId) {
    await endCall(callId).catch((failure) => log.error('[ActiveCallScreen] Error with call action:', failure));
    return false;
  }
  phoneCalls.start({ callId, callerId: conversationId, callerName: name, conversationId, roomName, hasVideo: callType === 'video' });
  enterCall({ callId, roomName, conversationId, callType, isInitiator: true, peerName: name }, credentials, token);
  return true;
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
  callsOver.add(callId);
  callActions.clearActiveCall();
  callWindow.leave();
  phoneCalls.end(callId);
  return true;
}

onClearPersonalData('calls', () => {
  const { activeCallId, incomingCall } = state();
  if (activeCallId) leave(activeCallId);
  if (!incomingCall) return;
  phoneCalls.end(incomingCall.callId);
  callActions.clearIncomingCall(incomingCall.callId);
});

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
export const resumeCall = singleFlight(async (ownId: string) => {
  if (state().activeCallId || (await callWindow.isTaken())) return;
  const call = await getActiveCall().catch((failure) => void log.warn('[Calls] The call under way is not known:', failure));
  if (!call || state().activeCallId || callsOver.has(call.call_id)) return;
  const credentials = await getCallToken(call.call_id).catch(() => undefined);
  if (!credentials || state().activeCallId || callsOver.has(call.call_id)) return;
  const { call_id: callId, room_name: roomName, conversation_id: conversationId, call_type: callType } = call;
  enterCall(
    { callId, roomName, conversationId, callType, isInitiator: call.started_by === ownId, peerName: call.peer_name },
    credentials,
    credentials.call_action_token,
  );
});
