/*
 * Places a message on its side of the list, marks it as scroll target or search hit, and connects
 * it to holding and pulling. The stores are read through selectors that yield booleans, so moving
 * a mark renders the message that loses it and the one that gains it, not the whole list. The
 * finished style goes to `HoldAndPull`, or to a plain view when there are no gestures.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useChatStore } from '@/chat/store/chat-store';
import { HoldAndPull } from '@/platform/motion/hold-and-pull';
import { iconPaths, marks } from '@/ui/components/icons/drawings';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useIsLifted } from './lifted-message';
import { useMessageBoxContext, useSequence } from './message-box-context';
import { spaceAbove, spaceBelow } from './message-spacing';
import { useMessageGestures } from './use-message-gestures';

/** Lays a message out on its side, keeps the runs of one sender together, and takes the gestures for the whole message. */
export function MessageBoxContainer({ children }: { children: ReactNode }) {
  const { message, isCurrentUserMessage, isInPortal } = useMessageBoxContext();
  const sequence = useSequence();
  const gestures = useMessageGestures();
  const isTarget = useChatStore((state) => !isInPortal && state.scrollToMessage === message.id);
  const isHit = useChatStore((state) => !isInPortal && state.messageSearchResults?.[state.messageSearchIndex]?.id === message.id);
  // The copy has the same id as the message in the list, so without the check of `isInPortal` both
  // would turn invisible. The hook stands before the `&&` because it must run at every render.
  const isLifted = useIsLifted(message.id) && !isInPortal;
  // Later entries win: a message that is both target and hit gets the hit's background. In
  // 'row-reverse' the first child stands at the right edge, which puts the error sign outside an
  // own bubble.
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
  if (!gestures) return <View style={style}>{children}</View>;

  return (
    <HoldAndPull
      opener={OPENER}
      onOpen={gestures.longPress}
      onPull={gestures.handleReplyTrigger}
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
/**
 * Made once outside the component, so `HoldAndPull` gets the same object at each render; the sign
 * still follows the theme through its own hook.
 */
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
