import type { ReactNode } from 'react';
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
      <MediaGrid message={message} media={seen} />
    </>
  );
}
