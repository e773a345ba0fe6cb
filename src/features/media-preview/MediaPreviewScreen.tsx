import { type ReactNode, useEffect, useRef, useState } from 'react';
import {
  FlatList,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  Pressable,
  StyleSheet,
  useWindowDimensions,
  View,
} from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { onlyReads } from '@/chat/may-write';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import { getParticipantName } from '@/chat/people-names';
import { useActiveConversation, useChatStore, useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { MessageInputV2 } from '@/features/composer/MessageInputV2';
import type { Attachments } from '@/messaging/media/attachments';
import { useAttachments } from '@/messaging/media/use-attachments';
import { useRouteParams } from '@/navigation/route-params';
import { localFormat } from '@/platform/app/time-zone';
import { onArrowKeys } from '@/platform/focus/arrow-keys';
import { KeyboardAvoidingView } from '@/platform/screen/keyboard-space';
import { ScreenTitle } from '@/ui/components/frames/ScreenTitle';
import { BackButton } from '@/ui/components/headers/BackButton';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { Blank } from '@/ui/components/waiting/Blank';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { DarkGround } from '@/ui/design/theme/dark-ground';
import { ACTIONS_HEIGHT, PreviewActions } from './PreviewActions';
import { PreviewPage } from './PreviewPage';
import { PreviewStrip, STRIP_SPACE } from './PreviewStrip';
import { type PreviewEntry, usePreviewEntries } from './use-preview-entries';

const BAR_HEIGHT = 64;
const LOW = 480;

const timeFormat = localFormat('en-US', {
  weekday: 'short',
  day: 'numeric',
  month: 'short',
  hour: 'numeric',
  minute: 'numeric',
  hour12: true,
});

/** Attachments as large as the screen, to swipe through. */
export const MediaPreviewScreen = () => (
  <DarkGround>
    <Preview />
  </DarkGround>
);

function Preview() {
  const params = useRouteParams<'mediaPreviewScreen'>();
  const attachments = useAttachments();
  const entries = usePreviewEntries(params);
  const { colors } = useTheme();
  return (
    <View style={[styles.screen, { backgroundColor: colors.fill_primary }]}>
      {attachments && entries?.length ? (
        <Gallery
          attachments={attachments}
          entries={entries}
          first={Math.max(
            0,
            entries.findIndex(({ item }) => item.id === params.mediaId),
          )}
        />
      ) : (
        <>
          <Bar title="Media Preview" />
          {entries && <Blank glyph="photo-fill" title="Nothing to see" text="What was here is gone, or was never sent to you." />}
        </>
      )}
    </View>
  );
}

/** The answer that is begun here. One from before stays begun, whatever is looked at. */
function useAnswer() {
  const id = useActiveConversation()?.id ?? '';
  const store = useChatStoreApi();
  const [before] = useState(() => store.getState().composerReplyContext);
  const isBegun = useChatStore(({ composerReplyContext: now }) => Boolean(now[id]) && now[id] !== before[id]);
  return { isBegun, callOff: () => isBegun && store.getState().setComposerReplyContext(id, before[id] ?? null) };
}
type Answer = ReturnType<typeof useAnswer>;

function Gallery({ attachments, entries, first }: { attachments: Attachments; entries: PreviewEntry[]; first: number }) {
  const { width, height } = useWindowDimensions();
  const edges = useSafeAreaInsets();
  // On a phone that lies on its side the picture needs the height.
  const hasStrip = entries.length > 1 && height >= LOW;
  /** what the bars cover, at the top as much as at the bottom: a picture stays in the middle when they go */
  const covered = Math.max(edges.top + BAR_HEIGHT, edges.bottom + ACTIONS_HEIGHT + (hasStrip ? STRIP_SPACE : 0));
  const pages = useRef<FlatList<PreviewEntry>>(null);
  const [index, setIndex] = useState(first);
  const [isBare, setBare] = useState(false);
  const at = Math.min(index, entries.length - 1);
  const current = entries[at];
  // A video's own controls take the presses that would bring the bars back.
  const hasOwnControls = (entry: PreviewEntry | undefined) => entry !== undefined && fileTypeOf(entry.item) === 'video';
  const hasBars = !isBare || hasOwnControls(current);

  const composer = useRef<MessageInputHandle>(null);
  const conversation = useActiveConversation();
  const userId = useUser()?.id;
  const answer = useAnswer();
  const isReplying = answer.isBegun && conversation !== null && !onlyReads(conversation, userId);
  const goBack = useGoBack();
  const pressed = () => {
    if (isReplying) answer.callOff();
    else if (!hasOwnControls(current)) setBare(hasBars);
  };

  const turnTo = (next: number) => {
    if (next < 0 || next >= entries.length) return;
    setIndex(next);
    pages.current?.scrollToIndex({ index: next, animated: Math.abs(next - at) === 1 });
  };
  const latest = useRef(turnTo);
  latest.current = turnTo;
  const place = useRef(at);
  place.current = at;
  useEffect(() => onArrowKeys((step) => latest.current(place.current + step)), []);

  // The window has another width: the page stays the one that was looked at.
  useEffect(() => pages.current?.scrollToIndex({ index: place.current, animated: false }), [width]);

  const scrolled = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    const next = Math.round(nativeEvent.contentOffset.x / width);
    if (next !== place.current && Math.abs(nativeEvent.contentOffset.x - next * width) < 2) setIndex(Math.min(next, entries.length - 1));
  };

  return (
    <>
      <FlatList
        ref={pages}
        horizontal
        pagingEnabled
        tabIndex={-1}
        data={entries}
        extraData={at}
        keyExtractor={({ item }) => item.id}
        initialScrollIndex={first}
        getItemLayout={(_, page) => ({ length: width, offset: width * page, index: page })}
        initialNumToRender={1}
        windowSize={3}
        scrollEventThrottle={32}
        onScroll={scrolled}
        showsHorizontalScrollIndicator={false}
        style={StyleSheet.absoluteFill}
        renderItem={({ item: entry, index: page }) => (
          <Pressable accessible={false} tabIndex={-1} onPress={pressed} style={{ width, height }}>
            <PreviewPage
              attachments={attachments}
              entry={entry}
              isCurrent={page === at}
              covered={hasBars || hasOwnControls(entry) ? covered : 0}
            />
          </Pressable>
        )}
      />
      {hasBars && current && (
        <>
          <Title message={current.message} answer={answer} />
          <View style={[styles.bottom, isReplying && { display: 'none' }]}>
            {hasStrip && <PreviewStrip attachments={attachments} entries={entries} index={at} onChoose={turnTo} />}
            <PreviewActions
              attachments={attachments}
              entry={current}
              // The field can take the focus once it has taken the place of these.
              onReply={() => setTimeout(() => composer.current?.keyboardOpen())}
            />
          </View>
        </>
      )}
      {isReplying && (
        <KeyboardAvoidingView behavior="padding" style={styles.bottom}>
          <MessageInputV2 ref={composer} conversation={conversation} onSend={goBack} />
        </KeyboardAvoidingView>
      )}
    </>
  );
}

