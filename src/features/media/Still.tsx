import type { ChatMedia } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import type { AttachmentState } from '@/messaging/media/attachments';
import { ProgressiveImage } from '@/ui/components/ProgressiveImage';
import { VideoStill } from './later-video';
import { fullAddress, smallAddress } from './shown-media';

type Props = { item: ChatMedia; state: AttachmentState; isOwn: boolean };

/** A photo, or the first picture of a video, as small as there is one. Nothing while there is none. */
export function Still({ item, state, isOwn }: Props) {
  const small = smallAddress(item, state, isOwn);
  if (!small) return null;
  // A video without a picture beside it shows its own.
  if (fileTypeOf(item) === 'video' && small === fullAddress(item, state, isOwn)) return <VideoStill address={small} isStill />;
  return <ProgressiveImage source={{ uri: small }} resizeMode="cover" />;
}
