/*
 * Draws an open conversation in two steps: first the header, then the list, the notices and the
 * composer. Search state sits in the outer component, because the header above and the bar below
 * both need it. In the inner one, data runs from channel and history through the timeline to rows,
 * while scroll events go back through the window controller and the scroll management. Whether the
 * person has left decides on the live topic, the notices and what stands in place of the composer.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { View } from 'react-native';
import { fetchNotices } from '@/api/notifications/conversation-notices';
import type { ChatConversation } from '@/chat/chat-message';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import { nameInLine } from '@/chat/people-names';
import { useChatStore, useTypingUsers, useUser } from '@/chat/store/chat-store';
import { MessageInputV2 } from '@/features/composer/MessageInputV2';
import { useLiftedMessage } from '@/features/message/box/lifted-message';
import { MessagePortalRenderer } from '@/features/message/lifted/MessagePortal';
import { useSocket } from '@/line/socket-provider';
import { useFeedKeys } from '@/platform/focus/feed-keys';
import { useMarking } from '@/platform/focus/marked-text';
import { onTap } from '@/platform/motion/on-tap';
import { KeyboardAvoidingView } from '@/platform/screen/keyboard-space';
import { useConversationChannel } from '@/realtime/use-conversation-channel';
import { useTheme } from '@/ui/design';
import { Arrivals } from './Arrivals';
import { ClearTextNotice } from './banners/ClearTextNotice';
import { MembersOnly } from './banners/MembersOnly';
import { MessageRequest } from './banners/MessageRequest';
import { NewIdentityNotice } from './banners/NewIdentityNotice';
import { HiddenMemberNotice } from './banners/WaitingNotice';
import { ChatHeader } from './header/ChatHeader';
import { SearchBar, SearchHeader } from './search/MessageSearch';
import { useMessageSearch } from './search/use-message-search';
import { TypingIndicator } from './TypingIndicator';
import { FirstWords, WayToOlder } from './timeline/FirstWords';
import { JumpToNewest } from './timeline/JumpToNewest';
import { MessageList } from './timeline/MessageList';
import { TimelineRowView } from './timeline/TimelineRowView';
import { useConversationTimeline } from './timeline/use-conversation-timeline';
import { useConversationWindowController } from './timeline/use-conversation-window-controller';
import { useHistoryLoader } from './timeline/use-history-loader';
import { useMessageSequenceFlags } from './timeline/use-message-sequence-flags';
import { useScrollManagement } from './timeline/use-scroll-management';
import { type TimelineRow, useTimelineRows } from './timeline/use-timeline-rows';
import { useConversationVisit } from './use-conversation-visit';
import { useHasLeft } from './use-has-left';
import { useShownConversation } from './use-shown-conversation';

type Props = { conversation: ChatConversation; messageId?: string; source?: string };

/** A conversation with its messages and the composer. */
export function OpenConversation(props: Props) {
  const { conversation, source } = props;
  const { colors } = useTheme();
  const search = useMessageSearch(conversation.id, source);
  // The first render draws only the header, so that a tap is answered in the next frame. The list and the composer follow.
  const [isAnswered, setIsAnswered] = useState(false);
  useEffect(() => {
    // The third argument of `setTimeout` is handed to the setter, so this calls
    // `setIsAnswered(true)`. The cleanup drops the call if the screen closes before the timer
    // fires.
    const timer = setTimeout(setIsAnswered, 0, true);
    return () => clearTimeout(timer);
  }, []);
  return (
    <View style={{ flex: 1, backgroundColor: colors.fill_primary }}>
      {search.isSearchActive ? <SearchHeader {...search} /> : <ChatHeader conversation={conversation} onSearchPress={search.openSearch} />}
      {isAnswered && <Conversation {...props} search={search} />}
    </View>
  );
}

