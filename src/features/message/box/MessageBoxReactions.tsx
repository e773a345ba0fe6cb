/*
 * Places the reaction chips at a lower corner of the bubble and decides whether they get a handler
 * for toggling.
 */
import { StyleSheet, View } from 'react-native';
import { ownPlace, takesPart } from '@/chat/may-write';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { MessageReactions } from '../reactions/MessageReactions';
import { useMessageBoxContext } from './message-box-context';

/** The reactions that hang below a message. */
export function MessageBoxReactions() {
  const { message, activeDM, currentUserId, isCurrentUserMessage, isDeleted, isInPortal } = useMessageBoxContext();
  const store = useChatStoreApi();
  if (isDeleted) return null;
  // The copy above the conversation gets no handler, nor does a reader for whom `takesPart` fails.
  // Without a conversation there is no membership to check, and reacting is allowed.
  const mayReact = !isInPortal && (!activeDM || takesPart(activeDM, ownPlace(activeDM, currentUserId)));
  const toggle = (messageId: string, emoji: string) => void store.getState().toggleReaction(messageId, emoji, message.conversationId);
  return (
    <View style={[styles.place, isCurrentUserMessage ? styles.end : styles.start]}>
      <MessageReactions
        message={message}
        currentUserId={currentUserId}
        people={activeDM?.participants}
        onToggleReaction={mayReact ? toggle : undefined}
      />
    </View>
  );
}

/**
 * The negative `bottom` hangs the chips 18 below the bubble's edge without adding to its height.
 */
const styles = StyleSheet.create({
  place: { position: 'absolute', bottom: -18, flexDirection: 'row', gap: 4 },
  // The chips may be wider than a short message: they grow towards the middle of the screen.
  start: { left: 8 },
  end: { right: 8 },
});
