import { useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

/** In the dark scheme own bubbles have the blue of mentions, and on the grey of the others it can't be read. */
export function useMentionColor() {
  const { isCurrentUserMessage } = useMessageBoxContext();
  const { colors, colorScheme } = useTheme();
  if (colorScheme !== 'dark') return undefined;
  return isCurrentUserMessage ? colors.blue_50 : colors.blue_300;
}
