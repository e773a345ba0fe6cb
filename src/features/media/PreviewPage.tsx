/*
 * Shows one entry of the preview. Documents go to DocumentPreview, a video with a full address
 * goes to the player, and everything else is drawn as a picture, first the small one and then the
 * full one.
 */
import { useEffect } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { fileTypeOf } from '@/chat/file-types';
import { isGif } from '@/messaging/media/attachment-address';
import type { Attachments } from '@/messaging/media/attachments';
import { useAttachment } from '@/messaging/media/use-attachments';
import { ProgressiveImage } from '@/ui/components/ProgressiveImage';
import { DocumentPreview } from './DocumentPreview';
import { VideoFile } from './later-video';
import { fullAddress, smallAddress } from './shown-media';
import type { PreviewEntry } from './use-preview-entries';

type Props = { attachments: Attachments; entry: PreviewEntry; isCurrent: boolean };

/** One attachment as large as the screen. What is only on the server comes while somebody looks at it. */
export function PreviewPage({ attachments, entry: { message, item }, isCurrent }: Props) {
  const state = useAttachment(attachments, message, item);
  // A GIF is treated as an image whatever its file type, so it never reaches the video player.
  const kind = isGif(item) ? 'image' : fileTypeOf(item);
  const isViewed = kind === 'image' || kind === 'video';
  const isOwn = attachments.isOwn(message);
  // Only the current page fetches, so pages beside it cost no download. Once the file has left the
  // server state this turns false and the effect rests.
  const mustDownload = isViewed && isCurrent && state.availability === 'server' && Boolean(attachmentKeys(item));

  useEffect(() => {
    if (mustDownload) void attachments.download(message, item);
  }, [attachments, message, item, mustDownload]);

  if (!isViewed) return <DocumentPreview attachments={attachments} message={message} item={item} kind={kind} />;
  const full = fullAddress(item, state, isOwn);
  if (full && kind === 'video') return <VideoFile address={full} isCurrent={isCurrent} />;
  // A video without its full address also ends up here, as its small picture under the spinner.
  // The address is the key below, so a new address mounts a fresh image.
  const shown = full || smallAddress(item, state, isOwn);
  return (
    <View style={styles.page}>
      {shown !== '' && <ProgressiveImage key={shown} source={{ uri: shown }} resizeMode="contain" />}
      {!full && state.availability !== 'missing' && <ActivityIndicator color="#fff" style={styles.coming} />}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { width: '100%', height: '100%' },
  coming: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
});
