import { useCallback, useEffect } from 'react';
import type { UserData } from '@/chat/user-data';
import type { Topic } from '@/line/topic-registry';
import { useChannelOf, useTopic } from '@/line/use-topic';
import { callWindow } from '@/platform/calls/call-window';
import { CALL_EVENTS, receiveCallEvent, receiveRinging } from './call-events';
import { useCallStore } from './call-store';
import { catchUpOnRinging } from './incoming-calls';
import { resumeCall } from './resume-call';
import { voipPushService } from './voip-push-service';

/** Each tab of a browser hears of a call, and none rings while somebody talks in another. */
async function ringHere(told: unknown) {
  const isTalking = Boolean(useCallStore.getState().activeCallId);
  if (isTalking || !(await callWindow.isTaken().catch(() => false))) await receiveRinging(told);
}

/** Follows the signed-in person's calls at the server. */
export function useCallChannel(user: UserData | null) {
  const userId = user?._id;
  const follow = useCallback(
    (topic: Topic) => {
      topic.on('call:incoming', (told) => void ringHere(told));
      for (const type of CALL_EVENTS) topic.on(`call:${type}`, (told) => receiveCallEvent(type, told as Record<string, unknown>, userId));
      return undefined;
    },
    [userId],
  );
  const channel = useChannelOf(useTopic(userId && `call:${userId}`, follow));
  const { isConnected } = channel;

  useEffect(() => {
    // Before the socket connects, since the other side is waiting.
    if (userId) void resumeCall(userId);
    return () => voipPushService.setUserId(undefined);
  }, [userId]);

  // Events that came while this device was offline are lost, so the server is asked.
  useEffect(() => {
    if (!isConnected || !userId) return;
    voipPushService.setUserId(userId);
    void catchUpOnRinging();
    void resumeCall(userId);
  }, [isConnected, userId]);
  return channel;
}
