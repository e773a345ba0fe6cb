import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useStore } from 'zustand';
import type { ChatMedia } from '@/chat/chat-message';
import { fileTypeOf, getFileExtension } from '@/chat/file-types';
import { FileIcon } from '@/features/media/FileIcon';
import { VideoStill } from '@/features/media/later-video';
import { usePdfThumbnail } from '@/messaging/media/pdf-thumbnail';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { ProgressiveImage } from '@/ui/components/pictures/ProgressiveImage';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useMessageComposerContext } from '../message-composer-context';
import { takingIn } from '../taking-in';

type Props = { showCloseButton?: boolean; mediaSize?: number; horizontal?: boolean };

/** What waits to be sent along. A recorded voice note shows elsewhere. */
export function MessageComposerMediaAttachments({ showCloseButton = true, mediaSize = 54, horizontal = true }: Props) {
  const { composer } = useMessageComposerContext();
  const shown = composer.media.filter(({ type }) => !type.startsWith('audio/'));
  if (!shown.length) return null;
  const tiles = shown.map((item) => (
    <View key={item.id} style={{ width: mediaSize, height: mediaSize }}>
      <Tile item={item} />
      <Arriving item={item} />
      {showCloseButton && <RemoveButton onPress={() => composer.removeMedia(item.id)} />}
    </View>
  ));
  if (!horizontal) return <View style={[styles.row, styles.block]}>{tiles}</View>;
  return (
    <ScrollView horizontal showsHorizontalScrollIndicator={false} keyboardShouldPersistTaps="handled" contentContainerStyle={styles.row}>
      {tiles}
    </ScrollView>
  );
}

function Tile({ item }: { item: ChatMedia }) {
  const { colors } = useTheme();
  const kind = fileTypeOf(item);
  const page = usePdfThumbnail(kind === 'pdf' ? (item.url ?? '') : '');
  const [undrawable, setUndrawable] = useState<string>();
  const { thumbnailPath } = item.metadata ?? {};
  const picture = page ?? (typeof thumbnailPath === 'string' ? thumbnailPath : kind === 'image' ? item.url : undefined);
  return (
    <View style={[styles.tile, { backgroundColor: colors.fill_tertiary }]}>
      {picture && picture !== undrawable ? (
        <ProgressiveImage source={{ uri: picture }} resizeMode="cover" onError={() => setUndrawable(picture)} />
      ) : kind === 'video' ? (
        <>
          {item.url && <VideoStill address={item.url} isStill />}
          <View style={[styles.layer, styles.play]}>
            <Drawing path={mediaPaths.play} width={24} height={24} color="#fff" />
          </View>
        </>
      ) : (
        // A photo that is on its way in is seen in a moment.
        (picture || kind !== 'image') && (
          <>
            <FileIcon type={kind} size={28} />
            <QueltText Caption2Emphasized numberOfLines={1} color={colors.figure_gray}>
              {getFileExtension(item.name).toUpperCase()}
            </QueltText>
          </>
        )
      )}
    </View>
  );
}

/** How much of a file that was just chosen is here. */
function Arriving({ item }: { item: ChatMedia }) {
  const taking = useStore(takingIn, (files) => files[item.id]);
  if (!taking) return null;
  const percent = Math.round(taking.share * 100);
  return (
    <View role="progressbar" aria-label={`Adding ${item.name || 'file'}`} aria-valuenow={percent} style={styles.arriving}>
      <QueltText Caption2Emphasized color="#fff">
        {taking.hasNoRoom ? 'No room' : `${percent}%`}
      </QueltText>
    </View>
  );
}

function RemoveButton({ onPress }: { onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <IconButton aria-label="Remove" hitSlop={8} onPress={onPress} style={[styles.remove, { backgroundColor: colors.figure_gray }]}>
      <Drawing path={marks.close} width={12} height={12} color={colors.fill_secondary} />
    </IconButton>
  );
}

const styles = StyleSheet.create({
  // The remove buttons reach out of their tiles.
  row: { flexDirection: 'row', gap: SPACING_12, paddingTop: SPACING_12, paddingHorizontal: SPACING_16 },
  block: { flexWrap: 'wrap' },
  tile: { width: '100%', height: '100%', borderRadius: SPACING_8, overflow: 'hidden', alignItems: 'center', justifyContent: 'center' },
  layer: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' },
  play: { backgroundColor: 'rgba(0, 0, 0, 0.2)' },
  // Covers no more than the kind of a file.
  arriving: {
    position: 'absolute',
    left: 3,
    right: 3,
    bottom: 3,
    alignItems: 'center',
    borderRadius: 6,
    backgroundColor: 'rgba(0, 0, 0, 0.7)',
    pointerEvents: 'none',
  },
  remove: { position: 'absolute', top: -7, right: -7, width: 20, height: 20 },
});
