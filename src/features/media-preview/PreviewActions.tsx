import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { mayPin } from '@/chat/group-rights';
import { onlyReads } from '@/chat/may-write';
import { startReply } from '@/chat/reply-context';
import { useActiveConversation, useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { saveFile } from '@/features/media/open-file';
import type { Attachments } from '@/messaging/media/attachments';
import { useMessageService } from '@/messaging/use-message-service';
import { navigationRef } from '@/navigation/navigation-ref';
import { ROUTES } from '@/navigation/routes';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { GLYPHS, QueltText, SPACING_8, SPACING_16, SPACING_72, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import type { PreviewEntry } from './use-preview-entries';

export const ACTIONS_HEIGHT = 56;

type Props = { attachments: Attachments; entry: PreviewEntry; onReply: () => void };

/** What can be done with the attachment that is looked at, and with its message. */
export function PreviewActions({ attachments, entry: { message, item }, onReply }: Props) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const conversation = useActiveConversation();
  const userId = useUser()?.id;
  const store = useChatStoreApi();
  const { pinMessage, unpinMessage } = useMessageService();
  const canAct = conversation?.id === message.conversationId;

  const reply = () => {
    if (!conversation) return;
    const index = (message.media ?? []).findIndex(({ id }) => id === item.id);
    startReply(store, message, conversation, Math.max(0, index));
    onReply();
  };
  return (
    <View style={[styles.row, { paddingBottom: bottom + SPACING_8, backgroundColor: colors.fill_primary }]}>
      {canAct && (
        <View style={[styles.pill, { backgroundColor: colors.fill_quaternary_alt }]}>
          {!onlyReads(conversation, userId) && (
            <IconButton aria-label="Reply" onPress={reply} style={styles.button}>
              <Drawing path={mediaPaths.reply} width={24} height={24} color={colors.figure_gray} />
            </IconButton>
          )}
          {mayPin(conversation, userId) && (
            <IconButton
              aria-label={message.isPinned ? 'Unpin' : 'Pin'}
              onPress={() => void (message.isPinned ? unpinMessage : pinMessage)(message.id)}
              style={styles.button}
            >
              <QueltText Title3_Regular color={colors.figure_gray}>
                {GLYPHS[message.isPinned ? 'unpin' : 'pin'].char}
              </QueltText>
            </IconButton>
          )}
          <IconButton
            aria-label="Forward"
            onPress={() =>
              navigationRef.navigate(ROUTES.FORWARD, { conversationId: message.conversationId, messageId: message.id, mediaId: item.id })
            }
            style={styles.button}
          >
            <Drawing path={marks.forward} width={24} height={24} color={colors.figure_gray} />
          </IconButton>
        </View>
      )}
      <IconButton aria-label="Save" onPress={() => void saveFile(attachments, message, item)} style={[styles.button, styles.save]}>
        <Drawing path={mediaPaths.save} width={24} height={24} color={colors.figure_gray} />
      </IconButton>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', justifyContent: 'center', minHeight: ACTIONS_HEIGHT, paddingHorizontal: SPACING_16, paddingTop: SPACING_8 },
  pill: { flexDirection: 'row', gap: SPACING_8, paddingHorizontal: SPACING_8, borderRadius: SPACING_72 },
  button: { width: 40, height: 40 },
  save: { position: 'absolute', right: SPACING_16, top: SPACING_8 },
});