function Conversation({ conversation, messageId, source, search }: Props & { search: ReturnType<typeof useMessageSearch> }) {
  const { id } = conversation;
  // Shared by the rows, the tap on the list and the composer that fills it. It is null while
  // search is active or the person has left, as the composer isn't mounted then, so callers need
  // `?.`.
  const composerRef = useRef<MessageInputHandle>(null);
  // A ref and not state, so that the offset can change with every scroll event without a render.
  // The channel and the scroll management get the same object.
  const scrollOffsetRef = useRef(0);
  const frame = useRef<View>(null);
  useConversationVisit(conversation);
  useFeedKeys();
  useMarking();

  // Leaves the topic when the person is removed from the group, and joins it as soon as they are a member again.
  const hasLeft = useHasLeft(id);
  const channel = useConversationChannel(id, scrollOffsetRef, !hasLeft);
  const history = useHistoryLoader(id);
  // These calls build on each other: the timeline needs the first unread id from the channel and
  // `fetchNextPage` from the history, and the rows need the timeline together with the flags
  // worked out from it.
  const timeline = useConversationTimeline(id, channel.firstUnreadId, history.fetchNextPage);
  const rows = useTimelineRows(timeline, useMessageSequenceFlags(id, timeline));
  // The two edge callbacks go straight to the list. Whatever else the controller returns is passed
  // on to the scroll management, where it is spread last and so wins over a field of the same
  // name.
  const { onNearTop, onNearBottom, ...window } = useConversationWindowController(id, history);
  const { place, isAway, onMove, scrollToEnd } = useScrollManagement({
    conversationId: id,
    scrollOffsetRef,
    saw: channel.saw,
    source,
    ...window,
  });
  // A conversation without an entry in `windowEnds` counts as reaching its newest message.
  const reachesNewest = useChatStore((state) => !state.windowEnds[id]);
  const unreadCount = useChatStore((state) => state.unreadCountWhileScrolledUp[id] ?? 0);
  const setScrollToMessage = useChatStore((state) => state.setScrollToMessage);

  // Hands the message from the route to the store as the scroll target. It runs again for another
  // `messageId`, not on other renders, so the reader isn't pulled back to it.
  useEffect(() => {
    if (messageId) setScrollToMessage(messageId);
  }, [messageId, setScrollToMessage]);

  const shown = useShownConversation(conversation, hasLeft);
  // True when there are rows, no older page is left to fetch and none of the entries is a message.
  // Three notices with nothing older give true; one message among them, or a further page, gives
  // false. Without rows it is false as well, and `FirstWords` stands there instead.
  const hasOnlyNotices = rows.length > 0 && !history.fetchNextPage && !timeline.some(({ type }) => type === 'message');
  // Somebody who was removed can't join the topic, but still fetches the notice that says so.
  const { isConnected } = useSocket();
  const readsNotices = hasLeft ? isConnected : channel.isConnected;
  // Where only lines are left, another device may just have put them away too.
  useEffect(() => {
    // `hasOnlyNotices` isn't read in here but is a dependency on purpose: the notices are fetched
    // again when it flips, as well as after a reconnect.
    if (readsNotices) void fetchNotices(id);
  }, [readsNotices, hasOnlyNotices, id]);
  // Kept between renders, like `renderRow` below, so that the list gets the same values until
  // `shown` changes. `composerRef` can be left out of the dependencies because a ref object stays
  // the same.
  const beginning = useMemo(() => (hasOnlyNotices ? <WayToOlder conversation={shown} /> : undefined), [hasOnlyNotices, shown]);
  const renderRow = useCallback(
    (row: TimelineRow) => <TimelineRowView row={row} conversation={shown} composerRef={composerRef} />,
    [shown],
  );

  // The frame is measured in window coordinates at every layout: a top of 100 and a height of 500
  // are stored as { top: 100, bottom: 600 }. `scrollToEnd` is wrapped so that the press event
  // doesn't arrive as its argument.
  return (
    <>
      <KeyboardAvoidingView behavior="padding" style={{ flex: 1 }}>
        <View
          ref={frame}
          style={{ flex: 1, overflow: 'hidden' }}
          {...onTap(() => composerRef.current?.closeEmojiPicker())}
          onLayout={() =>
            frame.current?.measureInWindow((_, top, __, height) => useLiftedMessage.setState({ frame: { top, bottom: top + height } }))
          }
        >
          <MessageList
            place={place}
            rows={rows}
            renderRow={renderRow}
            reachesNewest={reachesNewest}
            onMove={onMove}
            onNearOldest={onNearTop}
            onNearNewest={onNearBottom}
            isLoadingOlder={history.isLoading}
            beginning={beginning}
          />
          {rows.length === 0 && !history.fetchNextPage && <FirstWords conversation={conversation} />}
          <JumpToNewest isShown={isAway} unreadCount={unreadCount} onPress={() => scrollToEnd()} />
        </View>
        <Arrivals conversation={conversation} />
        <Typing conversation={conversation} />
        {search.isSearchActive ? (
          <SearchBar {...search} />
        ) : (
          <MessageRequest conversation={conversation}>
            <MembersOnly conversation={conversation}>
              <NewIdentityNotice conversation={conversation} />
              <HiddenMemberNotice conversationId={id} />
              <ClearTextNotice conversation={conversation} />
              <MessageInputV2 ref={composerRef} conversation={conversation} onSend={channel.clearFirstUnreadId} />
            </MembersOnly>
          </MessageRequest>
        )}
      </KeyboardAvoidingView>
      <MessagePortalRenderer conversation={shown} />
    </>
  );
}

/** A component of its own: typing events re-render nothing else. */
function Typing({ conversation }: { conversation: ChatConversation }) {
  const userId = useUser()?.id ?? '';
  const all = useTypingUsers(conversation.id);
  const { participants } = conversation;
  // Leaves out the person themselves and everybody without a name. With a = oneself, b = 'Mara'
  // and c unnamed, the result is { b: 'Mara' }. If nobody remains, the object is empty and the
  // indicator is told to be invisible.
  const others = useMemo(() => {
    const named = Object.keys(all).map((id) => [id, nameInLine(participants, id)] as const);
    return Object.fromEntries(named.flatMap(([id, name]) => (name && id !== userId ? [[id, name]] : [])));
  }, [all, userId, participants]);
  return <TypingIndicator typingUsers={others} visible={Object.keys(others).length > 0} conversation={conversation} />;
}
