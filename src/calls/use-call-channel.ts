import { useCallback, useEffect } from 'react';
import type { UserData } from '@/chat/user-data';
import { callWindow } from '@/platform/calls/call-window';
import type { Topic } from '@/realtime/line/topic-registry';
import { useChannelOf, useTopic } from '@/realtime/line/use-topic';
import { CALL_EVENTS, receiveCallEvent, receiveRinging } from './call-events';
import { catchUpOnRinging } from './incoming-calls';
import { resumeCall } from './resume-call';
import { voipPushService } from './voip-push-service';

/** Follows the signed-in person's calls at the server. */
export function useCallChannel(user: UserData | null) {
  const userId = user?._id;
  const follow = useCallback(
    (topic: Topic) => {
      // Each tab of a browser hears it, and none rings while somebody talks in another.
      topic.on('call:incoming', (told) => void callWindow.isTaken().then((isTaken) => isTaken || receiveRinging(told)));
      for (const type of CALL_EVENTS) topic.on(`call:${type}`, (told) => receiveCallEvent(type, told as Record<string, unknown>, userId));
      return undefined;
    },
    [userId],
  );
  const channel = useChannelOf(useTopic(userId && `call:${userId}`, follow));
  const { isConnected } = channel;

  useEffect(() => {
    // The other side is waiting: this comes before the socket is there.
    if (userId) void resumeCall(userId);
    return () => voipPushService.setUserId(undefined);
  }, [userId]);

  // What happened meanwhile was told to nobody.
  useEffect(() => {
    if (!isConnected || !userId) return;
    voipPushService.setUserId(userId);
    void catchUpOnRinging();
    void resumeCall(userId);
  }, [isConnected, userId]);
  return channel;
}
