/*
 * Draws the button that swaps the keyboard for the emoji picker and back. Whether the picker is
 * open belongs to the parent: the button asks for a change through onToggleEmojiPicker and moves
 * the focus of the composer's field to match.
 */
import type { StyleProp, ViewStyle } from 'react-native';
import { useKeyboardStatus } from '@/ui/components/fields/keyboard-height';
import { IconButton } from '@/ui/components/icons/IconButton';
import { GLYPHS, QueltText, SPACING_6, SPACING_24, useTheme } from '@/ui/design';
import { useMessageComposerContext } from '../message-composer-context';

/** The keyboard is on its way down by then. */
const KEYBOARD_MS = 100;
const SIZE = SPACING_24 + SPACING_6;

type Props = {
  disabled?: boolean;
  showEmojiPicker: boolean;
  onToggleEmojiPicker: (show: boolean) => void;
  style?: StyleProp<ViewStyle>;
};

/** Puts emojis and GIFs in place of the keyboard, and the keyboard back. */
export function MessageComposerGifButton({ disabled = false, showEmojiPicker, onToggleEmojiPicker, style }: Props) {
  const { textInputRef } = useMessageComposerContext();
  const { colors } = useTheme();
  const hasKeyboard = useKeyboardStatus();
  const toggle = () => {
    if (showEmojiPicker) {
      onToggleEmojiPicker(false);
      // Focusing the field is what brings the keyboard back, after the picker has been told to go.
      textInputRef?.current?.focus();
    } else if (hasKeyboard) {
      // Leaving the field sends the keyboard down, and the picker is asked for 100 ms later so
      // that the two don't compete for the same room. Without a keyboard there is nothing to wait
      // for, and the picker opens at once.
      textInputRef?.current?.blur();
      setTimeout(() => onToggleEmojiPicker(true), KEYBOARD_MS);
    } else onToggleEmojiPicker(true);
  };
  return (
    <IconButton
      aria-label="Emojis and GIFs"
      aria-expanded={showEmojiPicker}
      disabled={disabled}
      hitSlop={4}
      onPress={toggle}
      style={[{ width: SIZE, height: SIZE, opacity: disabled ? 0.5 : 1 }, style]}
    >
      <QueltText
        Title3_Regular
        color={showEmojiPicker ? colors.primary_accent_blue : colors.figure_secondary}
        style={{ pointerEvents: 'none' }}
      >
        {GLYPHS.emoji.char}
      </QueltText>
    </IconButton>
  );
}
