/*
 * Warns in two steps, a cheap check and then a definite answer. A watched query looks for keys of
 * the other person in a direct conversation that isn't marked as encrypted; if the list is empty,
 * the message service is asked about the conversation itself. Only its yes brings up the line.
 */
import { useEffect, useMemo, useState } from 'react';
import { StyleSheet } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { publishedKeys } from '@/crypto/keys/watched-keys';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import { useMessageService } from '@/messaging/use-message-service';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';

/** Says so while the server can read what is written here: somebody who has never signed in has no keys yet. */
export function ClearTextNotice({ conversation }: { conversation: ChatConversation }) {
  const { id, type, isEncrypted, participants } = conversation;
  const { colors } = useTheme();
  const userId = useUser()?.id;
  const { powerSync } = useDatabase();
  const { leavesInClear } = useMessageService();
  // Undefined in groups and in encrypted conversations. Then there is no id, the query is null and
  // the service is never asked.
  const friend = type === 'direct' && !isEncrypted ? participants?.find((one) => one.userId !== userId) : undefined;
  const friendId = friend?.userId;
  const query = useMemo(() => (powerSync && friendId ? publishedKeys(powerSync, friendId) : null), [powerSync, friendId]);
  const { data: keys } = useThrottledWatchedQuery(['keys-of', friendId], query);
  // An empty list means that no keys were found, while undefined means that the query hasn't
  // answered yet. Only the first may lead to the notice.
  const mayBeClear = Boolean(friendId && keys && !keys.length);
  const [isClear, setIsClear] = useState(false);

  // The answer is reset first, so that one conversation's result isn't shown in the next. If the
  // id changes from A to B while A's answer is on its way, the cleanup clears isCurrent and the
  // late answer is dropped. Once keys appear, mayBeClear turns false and the reset takes the line
  // away.
  useEffect(() => {
    setIsClear(false);
    if (!mayBeClear) return;
    let isCurrent = true;
    void leavesInClear(id).then((answer) => isCurrent && setIsClear(answer));
    return () => {
      isCurrent = false;
    };
  }, [id, mayBeClear, leavesInClear]);

  if (!isClear) return null;
  return (
    <QueltText FootnoteRegular role="status" color={colors.text_secondary} style={styles.line}>
      {`${getParticipantDisplayName(friend)} hasn’t signed in yet. Until then the server can read what you write here.`}
    </QueltText>
  );
}

const styles = StyleSheet.create({ line: { textAlign: 'center', paddingHorizontal: SPACING_16, paddingVertical: SPACING_8 } });
