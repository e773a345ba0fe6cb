/*
 * Turns a notification into one centred line of text, worded with the participants' names and the
 * current user's id. If it is about a pin and carries a message id, the line can be pressed: that
 * puts the id into the chat store as the message to scroll to, and nothing is scrolled here.
 */
import { StyleSheet, View } from 'react-native';
import type { InAppNotification } from '@/api/notifications/notifications-store';
import type { ChatConversation } from '@/chat/chat-message';
import { useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, useTheme } from '@/ui/design';
import { formatSystemNotification, isAboutPin, withKnownNames } from './system-notices';

/** What has happened in the conversation besides messages. A pin leads to its message. */
export function SystemNotice({ notification, conversation }: { notification: InAppNotification; conversation: ChatConversation }) {
  const { colors } = useTheme();
  const userId = useUser()?.id;
  const store = useChatStoreApi();
  // As a constant it stays narrowed to a present id inside the `onPress` closure below.
  const { messageID } = notification;
  const text = (
    <QueltText style={styles.text} color={colors.text_secondary}>
      {formatSystemNotification(withKnownNames(notification, conversation.participants), userId)}
    </QueltText>
  );
  // A pin notice without a message id has nowhere to lead and stays plain text.
  return (
    <View style={styles.place}>
      {isAboutPin(notification) && messageID ? (
        <Touchable activeOpacity={0.7} hitSlop={8} onPress={() => store.getState().setScrollToMessage(messageID)}>
          {text}
        </Touchable>
      ) : (
        text
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  place: { alignItems: 'center', paddingVertical: 8, paddingHorizontal: 16, margin: 4 },
  text: { fontFamily: 'Quelt-Italic', fontSize: 13, textAlign: 'center', opacity: 0.7 },
});
