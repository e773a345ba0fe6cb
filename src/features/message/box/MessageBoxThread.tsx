/*
 * Shows a link to a message's thread and opens it through the shared navigation ref, which lets
 * `openThread` be called from outside a component too.
 */
import { navigationRef } from '@/navigation/navigation-ref';
import { ROUTES } from '@/navigation/routes';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';
import { threadOf } from './thread-of';

export const openThread = (conversationId: string, threadId: string) => navigationRef.navigate(ROUTES.THREAD, { conversationId, threadId });

/** The way from a message to the replies that hang off it. */
export function MessageBoxThread() {
  const { message, isCurrentUserMessage, inThread } = useMessageBoxContext();
  const { colors, colorScheme } = useTheme();
  const threadId = threadOf(message);
  // Inside a thread the link would lead to where the reader already is, so it is left out, as it
  // is for a message without a thread id.
  if (!threadId || inThread) return null;
  return (
    <Touchable
      role="link"
      activeOpacity={0.6}
      hitSlop={8}
      onPress={() => openThread(message.conversationId, threadId)}
      style={{ paddingHorizontal: 10, paddingVertical: 4 }}
    >
      <QueltText SubheadEmphasized color={isCurrentUserMessage && colorScheme === 'dark' ? colors.white : colors.link}>
        Thread
      </QueltText>
    </Touchable>
  );
}
