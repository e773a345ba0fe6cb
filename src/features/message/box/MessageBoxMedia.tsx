import type { ReactNode } from 'react';
import { View } from 'react-native';
import { MediaGrid } from '@/features/media/MediaGrid';
import { useMessageBoxContext } from './message-box-context';

/** The attachments that can be seen; voice notes have a part of their own. */
export function MessageBoxMedia({ children }: { children?: ReactNode }) {
  const { message, hasMedia } = useMessageBoxContext();
  const seen = hasMedia ? (message.media?.filter(({ type }) => !type.startsWith('audio/')) ?? []) : [];
  if (!seen.length) return null;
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
