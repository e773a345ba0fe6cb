import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { hasOlderMessages } from '@/chat/message-window';
import { getParticipantName } from '@/chat/people-names';
import { useChatStore, useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { messageSentence } from '@/features/message/box/message-sentence';

/**
 * Lets a screen reader say what others write while the conversation is open. The list can't do that: what is scrolled to comes into it
 * just like what is new.
 */
export function Arrivals({ conversation }: { conversation: ChatConversation }) {
  const { id } = conversation;
  const userId = useUser()?.id;
  const store = useChatStoreApi();
  const newestId = useChatStore(({ messages, windowEnds }) => (windowEnds[id] ? undefined : messages[id]?.[0]?.id));
  const isEmpty = useChatStore((state) => !state.messages[id]?.length && !hasOlderMessages(state, id));
  const knownUntil = useRef<number>(undefined);
  const [arrived, setArrived] = useState<{ id: string; sentence: string }>();

  useEffect(() => {
    // Whatever comes first is new then.
    if (isEmpty) knownUntil.current ??= 0;
    const newest = store.getState().messages[id]?.find((message) => message.id === newestId);
    if (!newest) return;
    const at = Date.parse(newest.createdAt);
    const isNew = knownUntil.current !== undefined && at > knownUntil.current;
    knownUntil.current = Math.max(at, knownUntil.current ?? 0);
    if (!isNew || newest.senderId === userId) return;
    const senderName = getParticipantName(conversation, newest.senderId);
    setArrived({ id: newest.id, sentence: messageSentence({ message: newest, isOwn: false, senderName, status: null }) });
  }, [store, id, isEmpty, newestId, userId, conversation]);

  return (
    <View role="log" aria-live="polite" style={styles.unseen}>
      {arrived && <View key={arrived.id} role="img" aria-label={arrived.sentence} />}
    </View>
  );
}

const styles = StyleSheet.create({ unseen: { position: 'absolute', width: 1, height: 1, overflow: 'hidden', pointerEvents: 'none' } });
