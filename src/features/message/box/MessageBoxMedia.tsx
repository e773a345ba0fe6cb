import { type ReactNode, useEffect } from 'react';
import { View } from 'react-native';
import { MediaGrid } from '@/features/media/MediaGrid';
import { prepareMediaPreview } from '@/features/media-preview/later-preview';
import { useMessageBoxContext } from './message-box-context';

/** The attachments that can be seen; voice notes have a part of their own. */
export function MessageBoxMedia({ children }: { children?: ReactNode }) {
  const { message, hasMedia } = useMessageBoxContext();
  const seen = hasMedia ? (message.media?.filter(({ type }) => !type.startsWith('audio/')) ?? []) : [];
  const hasSeen = seen.length > 0;
  useEffect(() => {
    if (hasSeen) prepareMediaPreview();
  }, [hasSeen]);
  if (!hasSeen) return null;
  return (
    <>
      {children}
      {/* Without a text the foot follows at once, and needs a gap. */}
      <View style={{ marginBottom: message.content ? 0 : 3 }}>
        <MediaGrid message={message} media={seen} />
      </View>
    </>
  );
}
