/*
 * Joins a message's reaction chips with the button that adds one, the picker and the list of
 * people. Two pieces of state say which of the overlays is wanted, and both overlays are handed to
 * ReactionDisplay as children after the chips. Changes go out through onToggleReaction; no
 * reaction is stored here.
 */
import { type Ref, useImperativeHandle, useState } from 'react';
import type { ChatMessage, ChatParticipant } from '@/chat/chat-message';
import { Touchable } from '@/platform/screen/touchable';
import { marks } from '@/ui/components/icons/drawings';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { chip, ReactionDisplay } from './ReactionDisplay';
import { ReactionPicker } from './ReactionPicker';
import { ReactionUsersList } from './ReactionUsersList';
import { groupReactions } from './reactions';

type Props = {
  message: ChatMessage;
  currentUserId: string;
  /** those who may have reacted */
  people?: ChatParticipant[];
  /** Gives a reaction or takes it back. Missing: the reactions can only be looked at. */
  onToggleReaction?: (messageId: string, emoji: string) => void;
  ref?: Ref<{ showReactionPicker: () => void }>;
};

/** A message's reactions: a press gives or takes back one's own, a long one tells who has reacted. */
export function MessageReactions({ message, currentUserId, people, onToggleReaction, ref }: Props) {
  const { colors } = useTheme();
  // Holds the emoji and not its group, so that an open list follows the message. The setter serves
  // directly as the long press handler: it takes the emoji and ignores the users passed as second
  // argument.
  const [shownEmoji, showUsersOf] = useState<string>();
  const [isChoosing, setChoosing] = useState(false);
  // The setter stays the same from draw to draw, so the handle can be made once, with an empty
  // list of dependencies.
  useImperativeHandle(ref, () => ({ showReactionPicker: () => setChoosing(true) }), []);
  const reactions = message.reactions ?? [];
  // Stays undefined without a handler, which at once makes the chips unpressable and leaves out
  // the add button and the picker.
  const toggle = onToggleReaction && ((emoji: string) => onToggleReaction(message.id, emoji));
  // Grouped again on each draw: when the last reaction with this emoji is taken back, find returns
  // undefined and the list goes away.
  const shown = shownEmoji && groupReactions(reactions, currentUserId).find(({ emoji }) => emoji === shownEmoji);
  return (
    <ReactionDisplay reactions={reactions} currentUserId={currentUserId} onReactionPress={toggle} onReactionLongPress={showUsersOf}>
      {toggle && (
        <Touchable
          aria-label="Add Reaction"
          hitSlop={{ top: 4, bottom: 6, right: 8 }}
          onPress={() => setChoosing(true)}
          style={[chip, { backgroundColor: colors.fill_secondary, borderColor: colors.fill_primary }]}
        >
          <Drawing path={marks.plus} width={13} height={13} color={colors.labels_secondary} />
        </Touchable>
      )}
      {toggle && isChoosing && <ReactionPicker onSelectEmoji={toggle} onClose={() => setChoosing(false)} />}
      {shown && <ReactionUsersList group={shown} people={people} onClose={() => showUsersOf(undefined)} />}
    </ReactionDisplay>
  );
}
