/*
 * Opens an action sheet from a button beside a failed message, with retry and delete wired to the
 * message service unless the props bring handlers of their own.
 */
import { useMessageService } from '@/messaging/use-message-service';
import { IconButton } from '@/ui/components/icons/IconButton';
import { useOverlay } from '@/ui/components/overlay/overlay';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

type Props = { onRetry?: () => void; onDelete?: () => void };

/** Stands beside a message that couldn't be sent, and offers what can be done about it. */
export function MessageBoxErrorIndicator({ onRetry, onDelete }: Props) {
  const { message, isDeleted } = useMessageBoxContext();
  const { retryMessage, deleteMessage } = useMessageService();
  const { showOverlay } = useOverlay();
  const { colors } = useTheme();
  // `MessageBoxAutoComposed` checks only the status before it places this part; a failed message
  // that has been deleted is left out here.
  if (message.status !== 'failed' || isDeleted) return null;

  // By default retrying hands over the whole message, deleting just its id.
  const open = () =>
    showOverlay({
      type: 'actionSheet',
      id: message.id,
      title: 'Message failed to send',
      actions: [
        { label: 'Retry', onPress: onRetry ?? (() => retryMessage(message)) },
        { label: 'Delete Message', style: 'destructive', onPress: onDelete ?? (() => deleteMessage(message.id, false)) },
      ],
    });

  return (
    <IconButton aria-label="Not sent: what to do" hitSlop={20} onPress={open} style={{ alignSelf: 'center', marginEnd: 4 }}>
      <QueltText Title2_Regular color={colors.red}>
        {GLYPHS['exclamation-mark-circle-fill'].char}
      </QueltText>
    </IconButton>
  );
}
