/*
 * Groups a message's reactions by emoji and draws a chip for each group, with the list of people
 * opened from a chip. The reactions come from the message in the context, and a press goes to the
 * chat store, so no count is kept here. The only local state is which emoji's list is open.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useChatStoreApi } from '@/chat/chat-store';
import { HoldAndPull } from '@/platform/hold-and-pull';
import { Touchable } from '@/platform/touchable';
import { useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { useMessageBoxContext } from './message-box-context';
import { ReactionUsersList } from './ReactionUsersList';
import { groupReactions, type ReactionGroup } from './reactions';

/** The chips that hang below a message. A press gives or takes back one's own reaction, a long one tells who has reacted. */
export function MessageBoxReactions() {
  const { message, currentUserId, isDeleted } = useMessageBoxContext();
  const store = useChatStoreApi();
  // The emoji is kept and not its group, so the open list follows the reactions as they change.
  // Once nobody has that emoji any more, no group is found and the list goes away.
  const [shownEmoji, showUsersOf] = useState<string>();
  const groups = groupReactions(message.reactions ?? [], currentUserId);
  // This stands below the hooks, which React needs to be called in the same order on every render.
  if (isDeleted || !groups.length) return null;
  const shown = groups.find(({ emoji }) => emoji === shownEmoji);
  return (
    <View style={styles.chips}>
      {groups.map((group) => (
        <Chip
          key={group.emoji}
          group={group}
          onPress={() => void store.getState().toggleReaction(message.id, group.emoji, message.conversationId)}
          onLongPress={() => showUsersOf(group.emoji)}
        />
      ))}
      {shown && <ReactionUsersList group={shown} onClose={() => showUsersOf(undefined)} />}
    </View>
  );
}

type ChipProps = { group: ReactionGroup; onPress: () => void; onLongPress: () => void };

/**
 * The long press is caught by the wrapper and the short one by the Touchable inside it. The chip
 * is 24 high, and the hitSlop widens what can be pressed to 34. One's own reaction is marked by
 * colour and weight, and by aria-pressed for screen readers.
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

/**
 * The chips are taken out of the layout, so they add no height themselves. At bottom -18, a chip
 * of 24 covers 6 of the box's lower edge and hangs 18 below it, which is the margin
 * MessageBoxContainer leaves. Change the two together, or the chips run into the next message.
 */
const styles = StyleSheet.create({
  chips: { position: 'absolute', left: 8, bottom: -18, flexDirection: 'row', gap: 4 },
  chip: { flexDirection: 'row', alignItems: 'center', height: 24, borderRadius: 16, borderWidth: 1.5, paddingHorizontal: 7, gap: 4 },
  emoji: { fontSize: 12, lineHeight: 17 },
  count: { fontSize: 12, lineHeight: 16, fontFamily: 'Quelt-Medium' },
  own: { fontFamily: 'Quelt-Bold' },
});
