/*
 * Draws reactions as a row of chips that scrolls sideways, with the caller's children behind it.
 * The raw reactions pass through groupReactions first, which drops what isn't an emoji, counts the
 * rest and sorts them; each group then becomes one Chip. Presses are only reported to the caller,
 * so a count changes when new reactions come in as props.
 */
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import type { MessageReaction } from '@/data/schema/messages';
import { HoldAndPull } from '@/platform/motion/hold-and-pull';
import { useScreenFrame } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { groupReactions, type ReactionGroup } from './reactions';

type Props = {
  reactions: MessageReaction[];
  currentUserId: string;
  /** missing: the chips only show what was given */
  onReactionPress?: (emoji: string) => void;
  /**
   * The users are the reactions counted in that chip, in the order in which they stand in the
   * message.
   */
  onReactionLongPress?: (emoji: string, users: MessageReaction[]) => void;
  /** stands after the chips */
  children?: ReactNode;
};

/** A chip for each emoji, with how many have given it. Nothing without a reaction that can be shown. */
export function ReactionDisplay({ reactions, currentUserId, onReactionPress, onReactionLongPress, children }: Props) {
  const { width } = useScreenFrame();
  const groups = groupReactions(reactions, currentUserId);
  // Asks the groups and not the reactions: a list that isn't empty can still leave no group once
  // other text is dropped.
  if (!groups.length) return null;
  return (
    <>
      <ScrollView
        horizontal
        showsHorizontalScrollIndicator={false}
        style={[styles.scroller, { maxWidth: Math.min(width, WIDEST) - AROUND }]}
        contentContainerStyle={styles.chips}
      >
        {groups.map((group) => (
          <Chip
            key={group.emoji}
            group={group}
            onPress={onReactionPress && (() => onReactionPress(group.emoji))}
            onLongPress={() => onReactionLongPress?.(group.emoji, group.users)}
          />
        ))}
      </ScrollView>
      {children}
    </>
  );
}

/**
 * A chip can do without onPress but not without onLongPress: ReactionDisplay wraps its own
 * optional handler, so that there is a function to call.
 */
type ChipProps = { group: ReactionGroup; onPress?: () => void; onLongPress: () => void };

/**
 * The long press belongs to HoldAndPull outside, the short one to the Touchable inside. One's own
 * reaction shows in the blue, bold count, and aria-pressed tells a screen reader the same.
 */
function Chip({ group: { emoji, count, hasUserReacted }, onPress, onLongPress }: ChipProps) {
  const { colors } = useTheme();
  return (
    <HoldAndPull onOpen={onLongPress}>
      <Touchable
        aria-label={`${emoji} ${count}`}
        aria-pressed={hasUserReacted}
        hitSlop={{ top: 4, bottom: 6 }}
        onPress={onPress}
        style={[chip, { backgroundColor: colors.fill_secondary, borderColor: colors.fill_primary }]}
      >
        <MivraText style={styles.emoji}>{emoji}</MivraText>
        <MivraText
          color={hasUserReacted ? colors.primary_accent_blue : colors.labels_secondary}
          style={[styles.count, hasUserReacted && styles.own]}
        >
          {count}
        </MivraText>
      </Touchable>
    </HoldAndPull>
  );
}

/** The width of everything beside the chips: margins, the sender's initials in a group, the button that adds a reaction. */
const AROUND = 110;
/**
 * The row stops growing with the screen here: a frame 390 wide leaves the chips 280, one 1200 wide
 * leaves them 390.
 */
const WIDEST = 500;

/**
 * Shared with the add button in MessageReactions, so that both look alike. With the hitSlop of 4
 * above and 6 below, a chip 24 high can be pressed over a height of 34. The const assertion keeps
 * 'row' and 'center' as literals, which the style types ask for.
 */
export const chip = {
  flexDirection: 'row',
  alignItems: 'center',
  height: 24,
  borderRadius: 16,
  borderWidth: 1.5,
  paddingHorizontal: 7,
  gap: 4,
} as const;

const styles = StyleSheet.create({
  scroller: { flexGrow: 0 },
  chips: { gap: 4 },
  emoji: { fontSize: 12, lineHeight: 17 },
  count: { fontSize: 12, lineHeight: 16, fontFamily: 'Quelt-Medium' },
  own: { fontFamily: 'Quelt-Bold' },
});
