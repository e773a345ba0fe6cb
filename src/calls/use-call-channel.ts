import { useCallback, useEffect } from 'react';
import type { UserData } from '@/chat/user-data';
import { phoneCalls } from '@/platform/phone-calls';
import type { Topic } from '@/realtime/topic-registry';
import { useTopic } from '@/realtime/use-topic';
import { callIsOver, dismissCall, hangUp, rejectCall, resumeCall } from './call-control';
import type { CallEvent } from './call-records';
import { callActions, useCallStore } from './call-store';

type Told = Record<string, unknown> & { callId?: unknown };

const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
const EVENTS = ['answered', 'active', 'declined', 'cancelled', 'timeout', 'ended', 'failed', 'participant_joined', 'participant_left'];
const ENDS_RINGING = ['declined', 'cancelled', 'timeout', 'ended', 'failed'];

export function receiveRinging(told: Told) {
  const [callId, conversationId, roomName] = [told.callId, told.conversationId, told.roomName].map(text);
  if (!callId || !conversationId || !roomName) return;
  const { activeCallId, incomingCall } = useCallStore.getState();
  if (activeCallId === callId || incomingCall?.callId === callId) return;
  // Whoever talks to somebody, or is being rung by somebody, is busy for the next one.
  if (activeCallId || incomingCall) return void rejectCall(callId, 'busy');
  const callerName = text(told.callerName) ?? 'Unknown Caller';
  const callActionToken = text(told.callActionToken);
  const call = { callId, conversationId, roomName, callActionToken };
  phoneCalls.ring({ ...call, callerId: text(told.callerId) ?? '', callerName, hasVideo: told.callType === 'video' });
  callActions.setIncomingCall({ ...call, initiatedBy: callerName });
}

export function receiveCallEvent(type: string, told: Told, ownId: string) {
  const callId = text(told.callId);
  if (!callId) return;
  if (ENDS_RINGING.includes(type) && useCallStore.getState().incomingCall?.callId === callId) dismissCall(callId);
  const { disconnectReason: reason, error, endedBy, userId } = told;
  // Answered in another tab of this browser.
  if (type === 'answered' && userId === ownId && useCallStore.getState().activeCallId !== callId) dismissCall(callId);
  const event = { type, callId, reason: text(reason), error: text(error), endedBy: text(endedBy), userId: text(userId) ?? '' };
  callActions.receive(event as CallEvent, ownId);
  const { activeCallId, callStatus, disconnectReason } = useCallStore.getState();
  if (activeCallId === callId && (callStatus === 'ended' || callStatus === 'failed'))
    callIsOver(callId, callStatus === 'failed' ? 'failed' : (disconnectReason ?? type));
}

/** Follows the signed-in person's calls, from the server and from the phone's own interface. */
export function useCallChannel(user: UserData | null) {
  const userId = user?._id;
  const follow = useCallback(
    (topic: Topic) => {
      topic.on('call:incoming', (told) => receiveRinging(told as Told));
      for (const type of EVENTS) topic.on(`call:${type}`, (told) => receiveCallEvent(type, told as Told, userId ?? ''));
      return undefined;
    },
    [userId],
  );
  const { isJoined } = useTopic(userId && `call:${userId}`, follow);

  // What happened meanwhile was told to nobody.
  useEffect(() => {
    if (isJoined && userId) void resumeCall(userId);
  }, [isJoined, userId]);

  useEffect(
    () =>
      phoneCalls.listen({
        answered: () => {},
        ended: (callId) => void (useCallStore.getState().activeCallId === callId ? hangUp(callId) : rejectCall(callId)),
        muted: (callId, isMuted) => {
          if (useCallStore.getState().activeCallId === callId) callActions.setMuted(isMuted);
        },
      }),
    [],
  );
}
