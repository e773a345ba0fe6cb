import { useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

/** The colour of what stands beside a message's words. On the blue of own messages in the dark scheme only white can be read. */
export function useQuietColor() {
  const { colors, colorScheme } = useTheme();
  const { isCurrentUserMessage } = useMessageBoxContext();
  return isCurrentUserMessage && colorScheme === 'dark' ? colors.white : colors.labels_secondary;
}
