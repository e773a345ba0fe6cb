import { StyleSheet, View } from 'react-native';
import type { ChatMessage } from '@/chat/chat-message';
import { timeOf } from '@/chat/message-order';
import { getMessagePreviewText } from '@/chat/message-preview';
import { RTEParser } from '@/ui/components/texts/RTEParser';
import { QueltText, SwipeableListItem, useTheme } from '@/ui/design';
import type { ConversationWithNotifications } from './home-conversations';
import { isInArchive } from './home-list';
import { ArchiveMark, RowFrame, rowPadding } from './RowFrame';
import type { ConversationRowActions } from './use-row-actions';

type Props = { message: ChatMessage; conversation: ConversationWithNotifications; userId: string; actions: ConversationRowActions };

/** A message that the home search has found. It opens its conversation at the message. */
export function MessageHitRow({ message, conversation, userId, actions }: Props) {
  const { colors } = useTheme();
  return (
    <SwipeableListItem
      rowId={message.id}
      activeOpacity={0.6}
      backgroundColor={colors.fill_primary}
      containerStyle={rowPadding}
      onPressIn={() => actions.pressIn(conversation.id)}
      onPress={() => actions.openMessage(message)}
    >
      <RowFrame conversation={conversation} at={timeOf(message.createdAt)} marks={isInArchive(conversation, userId) && <ArchiveMark />}>
        <View style={styles.text}>
          <QueltText FootnoteRegular color={colors.labels_secondary} style={styles.label}>
            Message
          </QueltText>
          <RTEParser
            SubheadRegular
            text={getMessagePreviewText(message) || 'Attachment'}
            textColor={colors.figure_secondary}
            numberOfLines={1}
            textStyle={styles.preview}
          />
        </View>
      </RowFrame>
    </SwipeableListItem>
  );
}

const styles = StyleSheet.create({
  text: { flexDirection: 'row', alignItems: 'center' },
  label: { minWidth: 58 },
  preview: { flexShrink: 1 },
});
