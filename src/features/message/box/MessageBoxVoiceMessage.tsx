/*
 * Gives each audio attachment a player of its own; `MessageBoxMedia` filters out the same types,
 * so an attachment shows in one of the two, not both.
 */
import { MessageBoxWaveformPlayer } from '@/features/media/MessageBoxWaveformPlayer';
import { useMessageBoxContext } from './message-box-context';

/** What there is to hear in a message. */
export function MessageBoxVoiceMessage() {
  const { message, hasMedia } = useMessageBoxContext();
  if (!hasMedia) return null;
  return message.media
    ?.filter(({ type }) => type.startsWith('audio/'))
    .map((item) => <MessageBoxWaveformPlayer key={item.id} message={message} audioMedia={item} />);
}
