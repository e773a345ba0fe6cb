/*
 * Sets the outer row of a message: its side, its distance to its neighbours and a tint while it is
 * the one being scrolled to.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useChatStore } from '@/chat/chat-store';
import { useMessageBoxContext, useSequence } from './message-box-context';

/** Lays a message out on its side and keeps the runs of one sender together. */
export function MessageBoxContainer({ children }: { children: ReactNode }) {
  const { message, isCurrentUserMessage } = useMessageBoxContext();
  const { isFirstInSequence, isLastInSequence } = useSequence();
  // The selector yields a boolean, so a new target redraws only the rows whose answer changes.
  const isTarget = useChatStore((state) => state.scrollToMessage === message.id);
  // Reactions come first, even within a run: their chips hang 18 below the message and need that
  // room.
  const marginBottom = message.reactions?.length ? 18 : isLastInSequence ? 12 : 2;
  return (
    <View
      style={[
        styles.strip,
        { marginTop: isFirstInSequence ? 12 : 2, marginBottom, flexDirection: isCurrentUserMessage ? 'row-reverse' : 'row' },
        isTarget && styles.target,
      ]}
    >
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  strip: { alignItems: 'flex-start', gap: 12 },
  target: { backgroundColor: 'rgba(0, 122, 255, 0.05)' },
});
