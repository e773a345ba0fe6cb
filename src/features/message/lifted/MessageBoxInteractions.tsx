import { StyleSheet, View, type ViewStyle } from 'react-native';
import { useDialog } from '@/ui/components/overlay/use-dialog';
import { WayOut } from '@/ui/components/overlay/WayOut';
import { closePortalAnimation } from '../box/lifted-message';
import { FloatingEmojiPicker } from './FloatingEmojiPicker';
import { MessageOptions } from './MessageOptions';
import type { MessageActionContext } from './message-options';

type Props = {
  context: MessageActionContext;
  options: { place: ViewStyle; height: number };
  /** missing: there are no reactions to choose from */
  bar?: ViewStyle;
  /** in place of giving the reaction, or taking it back */
  onQuickEmojiSelect?: (emoji: string) => void;
};

/** What can be done with a lifted message: the bar of emojis and the options. */
export function MessageBoxInteractions({ context, options, bar, onQuickEmojiSelect }: Props) {
  const { message, conversation, userId, store } = context;
  const menu = useDialog(true, closePortalAnimation, 'menu');
  const toggle = (emoji: string) => void store.getState().toggleReaction(message.id, emoji, conversation.id);
  const select = (emoji: string) => {
    (onQuickEmojiSelect ?? toggle)(emoji);
    closePortalAnimation();
  };
  const given = (emoji: string) => Boolean(message.reactions?.some((one) => one.emoji === emoji && one.userId === userId));
  return (
    <View ref={menu} role="menu" aria-label="Message options" style={styles.pieces}>
      <View style={[styles.piece, options.place]}>
        <MessageOptions context={context} height={options.height} onChosen={closePortalAnimation} />
      </View>
      {bar && (
        <View style={[styles.piece, bar]}>
          <FloatingEmojiPicker onSelectEmoji={select} given={given} />
        </View>
      )}
      <WayOut role="menuitem" onPress={closePortalAnimation} />
    </View>
  );
}

const styles = StyleSheet.create({
  // The height is 0, so that a press beside the pieces reaches the layer behind them, which closes the menu.
  pieces: { position: 'absolute', top: 0, left: 0, right: 0, height: 0 },
  piece: { position: 'absolute' },
});
