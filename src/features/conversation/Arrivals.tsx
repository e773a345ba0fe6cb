import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { hasOlderMessages } from '@/chat/message-window';
import { getParticipantName } from '@/chat/people-names';
import { useChatStore, useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { messageSentence } from '@/features/message/box/message-sentence';

const MOST = 5;

/**
 * Lets a screen reader say what others write while the conversation is open. The list can't be a live region: rows that are scrolled into
 * view are added to it just like new ones.
 */
export function Arrivals({ conversation }: { conversation: ChatConversation }) {
  const { id } = conversation;
  const userId = useUser()?.id;
  const store = useChatStoreApi();
  const newestId = useChatStore(({ messages, windowEnds }) => (windowEnds[id] ? undefined : messages[id]?.[0]?.id));
  const isEmpty = useChatStore((state) => !state.messages[id]?.length && !hasOlderMessages(state, id));
  /** the newest message so far; whatever is newer gets announced */
  const known = useRef<Pick<ChatMessage, 'id' | 'createdAt'>>(undefined);
  const [arrived, setArrived] = useState<{ id: string; sentence: string }[]>([]);

  useEffect(() => {
    // In an empty conversation the first message is a new one.
    if (isEmpty) known.current ??= { id: '', createdAt: '' };
    const shown = store.getState().messages[id] ?? [];
    const newest = shown.find((message) => message.id === newestId);
    if (!newest) return;
    const last = known.current;
    known.current = newest;
    if (!last || newest.createdAt < last.createdAt) return;
    const at = shown.findIndex((message) => message.id === last.id);
    const since = at < 0 ? shown.filter(({ createdAt }) => createdAt > last.createdAt) : shown.slice(0, at);
    const news = since.filter(({ senderId }) => senderId !== userId).reverse();
    const spoken = news.map((message) => {
      const senderName = getParticipantName(conversation, message.senderId);
      return { id: message.id, sentence: messageSentence({ message, isOwn: false, senderName, status: null }) };
    });
    // Nobody listens to twenty in a row.
    const said = news.length > MOST ? [{ id: newest.id, sentence: `${news.length} new messages` }] : spoken;
    // Screen readers announce only what is added to a live region, so older sentences can go.
    if (said.length) setArrived((before) => [...before, ...said].slice(-2 * MOST));
  }, [store, id, isEmpty, newestId, userId, conversation]);

  // What was taken back isn't read out to anybody who looks for it here.
  const present = useChatStore(({ messages }) =>
    arrived
      .filter((said) => messages[id]?.some((message) => message.id === said.id && !message.deletedAt))
      .map((said) => said.id)
      .join(),
  );

  return (
    <View role="log" aria-live="polite" style={styles.unseen}>
      {arrived.map(({ id, sentence }) => present.includes(id) && <View key={id} role="img" aria-label={sentence} />)}
    </View>
  );
}

const styles = StyleSheet.create({ unseen: { position: 'absolute', width: 1, height: 1, overflow: 'hidden', pointerEvents: 'none' } });
