/*
 * Renders an empty view as high as the keyboard, or 0. The shared value switches it without a
 * React render, while a new keyboard height rebuilds the style.
 */
import Animated, { type SharedValue, useAnimatedStyle } from '@/platform/motion/motion';
import { useKeyboardHeight } from '@/ui/components/fields/keyboard-height';

/** Takes the keyboard's place while emojis are wanted there. */
export function MessageComposerSpacer({ showEmojiPickerShared }: { showEmojiPickerShared: SharedValue<boolean> }) {
  const height = useKeyboardHeight();
  const room = useAnimatedStyle(
    () => ({ width: '100%', height: showEmojiPickerShared.get() ? height : 0 }),
    [height, showEmojiPickerShared],
  );
  return <Animated.View style={room} />;
}
