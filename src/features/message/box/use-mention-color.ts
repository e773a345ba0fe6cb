import { useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

/** Own bubbles are as blue in the dark as mentions are elsewhere. */
export function useMentionColor() {
  const { isCurrentUserMessage } = useMessageBoxContext();
  const { colors, colorScheme } = useTheme();
  return isCurrentUserMessage && colorScheme === 'dark' ? colors.blue_50 : undefined;
}
