/*
 * Draws its children for a member and a line of text for somebody who has left.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation } from '@/chat/chat-message';
import { QueltText, SPACING_16, useTheme } from '@/ui/design';
import { useHasLeft } from './use-has-left';

/** What only members can do. Whoever is removed while they read is told so in its place. */
export function MembersOnly({ conversation, children }: { conversation: ChatConversation; children: ReactNode }) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  // The children are unmounted here, so state they keep in themselves is gone if the person
  // becomes a member again.
  if (!useHasLeft(conversation.id)) return children;
  // `paddingBottom` replaces the bottom part of `padding`: with an inset of 34 the text ends 34 +
  // SPACING_16 above the edge. Every type but 'direct' reads as a group.
  return (
    <View role="status" style={[styles.note, { paddingBottom: bottom + SPACING_16, borderTopColor: colors.border_secondary }]}>
      <QueltText SubheadRegular color={colors.figure_secondary} style={styles.text}>
        {`You are no longer in this ${conversation.type === 'direct' ? 'chat' : 'group'}.`}
      </QueltText>
    </View>
  );
}

const styles = StyleSheet.create({
  note: { padding: SPACING_16, borderTopWidth: StyleSheet.hairlineWidth },
  text: { textAlign: 'center' },
});
