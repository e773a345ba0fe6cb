import type { ReactNode } from 'react';
import { Dimensions, StyleSheet, View } from 'react-native';
import { onlyReads } from '@/chat/may-write';
import { startReply } from '@/chat/reply-context';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { HoldAndPull, type Opening } from '@/platform/motion/hold-and-pull';
import { iconPaths, marks } from '@/ui/components/icons/drawings';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { liftMessage, useIsLifted } from './lifted-message';
import { openThread } from './MessageBoxThread';
import { useMessageBoxContext, useSequence } from './message-box-context';
import { spaceAbove, spaceBelow } from './message-spacing';
import { threadOf } from './thread-of';

/** From this window width on, a click opens the menu at the pointer. In a narrower window it would cover the message. */
const WIDE = 700;

/** Lays a message out on its side and keeps the runs of one sender together. It can be held, and pulled aside to answer it or to open its thread. */
export function MessageBoxContainer({ children }: { children: ReactNode }) {
  const { message, activeDM, isCurrentUserMessage, isInPortal, isStill, isDeleted, composerRef, currentUserId } = useMessageBoxContext();
  const sequence = useSequence();
  const store = useChatStoreApi();
  const isTarget = useChatStore((state) => !isInPortal && state.scrollToMessage === message.id);
  const isHit = useChatStore((state) => !isInPortal && state.messageSearchResults?.[state.messageSearchIndex]?.id === message.id);
  const isLifted = useIsLifted(message.id) && !isInPortal;
  const style = [
    styles.strip,
    {
      marginTop: spaceAbove(sequence),
      marginBottom: spaceBelow(message, sequence),
      flexDirection: isCurrentUserMessage ? ('row-reverse' as const) : ('row' as const),
    },
    isTarget && styles.target,
    isHit && styles.hit,
    isLifted && styles.lifted,
  ];
  if (isInPortal || isStill || !activeDM) return <View style={style}>{children}</View>;

  const open = ({ box, pointer }: Opening) => {
    const isWide = Dimensions.get('window').width >= WIDE;
    liftMessage({ ...sequence, message, conversation: activeDM, composerRef, box, pointer: isWide ? pointer : undefined });
  };
  const threadId = threadOf(message);
  const mayAnswer = threadId || !onlyReads(activeDM, currentUserId);
  const answer = () => {
    if (threadId) return openThread(activeDM.id, threadId);
    startReply(store, message, activeDM);
    composerRef?.current?.keyboardOpen();
  };
  return (
    <HoldAndPull
      opener={OPENER}
      onOpen={isDeleted ? undefined : open}
      onPull={mayAnswer ? answer : undefined}
      mark={<MessageBoxReplyIcon />}
      style={style}
    >
      {children}
    </HoldAndPull>
  );
}

function MenuSign() {
  const { colors } = useTheme();
  return <Drawing path={iconPaths.menu} width={20} height={20} color={colors.labels_secondary} />;
}
const OPENER = { name: 'Message options', sign: <MenuSign /> };

function MessageBoxReplyIcon() {
  const { colors } = useTheme();
  return (
    <View style={[styles.icon, { backgroundColor: colors.fill_tertiary }]}>
      <Drawing path={marks.reply} width={24} height={24} color={colors.figure_gray} />
    </View>
  );
}

const HIT = 'rgba(255, 204, 0, 0.25)';

const styles = StyleSheet.create({
  strip: { alignItems: 'flex-start', gap: 12 },
  target: { backgroundColor: 'rgba(0, 122, 255, 0.05)' },
  // The shadow widens the mark: the bubble covers most of the strip behind it.
  hit: { backgroundColor: HIT, borderRadius: 12, boxShadow: `0 0 0 6px ${HIT}` },
  // Its copy is shown in the same place.
  lifted: { opacity: 0 },
  icon: { width: 40, height: 40, borderRadius: 20, marginLeft: 16, alignItems: 'center', justifyContent: 'center' },
});
