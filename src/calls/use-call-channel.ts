import { useCallback, useEffect } from 'react';
import type { UserData } from '@/chat/user-data';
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
      topic.on('call:incoming', (told) => void receiveRinging(told));
      for (const type of CALL_EVENTS) topic.on(`call:${type}`, (told) => receiveCallEvent(type, told as Record<string, unknown>, userId));
      return undefined;
    },
    [userId],
  );
  const channel = useChannelOf(useTopic(userId && `call:${userId}`, follow));
  const { isConnected } = channel;

  useEffect(() => {
    voipPushService.setUserId(userId);
    // The other side is waiting: this comes before the socket is there.
    if (userId) void resumeCall(userId);
  }, [userId]);

  // What happened meanwhile was told to nobody.
  useEffect(() => {
    if (!isConnected || !userId) return;
    void catchUpOnRinging();
    void resumeCall(userId);
  }, [isConnected, userId]);
  return channel;
}
