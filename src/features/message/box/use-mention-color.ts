import { useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

/** In the dark scheme own bubbles have the blue of mentions, which need another colour there. */
export function useMentionColor() {
  const { isCurrentUserMessage } = useMessageBoxContext();
  const { colors, colorScheme } = useTheme();
  return isCurrentUserMessage && colorScheme === 'dark' ? colors.blue_50 : undefined;
}
