/*
 * Draws the button that sends the composer's message, greyed out while it is disabled. A caller
 * may replace the action, the rule for disabling, or both.
 */
import type { StyleProp, ViewStyle } from 'react-native';
import { log } from '@/platform/log';
import { IconButton } from '@/ui/components/IconButton';
import { GLYPHS, QueltText, SPACING_6, SPACING_24, useTheme } from '@/ui/design';
import { useMessageComposerContext } from './message-composer-context';

type Props = {
  /** in place of the composer's own sending */
  onSend?: () => void;
  /** in place of the composer's own rule */
  disabled?: boolean;
  size?: number;
  style?: StyleProp<ViewStyle>;
};

export function MessageComposerSendButton({ onSend, disabled, size = SPACING_24 + SPACING_6, style }: Props) {
  const { composer } = useMessageComposerContext();
  const { colors } = useTheme();
  // With `??` an explicit `false` counts as an answer: the button then works even while `canSend`
  // is false.
  const isDisabled = disabled ?? !composer.canSend;
  // Only the composer's own sending has its failure logged here; an `onSend` that is given has to
  // deal with its own.
  const send = onSend ?? (() => composer.sendMessage().catch((failure) => log.error('Failed to send message:', failure)));
  return (
    <IconButton
      aria-label="Send"
      disabled={isDisabled}
      hitSlop={isDisabled ? undefined : 8}
      onPress={() => void send()}
      style={[{ width: size, height: size, backgroundColor: isDisabled ? colors.fill_secondary_alt : colors.primary_accent_blue }, style]}
    >
      <QueltText SubheadEmphasized color={isDisabled ? colors.figure_tertiary : colors.white} style={{ pointerEvents: 'none' }}>
        {GLYPHS['arrow-up'].char}
      </QueltText>
    </IconButton>
  );
}
