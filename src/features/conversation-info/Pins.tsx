/*
 * Reads the pinned messages of the conversation through the repository and draws them with the
 * message box that is also used elsewhere. The box itself takes no presses; the touchable around
 * it hands the message's id to the caller.
 */
import { useQuery } from '@tanstack/react-query';
import { StyleSheet, View } from 'react-native';
import { logged } from '@/data/read-or';
import { useDatabase } from '@/data/use-database';
import MessageBox from '@/features/message/box/MessageBox';
import { Touchable } from '@/platform/screen/touchable';
import { RowGuard } from '@/ui/components/rows/RowGuard';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { SPACING_8, useTheme } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';
import { TabNote } from './TabNote';

/** The pinned messages as the conversation shows them, the last pinned first. Each leads to its place there. */
export function Pins({ onMessagePress }: { onMessagePress: (messageId: string) => void }) {
  const { colors } = useTheme();
  const { messagesRepo } = useDatabase();
  const { conversation } = useConversationInfoContext();
  const { id } = conversation;
  // The empty default also covers a query that ended without data, so that the checks below can
  // read `length`. With the network mode 'always' the query runs even when the device is offline.
  const { data: pinned = [], isPending } = useQuery({
    queryKey: ['pinned-messages', id],
    queryFn: () => logged('Failed to load pinned messages:', () => messagesRepo.getPinnedMessages(id)),
    networkMode: 'always',
    // Every visit looks anew.
    gcTime: 0,
  });
  if (isPending) return <Waiting text="Loading..." />;
  if (!pinned.length) return <TabNote text="No pinned messages" />;
  // Neighbours are compared within this list, not within the conversation. For the senders A, A, B
  // the first box only opens a sequence, the second only closes it, and the third does both.
  // Beyond either end there is no neighbour, which counts as another sender.
  return (
    <View role="list" style={[styles.list, { backgroundColor: colors.fill_primary }]}>
      {pinned.map((message, at) => (
        <RowGuard key={message.id} what="message">
          <Touchable role="link" activeOpacity={0.8} onPress={() => onMessagePress(message.id)}>
            <View style={styles.still}>
              <MessageBox
                message={message}
                activeDM={conversation}
                isFirstInSequence={pinned[at - 1]?.senderId !== message.senderId}
                isLastInSequence={pinned[at + 1]?.senderId !== message.senderId}
              />
            </View>
          </Touchable>
        </RowGuard>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { borderRadius: 16, paddingVertical: SPACING_8, paddingHorizontal: 12 },
  // The row takes every press: it only leads to the message.
  still: { pointerEvents: 'none' },
});
