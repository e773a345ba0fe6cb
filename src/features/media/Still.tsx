import { useState } from 'react';
import type { ChatMedia } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { isGif } from '@/messaging/media/attachment-address';
import type { AttachmentState } from '@/messaging/media/attachments';
import { ProgressiveImage } from '@/ui/components/pictures/ProgressiveImage';
import { FileSign } from './FileSign';
import { VideoStill } from './later-video';
import { effectiveUrl } from './shown-media';

type Props = { item: ChatMedia; state: AttachmentState; isOwn: boolean };

/**
 * A photo, or the first picture of a video, as small as there is one. Nothing while there is none. Not every kind of photo can be drawn
 * everywhere.
 */
export function Still({ item, state, isOwn }: Props) {
  const small = effectiveUrl(item, state, isOwn);
  const [undrawable, setUndrawable] = useState('');
  if (!small) return null;
  if (undrawable === small) return <FileSign item={item} />;
  // A video without a picture beside it shows its own.
  if (fileTypeOf(item) === 'video' && small === effectiveUrl(item, state, isOwn, false)) return <VideoStill address={small} isStill />;
  return (
    <ProgressiveImage
      source={{ uri: small }}
      resizeMode="cover"
      isSmall={small === state.preview || isGif(item)}
      isSame
      onError={() => setUndrawable(small)}
    />
  );
}
