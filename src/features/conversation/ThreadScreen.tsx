/*
 * Joins two sources for one thread: a watched query on the local database, and the messages that
 * the thread provider holds in memory. ThreadScreen resolves the user, the stored thread and the
 * conversation, and draws an empty coloured view until all three are there. ThreadView mounts only
 * after that, so it can count on a parent message. When it mounts it asks for the history and
 * marks the thread as read, while the stored replies are already on the screen. The header's way
 * back and a thread that turns out to be missing both end in the same leave function.
 */
import { useNavigation } from '@react-navigation/native';
import { useEffect, useMemo, useRef, useState } from 'react';
import { ActivityIndicator, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useConversationQuery } from '@/api/queries/server-conversation';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { mergeMessages } from '@/chat/merge-messages';
import { getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { storedThread } from '@/data/messages/stored-thread';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import MessageBox from '@/features/message/box/MessageBox';
import { useRouteParams } from '@/navigation/route-params';
import { log } from '@/platform/basics/log';
import { COLUMN } from '@/platform/screen/screen-size';
import { useLiveThread, useThread } from '@/realtime/thread-provider';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { RowGuard } from '@/ui/components/rows/RowGuard';
import { QueltText, useTheme } from '@/ui/design';

/** A message with the replies to it. Without the message there is nothing to show, and the screen leaves by itself. */
export function ThreadScreen() {
  const { threadId = '', conversationId = '' } = useRouteParams<'thread'>();
  const { colors } = useTheme();
  const { powerSync, messagesRepo } = useDatabase();
  const userId = useUser()?.id;
  const { setActiveThread } = useThread();
  const leave = useLeave();

  // Null while the user or the database isn't there yet. The memo hands the hook below the same
  // query object until one of the inputs changes.
  const query = useMemo(
    () => (userId && powerSync && messagesRepo ? storedThread(messagesRepo, conversationId, threadId) : null),
    [userId, powerSync, messagesRepo, conversationId, threadId],
  );
  const { data: thread } = useThrottledWatchedQuery(['thread', conversationId, threadId], query);
  const { data: conversation } = useConversationQuery(conversationId, Boolean(userId));
  // Undefined and null differ here. An undefined thread is not known yet, so the screen waits on
  // the empty view; null means there is none, and the screen leaves. Having no user counts as
  // missing as well.
  const isMissing = !userId || thread === null;
  // Navigating is a side effect, so it waits until the render is done. It relies on leave keeping
  // its identity; a new function in each render would run this again and could go back more than
  // once.
  useEffect(() => {
    if (isMissing) leave();
  }, [isMissing, leave]);

  // Also covers the moment between finding the thread missing and the effect above leaving the
  // screen.
  if (!userId || !thread || !conversation) return <View style={{ flex: 1, backgroundColor: colors.fill_primary }} />;
  return (
    <ScreenFrame
      isList
      title={conversation.type === 'direct' ? 'Thread' : `Thread in ${getConversationName(conversation, userId)}`}
      onLeave={() => setActiveThread(null)}
      goBack={leave}
    >
      <ThreadView threadId={threadId} parentMessage={thread.parent} replies={thread.replies} conversation={conversation} />
    </ScreenFrame>
  );
}

/** Goes back, or to the first screen where a deep link opened this one and there is nothing to go back to. */
function useLeave() {
  const navigation = useNavigation();
  // The outer arrow is the initializer, which useState calls once; the inner one is the function
  // that is kept. So leave stays the same in all renders and can be a dependency of an effect.
  const [leave] = useState(() => () => {
    // With nothing to go back to and route names ['a', 'b'], the history is replaced by the single
    // route 'a'. Without any route name the call does nothing.
    const [first] = navigation.getState()?.routeNames ?? [];
    if (navigation.canGoBack()) navigation.goBack();
    else if (first) navigation.reset({ index: 0, routes: [{ name: first }] } as never);
  });
  return leave;
}

type ViewProps = { threadId: string; parentMessage: ChatMessage; replies: ChatMessage[]; conversation: ChatConversation };

function ThreadView({ threadId, parentMessage, replies, conversation }: ViewProps) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const { threadMessages, loadThreadHistory, markThreadAsRead } = useThread();
  // Starts as true, so that an empty thread first shows the spinner and says that there are no
  // replies only once the history request has ended.
  const [isLoading, setLoading] = useState(true);
  const list = useRef<ScrollView>(null);
  useLiveThread(threadId);

  // The two requests don't wait for each other, and a failure of either is only logged, because
  // the stored replies stay readable. The catch stands before the finally, so the spinner ends
  // after a failure too and no rejection is left unhandled.
  useEffect(() => {
    const failed = (failure: unknown) => log.warn('[Threads] The device shows what it has:', failure);
    loadThreadHistory(threadId)
      .catch(failed)
      .finally(() => setLoading(false));
    markThreadAsRead(threadId).catch(failed);
  }, [threadId, loadThreadHistory, markThreadAsRead]);

  const told = threadMessages[threadId];
  // From the provider's messages only those of this conversation count, without the parent, which
  // has its own place below. With parent p, told [p, a, b] and stored replies [b, c], the merge
  // gets [a, b] and [b, c]. A reply that quotes p is copied with the quote set to null, so the
  // shared object stays as it was; a reply that quotes a keeps its quote.
  const shown = useMemo(() => {
    const own = told?.filter(({ id, conversationId }) => conversationId === conversation.id && id !== parentMessage.id) ?? [];
    // All of them answer the parent, which is on the screen already: its quote is left out.
    return mergeMessages(own, replies).map((reply) =>
      reply.replyToMessageId === parentMessage.id ? { ...reply, replyToMessageId: null } : reply,
    );
  }, [told, replies, conversation.id, parentMessage.id]);

  // The reversed column puts the first child at the bottom, so the end of the content is where the
  // parent stands. Each change of the content's size jumps there without animation, which keeps
  // the parent and the replies next to it in view when more rows arrive. The spinner or the note
  // appears only while there is no reply at all.
  return (
    <ScrollView
      ref={list}
      role="feed"
      style={{ marginBottom: bottom }}
      contentContainerStyle={styles.list}
      onContentSizeChange={() => list.current?.scrollToEnd({ animated: false })}
    >
      <View style={[styles.parent, { borderTopColor: colors.fill_tertiary }]}>
        <MessageBox message={parentMessage} activeDM={conversation} isFirstInSequence inThread />
      </View>
      {shown.map((message) => (
        <RowGuard key={message.id} what="message">
          <MessageBox message={message} activeDM={conversation} isFirstInSequence inThread />
        </RowGuard>
      ))}
      {!shown.length &&
        (isLoading ? (
          <ActivityIndicator aria-label="Loading" color={colors.text_primary} style={styles.note} />
        ) : (
          <QueltText SubheadRegular color={colors.text_secondary} style={styles.note}>
            No replies yet
          </QueltText>
        ))}
    </ScrollView>
  );
}

/**
 * With flexGrow the content is at least as high as the view, so a short thread sits at the bottom
 * edge and not at the top. COLUMN is spread last in the list, so its values win over the ones
 * before it.
 */
const styles = StyleSheet.create({
  // From the bottom up: the parent, the newest reply, then the older ones.
  list: {
    flexGrow: 1,
    flexDirection: 'column-reverse',
    paddingHorizontal: 16,
    paddingTop: 8,
    ...COLUMN,
  },
  parent: { paddingVertical: 16, marginTop: 16, borderTopWidth: 1 },
  note: { marginTop: 16, textAlign: 'center', alignSelf: 'center' },
});
