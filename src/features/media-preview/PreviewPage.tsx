import { useEffect, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { fileTypeOf } from '@/chat/file-types';
import { VideoFile } from '@/features/media/later-video';
import { MissingNotice } from '@/features/media/MissingNotice';
import { openFile, saveFile } from '@/features/media/open-file';
import { effectiveUrl, offerOf } from '@/features/media/shown-media';
import { isGif } from '@/messaging/media/attachment-address';
import type { Attachments } from '@/messaging/media/attachments';
import { useAttachment } from '@/messaging/media/use-attachments';
import { Touchable } from '@/platform/screen/touchable';
import { ProgressiveImage } from '@/ui/components/pictures/ProgressiveImage';
import { MivraText } from '@/ui/design/typography/MivraText';
import { DocumentPreview } from './DocumentPreview';
import type { PreviewEntry } from './use-preview-entries';

type Props = {
  attachments: Attachments;
  entry: PreviewEntry;
  isCurrent: boolean;
  /** So much of it lies under the bars, above as much as below. */
  covered: number;
};

/** One attachment as large as the screen. What is only on the server comes while somebody looks at it. */
export function PreviewPage({ attachments, entry: { message, item }, isCurrent, covered }: Props) {
  const state = useAttachment(attachments, message, item);
  const kind = isGif(item) ? 'image' : fileTypeOf(item);
  const isViewed = kind === 'image' || kind === 'video';
  const isOwn = attachments.isOwn(message);
  const mustDownload = isViewed && isCurrent && state.availability === 'server' && Boolean(attachmentKeys(item));

  const [hasFailed, setFailed] = useState(false);
  const [undrawable, setUndrawable] = useState<string[]>([]);

  useEffect(() => {
    if (mustDownload && !hasFailed) void attachments.downloadInTheEnd(message, item).then((address) => setFailed(!address));
  }, [attachments, message, item, mustDownload, hasFailed]);

  const file = effectiveUrl(item, state, isOwn, false);
  const small = effectiveUrl(item, state, isOwn);
  // A large photo is made smaller before it leaves; until then there is its small picture.
  const full = kind === 'image' && undrawable.includes(file) ? small : file;
  // Another program may know a picture that can't be drawn here.
  if (!isViewed || (full && undrawable.includes(full)))
    return (
      <DocumentPreview
        mediaItem={item}
        onOpen={() => void openFile(attachments, message, item)}
        onSave={() => void saveFile(attachments, message, item)}
      />
    );
  const page = [styles.page, { paddingVertical: covered }];
  if (full && kind === 'video')
    return (
      <View style={page}>
        <View style={styles.video}>
          <VideoFile address={full} isCurrent={isCurrent} />
        </View>
      </View>
    );
  const shown = full || small;
  return (
    <View style={page}>
      {shown !== '' && (
        <ProgressiveImage
          key={shown}
          source={{ uri: shown }}
          resizeMode="contain"
          onError={() => setUndrawable((others) => [...others, shown])}
        />
      )}
      {!full && (
        <View style={styles.middle}>
          {state.availability === 'missing' ? (
            <MissingNotice />
          ) : hasFailed ? (
            <Touchable onPress={() => setFailed(false)} style={[styles.sign, styles.again]}>
              <MivraText Callout_strong color="#fff">
                {offerOf(state.isDamaged)}
              </MivraText>
            </Touchable>
          ) : (
            <View style={[styles.sign, styles.coming]}>
              <ActivityIndicator aria-label="Loading" color="#fff" />
            </View>
          )}
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { width: '100%', height: '100%' },
  // The player's own controls are made for a dark ground.
  video: { flex: 1, backgroundColor: '#000' },
  middle: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', pointerEvents: 'box-none' },
  sign: { borderRadius: 24, backgroundColor: 'rgba(0, 0, 0, 0.6)' },
  coming: { padding: 12, pointerEvents: 'none' },
  again: { paddingHorizontal: 24, paddingVertical: 12 },
});
