import { callIsOver } from './call-control';
import { type CallEvent, givenText, readCall } from './call-records';
import { callActions, useCallStore } from './call-store';
import { dismissCall, dismissWaiting, isAnswering, ring, ringForPush } from './incoming-calls';

type Told = Record<string, unknown>;

export const CALL_EVENTS = [
  'answered',
  'active',
  'declined',
  'cancelled',
  'timeout',
  'ended',
  'failed',
  'participant_joined',
  'participant_left',
];
const ENDS = ['declined', 'cancelled', 'timeout', 'ended', 'failed'];

export function receiveRinging(told: unknown) {
  const call = readCall(told);
  return call && ring(call);
}

export function receiveCallEvent(type: string, told: Told, ownId?: string) {
  const { activeCallId: current, incomingCall } = useCallStore.getState();
  // An event without an id means the present call.
  const callId = givenText(told.callId) ?? current ?? incomingCall?.callId;
  if (!callId) return;
  // Answered in another tab of this browser.
  const isElsewhere = type === 'answered' && told.userId === ownId && !isAnswering(callId);
  if (ENDS.includes(type) || isElsewhere) dismissCall(callId);
  if (isElsewhere) dismissWaiting();
  const { disconnectReason: reason, error, endedBy, userId } = told;
  const isOver = () => {
    const { activeCallId, callStatus } = useCallStore.getState();
    return activeCallId === callId && (callStatus === 'ended' || callStatus === 'failed');
  };
  const wasOver = isOver();
  const event = {
    type,
    callId,
    reason: givenText(reason),
    error: givenText(error),
    endedBy: givenText(endedBy),
    userId: givenText(userId) ?? '',
  };
  callActions.receive(event as CallEvent, ownId);
  // What failed here stays on the screen until somebody has read why.
  if (!wasOver && isOver()) callIsOver(callId, type === 'failed' ? type : (useCallStore.getState().disconnectReason ?? type));
}

/** Takes a push that is about a call, whether anybody looks at the app or not; false leaves it to others. */
export async function receiveCallPush(data: Told): Promise<boolean> {
  if (data.type === 'voip_call') {
    const call = readCall(data);
    if (call) await ringForPush(call);
  } else if (data.type === 'voip_call_cancelled') receiveCallEvent('cancelled', data);
  else return false;
  return true;
}
