import { VoiceNote } from '@/features/media/VoiceNote';
import { useMessageBoxContext } from './message-box-context';

/** What there is to hear in a message. */
export function MessageBoxVoiceMessage() {
  const { message, hasMedia } = useMessageBoxContext();
  if (!hasMedia) return null;
  return message.media
    ?.filter(({ type }) => type.startsWith('audio/'))
    .map((item) => <VoiceNote key={item.id} message={message} item={item} />);
}
