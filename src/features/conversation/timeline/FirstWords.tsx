import { useMemo } from 'react';
import { StyleSheet } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { onlyReads } from '@/chat/may-write';
import { getConversationAvatar, getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { messagesElsewhere } from '@/data/messages/older-messages';
import { useThrottledWatchedQuery } from '@/data/watched-query';
import Animated, { FadeIn } from '@/platform/screen/motion';
import { useDeviceListener } from '@/realtime/channels-provider';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { QueltText, SPACING_4, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { useHasLeft } from '../use-has-left';

/** A new device learns only after a moment which others there are. */
function useMessagesElsewhere({ id }: ChatConversation) {
  const device = useDeviceListener()?.device;
  const query = useMemo(() => (device ? messagesElsewhere(device.instance.powerSync, device, id) : null), [device, id]);
  return Boolean(useThrottledWatchedQuery(['messages-elsewhere', id], query).data?.length);
}

/** Invites to write where nobody has yet, and says so where others of the person's devices have more. It waits a moment, since messages are often just on their way. */
export function FirstWords({ conversation }: { conversation: ChatConversation }) {
  const { colors } = useTheme();
  const userId = useUser()?.id;
  const isElsewhere = useMessagesElsewhere(conversation);
  if (useHasLeft(conversation.id)) return null;
  const name = getConversationName(conversation, userId) ?? '';
  return (
    <Animated.View entering={FadeIn.delay(300).duration(200)} style={styles.middle}>
      <NameAvatar name={name} picture={getConversationAvatar(conversation, userId)} size={88} />
      <QueltText Title3_Emphasized style={styles.invitation}>
        {isElsewhere || onlyReads(conversation, userId)
          ? name
          : conversation.type === 'direct'
            ? `Say hello to ${name}`
            : 'Say hello to everyone'}
      </QueltText>
      <QueltText SubheadRegular color={colors.figure_secondary} style={styles.text}>
        {isElsewhere ? 'Older messages are on your other device.' : 'There are no messages here yet.'}
      </QueltText>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  middle: { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center', padding: SPACING_24, pointerEvents: 'none' },
  invitation: { marginTop: SPACING_16, marginBottom: SPACING_4, textAlign: 'center' },
  text: { textAlign: 'center' },
});
