/*
 * Lays a small sign with the percentage over an attachment while its file is being taken in. It
 * reads the progress from the `takingIn` store by the item's id and draws nothing when there is no
 * entry.
 */
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useStore } from 'zustand';
import type { ChatMedia } from '@/chat/chat-message';
import { QueltText } from '@/ui/design';
import { takingIn } from '../taking-in';

/** How much of a file that was just chosen is here; nothing when all of it is. */
export function Arriving({ item, style }: { item: ChatMedia; style?: StyleProp<ViewStyle> }) {
  // Selects only this item's entry, so progress of other files doesn't render this sign again.
  const taking = useStore(takingIn, (files) => files[item.id]);
  if (!taking) return null;
  // `share` is a fraction: 0.426 shows as 43%.
  const percent = Math.round(taking.share * 100);
  return (
    <View role="progressbar" aria-label={`Adding ${item.name || 'file'}`} aria-valuenow={percent} style={[styles.sign, style]}>
      <QueltText Caption2Emphasized color="#fff">
        {taking.hasNoRoom ? 'No room' : `${percent}%`}
      </QueltText>
    </View>
  );
}

const styles = StyleSheet.create({
  sign: { alignItems: 'center', borderRadius: 6, backgroundColor: 'rgba(0, 0, 0, 0.7)', pointerEvents: 'none' },
});
