import { useFocusEffect } from '@react-navigation/native';
import type { Channel } from 'phoenix';
import { type RefObject, useCallback, useEffect, useState, useTransition } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import { useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { conversationTopic, type Topic } from '@/line/topic-registry';
import { useTopic } from '@/line/use-topic';
import { log } from '@/platform/basics/log';
import { useDeviceListener } from './channels-provider';

export type ConversationChannelState = {
  isConnected: boolean;
  error: null;
  /** Doesn't wait for the answer. */
  sendMessage(event: string, payload: object): void;
  channel: Channel | null;
  /** the first message of somebody else that the reader hasn't seen */
  firstUnreadId: string | null;
  clearFirstUnreadId(): void;
  /** To be told of the newest message of somebody else that can be seen. It counts as read while no other screen covers this one. */
  saw(message: ChatMessage): void;
  /** A change of the window that may wait is still to come. */
  isPending: boolean;
};

/** Keeps the topic of the conversation on the screen joined, and the screen's window in step with it. */
export function useConversationChannel(
  conversationId: string,
  scrollOffsetRef: RefObject<number | null>,
  isMember = true,
): ConversationChannelState {
  const listener = useDeviceListener();
  const store = useChatStoreApi();
  const userId = useUser()?.id;
  const [firstUnread, setFirstUnread] = useState<{ conversationId: string; id: string } | null>(null);
  const [isPending, startTransition] = useTransition();

  useEffect(() => {
    if (!listener || !conversationId) return;
    return listener.conversations.open(conversationId, {
      scrollOffset: () => scrollOffsetRef.current ?? 0,
      onFirstUnread: (id) => setFirstUnread({ conversationId, id }),
      defer: (change) => startTransition(change),
    });
  }, [listener, conversationId, scrollOffsetRef]);
  useFocusEffect(
    useCallback(() => (conversationId ? listener?.conversations.lookAt(conversationId) : undefined), [listener, conversationId]),
  );
  const saw = useCallback((message: ChatMessage) => listener?.conversations.saw(conversationId, message), [listener, conversationId]);

  const install = useCallback(
    (topic: Topic) => {
      topic.onJoin(({ status }) => {
        if (status === 'ok') store.getState().setChannel(topic.channel);
      });
      return () => {
        if (store.getState().channel === topic.channel) store.getState().setChannel(null);
      };
    },
    [store],
  );
  const { topic, isJoined } = useTopic(userId && conversationId && isMember ? conversationTopic(conversationId) : undefined, install);

  const sendMessage = useCallback(
    (event: string, payload: object) => {
      if (topic?.isJoined()) topic.channel.push(event, payload);
      else log.warn('Cannot send message: channel not joined');
    },
    [topic],
  );
  const clearFirstUnreadId = useCallback(() => setFirstUnread(null), []);

  return {
    isConnected: isJoined,
    error: null,
    sendMessage,
    channel: topic?.channel ?? null,
    firstUnreadId: firstUnread?.conversationId === conversationId ? firstUnread.id : null,
    clearFirstUnreadId,
    saw,
    isPending,
  };
}