/** Whose attachment it is, and from when. */
function Title({ message, answer }: { message: ChatMessage; answer: Answer }) {
  const conversation = useActiveConversation();
  const isOwn = useUser()?.id === message.senderId;
  const { colors } = useTheme();
  const name = isOwn ? 'You' : conversation ? getParticipantName(conversation, message.senderId) : 'Media Preview';
  return (
    <Bar title={name} answer={answer}>
      <QueltText FootnoteRegular numberOfLines={1} color={colors.figure_secondary}>
        {timeFormat(new Date(message.createdAt))}
      </QueltText>
    </Bar>
  );
}

function Bar({ title, answer, children }: { title: string; answer?: Answer; children?: ReactNode }) {
  const { colors } = useTheme();
  const { top } = useSafeAreaInsets();
  const goBack = useGoBack();
  /** Unlike the way back it also drops the answer that was begun here. */
  const close = () => {
    answer?.callOff();
    goBack();
  };
  return (
    <View style={[styles.bar, { paddingTop: top + SPACING_8, backgroundColor: colors.fill_primary }]}>
      <BackButton onPress={goBack} />
      <View style={styles.names}>
        <ScreenTitle title={title} tab="Media Preview" HeadlineRegular color={colors.figure_gray} />
        {children}
      </View>
      <IconButton aria-label="Close" hitSlop={20} onPress={close}>
        <Drawing path={marks.close} width={24} height={24} color={colors.figure_gray} />
      </IconButton>
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  bar: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, paddingHorizontal: SPACING_16, paddingBottom: SPACING_12 },
  names: { flex: 1, minWidth: 0 },
  bottom: { position: 'absolute', left: 0, right: 0, bottom: 0 },
});
