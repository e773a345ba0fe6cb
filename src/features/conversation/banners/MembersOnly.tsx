/*
 * Chooses between the composer and a note that stands in its place. Two checks decide, whether the
 * person has left and whether they may only read; either is enough to withhold the children. The
 * children are then not mounted at all, so state that lives only inside them is gone when they
 * return.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation } from '@/chat/chat-message';
import { onlyReads } from '@/chat/may-write';
import { useUser } from '@/chat/store/chat-store';
import { useBlock } from '@/features/block/use-block';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { useHasLeft } from '../use-has-left';

/** Shows its children, the composer, only to members who may write. All others read why they can't. */
export function MembersOnly({ conversation, children }: { conversation: ChatConversation; children: ReactNode }) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const userId = useUser()?.id;
  const hasLeft = useHasLeft(conversation.id);
  const { name, isBlocked, toggleBlocked } = useBlock(conversation);
  if (!hasLeft && !onlyReads(conversation, userId)) return children;
  // The order matters, because several reasons can hold at once. Somebody who has left and has
  // also blocked the contact reads that they are no longer in the chat, and gets no Unblock
  // button, since unblocking wouldn't bring them back.
  const sentence = hasLeft
    ? `You are no longer in this ${conversation.type === 'direct' ? 'chat' : 'group'}.`
    : isBlocked
      ? `You have blocked ${name}.`
      : 'Only admins can write in this group.';
  // Nothing stands below the note, so it keeps clear of the screen's lower inset itself: with an
  // inset of 34 the padding is 34 plus SPACING_16. This paddingBottom wins over the general
  // padding in the style.
  return (
    <View role="status" style={[styles.note, { paddingBottom: bottom + SPACING_16, borderTopColor: colors.border_secondary }]}>
      <QueltText SubheadRegular color={colors.figure_secondary} style={styles.text}>
        {sentence}
      </QueltText>
      {isBlocked && !hasLeft && (
        <Touchable hitSlop={8} onPress={toggleBlocked}>
          <QueltText BodyEmphasized color={colors.primary_accent_blue}>
            Unblock
          </QueltText>
        </Touchable>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  note: { alignItems: 'center', gap: SPACING_8, padding: SPACING_16, borderTopWidth: StyleSheet.hairlineWidth },
  text: CENTRED,
});
