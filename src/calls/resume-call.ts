import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { callWindow } from '@/platform/calls/call-window';
import { callLastHere, enterCall, forgetLastCall } from './call-control';
import { receiveRinging } from './call-events';
import { BACK_WITHIN_MS } from './call-records';
import { getActiveCall, getCallToken } from './call-requests';
import { callsOver, useCallStore } from './call-store';

const isInCall = () => Boolean(useCallStore.getState().activeCallId);

/**
 * Back into the call that this device was in when the app was closed or its page loaded anew. Nobody is heard who was not heard before,
 * and the camera waits for a press. The server may name any call: one that was never on this device, or that nobody waits in any more, only
 * rings.
 */
export const resumeCall = singleFlight(async (ownId: string) => {
  const last = isInCall() ? null : await callLastHere();
  if (!last || (await callWindow.isTaken())) return;
  const call = await getActiveCall().catch((failure) => void log.warn('[Calls] The call under way is not known:', failure));
  if (isInCall()) return;
  if (call === null) return forgetLastCall();
  if (!call || callsOver.has(call.call_id)) return;
  const { call_id: callId, room_name: roomName, conversation_id: conversationId, peer_name: peerName } = call;
  if (callId !== last.callId || Math.abs(clock.now() - last.hereAt) > BACK_WITHIN_MS)
    return void receiveRinging({ callId, roomName, conversationId, callerName: peerName, callType: call.call_type });
  const credentials = await getCallToken(callId).catch(() => undefined);
  if (!credentials || isInCall() || callsOver.has(callId)) return;
  enterCall(
    {
      callId,
      roomName,
      conversationId,
      isInitiator: call.started_by === ownId,
      peerName,
      // The other side's count stands still meanwhile.
      callStartTime: last.seconds ? new Date(clock.now() - last.seconds * 1000) : null,
      isMuted: last.isMuted,
    },
    credentials,
    credentials.call_action_token,
  );
});
