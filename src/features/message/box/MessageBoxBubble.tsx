/*
 * Draws the body around a message's parts, with a gutter for the initials on one side and a tail
 * at the foot. Side, colour and spoken label come from the box context; whether initials and tail
 * appear also depends on the place in the run. A text of a few emojis has neither background nor
 * tail.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { OpenerPlace } from '@/platform/motion/hold-and-pull';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { icons } from '@/ui/components/icons/icons';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { useTheme } from '@/ui/design';
import { useMessageBoxContext, useSequence } from './message-box-context';

/** The message's body on its side, with the sender's initials beside the last of a run in a group. */
export function MessageBoxBubble({ children, customStyle }: { children: ReactNode; customStyle?: StyleProp<ViewStyle> }) {
  const { isCurrentUserMessage, senderName, showsSender, emojiCount, sentence } = useMessageBoxContext();
  const { isLastInSequence } = useSequence();
  const { colors } = useTheme();
  const color = isCurrentUserMessage ? colors.bubble_accent : colors.bubble_gray;
  // The gutter stays 32 wide even when it is empty: in a run of three from one sender only the
  // third shows the initials, and the first two bubbles still line up with it.
  return (
    <View style={styles.group}>
      {showsSender && <View style={styles.gutter}>{isLastInSequence && <NameAvatar name={senderName} size={32} />}</View>}
      <View
        accessible
        tabIndex={-1}
        role="article"
        aria-label={sentence}
        style={[styles.bubble, { backgroundColor: emojiCount ? 'transparent' : color }, customStyle]}
      >
        {children}
        <OpenerPlace side={isCurrentUserMessage ? 'left' : 'right'} />
        {!emojiCount && isLastInSequence && (
          <View style={[styles.tail, isCurrentUserMessage ? { right: -9 } : { left: -9 }]}>
            <AppIconComponent name={isCurrentUserMessage ? icons.rightBubble : icons.leftBubble} size={18} color={color} />
          </View>
        )}
      </View>
    </View>
  );
}

/**
 * The tail is 18 in size and set 9 outside the edge, so half of it overlaps the bubble in the same
 * colour.
 */
const styles = StyleSheet.create({
  group: { flexDirection: 'row', alignItems: 'flex-end', gap: 4, maxWidth: '75%', flexShrink: 1 },
  gutter: { width: 32 },
  bubble: { borderRadius: 16, padding: 4, flexShrink: 1, minWidth: 0 },
  // Marks the newest message of a run.
  tail: { position: 'absolute', bottom: -2, pointerEvents: 'none' },
});
