/*
 * Follows the signed-in user's inbox topic and lets other code add itself to the listeners for its
 * notifications.
 */
import { useCallback, useMemo, useState } from 'react';
import { useChatStoreApi } from '@/chat/store/chat-store';
import type { UserData } from '@/chat/user-data';
import type { Topic } from '@/line/topic-registry';
import { useChannelOf, useTopic } from '@/line/use-topic';
import type { ChannelsContextValue } from './channels';
import { followInbox, type NotificationListener } from './conversations/inbox';

export function useInboxChannel(user: UserData | null): ChannelsContextValue['inbox'] {
  const store = useChatStoreApi();
  // One set for the life of the component, changed in place. followInbox is given this same set,
  // so a listener added later is in it without a new render or a new follow.
  const [listeners] = useState(() => new Set<NotificationListener>());
  const follow = useCallback((topic: Topic) => followInbox(topic, store, listeners), [store, listeners]);
  const channel = useChannelOf(useTopic(user?._id && `inbox:${user._id}`, follow));

  return useMemo(
    () => ({
      ...channel,
      addNotificationListener: (listener) => void listeners.add(listener),
      removeNotificationListener: (listener) => void listeners.delete(listener),
    }),
    [channel, listeners],
  );
}
