import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { isRequestTo } from '@/chat/may-write';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { HoldAndPull } from '@/platform/motion/hold-and-pull';
import { useScreenFrame } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { marks } from '@/ui/components/icons/drawings';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MivraText } from '@/ui/design/typography/MivraText';
import { ReactionPicker } from '../reactions/ReactionPicker';
import { ReactionUsersList } from '../reactions/ReactionUsersList';
import { groupReactions, type ReactionGroup } from '../reactions/reactions';
import { useMessageBoxContext } from './message-box-context';

/** The chips that hang below a message. A press gives or takes back one's own reaction, a long one tells who has reacted. */
export function MessageBoxReactions() {
  const { message, activeDM, currentUserId, isCurrentUserMessage, isDeleted, isInPortal } = useMessageBoxContext();
  const store = useChatStoreApi();
  const { colors } = useTheme();
  const { width } = useScreenFrame();
  const [shownEmoji, showUsersOf] = useState<string>();
  const [isChoosing, setChoosing] = useState(false);
  const groups = groupReactions(message.reactions ?? [], currentUserId);
  if (isDeleted || !groups.length) return null;
  const toggle = (emoji: string) => void store.getState().toggleReaction(message.id, emoji, message.conversationId);
  const mayReact = !activeDM || !isRequestTo(activeDM, currentUserId);
  const shown = groups.find(({ emoji }) => emoji === shownEmoji);
  return (
    <View style={[styles.place, isCurrentUserMessage ? styles.end : styles.start]}>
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
            onPress={mayReact ? () => toggle(group.emoji) : undefined}
            onLongPress={() => showUsersOf(group.emoji)}
          />
        ))}
      </ScrollView>
      {mayReact && !isInPortal && (
        <Touchable
          aria-label="Add Reaction"
          hitSlop={{ top: 4, bottom: 6, right: 8 }}
          onPress={() => setChoosing(true)}
          style={[styles.chip, { backgroundColor: colors.fill_secondary, borderColor: colors.fill_primary }]}
        >
          <Drawing path={marks.plus} width={13} height={13} color={colors.labels_secondary} />
        </Touchable>
      )}
      {isChoosing && <ReactionPicker onSelectEmoji={toggle} onClose={() => setChoosing(false)} />}
      {shown && <ReactionUsersList group={shown} onClose={() => showUsersOf(undefined)} />}
    </View>
  );
}

type ChipProps = { group: ReactionGroup; onPress?: () => void; onLongPress: () => void };

function Chip({ group: { emoji, count, hasUserReacted }, onPress, onLongPress }: ChipProps) {
  const { colors } = useTheme();
  return (
    <HoldAndPull onOpen={onLongPress}>
      <Touchable
        aria-label={`${emoji} ${count}`}
        aria-pressed={hasUserReacted}
        hitSlop={{ top: 4, bottom: 6 }}
        onPress={onPress}
        style={[styles.chip, { backgroundColor: colors.fill_secondary, borderColor: colors.fill_primary }]}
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
const WIDEST = 500;

const styles = StyleSheet.create({
  place: { position: 'absolute', bottom: -18, flexDirection: 'row', gap: 4 },
  // The chips may be wider than a short message: they grow towards the middle of the screen.
  start: { left: 8 },
  end: { right: 8 },
  scroller: { flexGrow: 0 },
  chips: { gap: 4 },
  chip: { flexDirection: 'row', alignItems: 'center', height: 24, borderRadius: 16, borderWidth: 1.5, paddingHorizontal: 7, gap: 4 },
  emoji: { fontSize: 12, lineHeight: 17 },
  count: { fontSize: 12, lineHeight: 16, fontFamily: 'Quelt-Medium' },
  own: { fontFamily: 'Quelt-Bold' },
});
