/*
 * Draws a row of emoji buttons and reports the pressed one to its parent. It keeps no state:
 * `given` decides the highlight and the spoken label. Its size is computed from constants, so the
 * portal can place the bar before it is laid out.
 */
import { StyleSheet, View } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { floating } from './MessageOptions';

/**
 * Each emoji is also its button's key, so none may stand here twice. One more widens the bar by
 * 36.
 */
export const QUICK_EMOJIS = ['👍', '❤️', '😂', '😮', '😢', '😡', '🔥'];

const BUTTON = 32;
const SPACE = 8;
export const PICKER_HEIGHT = BUTTON + 2 * SPACE;
/**
 * Seven buttons with six gaps of 4 and the space at both ends: 7 * 36 - 4 + 16 = 264.
 */
export const PICKER_WIDTH = QUICK_EMOJIS.length * (BUTTON + 4) - 4 + 2 * SPACE;

type Props = { onSelectEmoji: (emoji: string) => void; given: (emoji: string) => boolean };

/** The reactions that are one press away. Those that the person has given stand out: a press takes them back. */
export function FloatingEmojiPicker({ onSelectEmoji, given }: Props) {
  const { colors } = useTheme();
  return (
    <View style={[styles.bar, { backgroundColor: colors.background_control_primary, borderColor: colors.border_10 }]}>
      {QUICK_EMOJIS.map((emoji) => (
        <Touchable
          key={emoji}
          role="menuitem"
          aria-label={given(emoji) ? `Take back ${emoji}` : `React with ${emoji}`}
          onPress={() => onSelectEmoji(emoji)}
          style={[styles.button, given(emoji) && { backgroundColor: colors.fill_quaternary }]}
        >
          <MivraText style={styles.emoji}>{emoji}</MivraText>
        </Touchable>
      ))}
    </View>
  );
}

/**
 * The padding is one less than SPACE because the border from `floating` takes the other 1. So 48 -
 * 2 * 8 leaves exactly 32 for a button.
 */
const styles = StyleSheet.create({
  bar: { ...floating, flexDirection: 'row', gap: 4, padding: SPACE - 1, height: PICKER_HEIGHT, width: PICKER_WIDTH },
  button: { width: BUTTON, height: BUTTON, borderRadius: 8, alignItems: 'center', justifyContent: 'center' },
  emoji: { fontSize: 18, lineHeight: 26 },
});
