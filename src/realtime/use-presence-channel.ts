/*
 * Keeps people's presence in a store of its own and offers it to the channels context, with ways
 * to read it and to set one's own status. The same topic also serves the device listener, through
 * followPerson.
 */
import { useCallback, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import type { UserData } from '@/chat/user-data';
import type { Topic } from '@/line/topic-registry';
import { useTopic } from '@/line/use-topic';
import type { ChannelsContextValue } from './channels';
import { createPresenceStore, followPresence, updateStatus } from './conversations/presence';
import type { DeviceListener } from './device-listener';

const HERE = ['online', 'away'];

export function usePresenceChannel(user: UserData | null, listener: DeviceListener | null): ChannelsContextValue['presence'] {
  const [store] = useState(createPresenceStore);
  const { presences, error } = useStore(store);
  const follow = useCallback(
    (topic: Topic) => {
      // Both followers hang on one topic, so they are ended together. Either may have given back
      // nothing to call.
      const ends = [followPresence(topic, store), listener?.followPerson(topic)];
      return () => {
        for (const end of ends) end?.();
      };
    },
    [store, listener],
  );
  const userId = user?._id;
  // Until there is a listener, follow is held back, so that both followers start together.
  const { topic, isJoined } = useTopic(userId && `user_presence:${userId}`, listener ? follow : undefined);

  return useMemo(
    () => ({
      presences,
      error,
      isConnected: isJoined,
      updateStatus: (status) => void updateStatus(topic, userId, status, store),
      getFriendPresence: (id) => presences.get(id),
      // Away counts as being there: of three friends who are online, away and offline, two are
      // given back.
      getOnlineFriends: () => [...presences.values()].filter(({ status }) => HERE.includes(status)),
    }),
    [presences, error, isJoined, topic, userId, store],
  );
}
