import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useChatStore } from '@/chat/store/chat-store';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';

/** Says above the composer why not everybody gets what is written there, with what the person can do about it. */
export function WaitingNotice({ text, children }: { text: string; children?: ReactNode }) {
  const { colors } = useTheme();
  return (
    <View role="status" style={[styles.notice, { borderTopColor: colors.border_secondary }]}>
      <QueltText SubheadRegular style={styles.text}>
        {text}
      </QueltText>
      {children}
    </View>
  );
}

/** A member whom the server names but doesn't show. Messages wait, and are sent by themselves once the list of members is complete. */
export function HiddenMemberNotice({ conversationId }: { conversationId: string }) {
  const hasHiddenMember = useChatStore((state) => state.hasHiddenMember[conversationId]);
  return (
    hasHiddenMember && <WaitingNotice text="Somebody in this group isn’t shown to you. Your messages wait until you can see who it is." />
  );
}

const styles = StyleSheet.create({
  notice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: SPACING_16,
    paddingHorizontal: SPACING_16,
    paddingVertical: SPACING_8,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  text: { flex: 1 },
});
