/*
 * Lists the composer's attachments as tiles, each with a picture or an icon, its progress on top
 * and a button to remove it. The parent component filters and lays out, Tile chooses what to draw,
 * and About adds name and size for kinds that can't be told apart by sight. Removal goes back to
 * the composer by the item's id, and the list follows from composer.media.
 */
import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import type { ChatMedia } from '@/chat/chat-message';
import { type FileType, fileTypeOf, getFileExtension } from '@/chat/file-types';
import { formatFileSize } from '@/chat/formats';
import { FileIcon } from '@/features/media/FileIcon';
import { FileName } from '@/features/media/FileName';
import { VideoStill } from '@/features/media/later-video';
import { usePdfThumbnail } from '@/messaging/media/pdf-thumbnail';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { ProgressiveImage } from '@/ui/components/pictures/ProgressiveImage';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useMessageComposerContext } from '../message-composer-context';
import { Arriving } from './Arriving';

type Props = { showCloseButton?: boolean; mediaSize?: number; horizontal?: boolean };

/**
 * Words for the labels of remove buttons. Only kinds that count as seen are looked up here, so a
 * kind added to isSeen needs an entry too.
 */
const KINDS = { image: 'photo', video: 'video' };

/** What waits to be sent along. A recorded voice note shows elsewhere. */
export function MessageComposerMediaAttachments({ showCloseButton = true, mediaSize = 54, horizontal = true }: Props) {
  const { composer } = useMessageComposerContext();
  const { colors } = useTheme();
  // Goes by the start of the MIME type, so "audio/mp4" is left out and "video/mp4" stays. With
  // nothing but audio attached, the whole list is absent.
  const shown = composer.media.filter(({ type }) => !type.startsWith('audio/'));
  if (!shown.length) return null;
  const tiles = shown.map((item) => {
    const kind = fileTypeOf(item);
    // Photos and videos speak for themselves. Other kinds get the About column beside the tile,
    // and their remove button names the file.
    const isSeen = kind === 'image' || kind === 'video';
    return (
      <View key={item.id} style={[styles.item, { height: mediaSize, backgroundColor: colors.fill_quaternary }]}>
        <View style={{ width: mediaSize }}>
          <Tile item={item} kind={kind} />
          <Arriving item={item} style={styles.arriving} />
        </View>
        {!isSeen && <About item={item} />}
        {showCloseButton && (
          <RemoveButton label={isSeen ? `Remove ${KINDS[kind]}` : `Remove ${item.name}`} onPress={() => composer.removeMedia(item.id)} />
        )}
      </View>
    );
  });
  if (!horizontal) return <View style={[styles.row, styles.block]}>{tiles}</View>;
  return (
    <ScrollView horizontal showsHorizontalScrollIndicator={false} keyboardShouldPersistTaps="handled" contentContainerStyle={styles.row}>
      {tiles}
    </ScrollView>
  );
}

/** Two documents look the same: they are told apart by their names. */
function About({ item }: { item: ChatMedia }) {
  const { colors } = useTheme();
  return (
    <View style={styles.about}>
      <FileName FootnoteEmphasized color={colors.labels_primary} name={item.name} />
      <QueltText Caption1Regular color={colors.labels_secondary}>
        {formatFileSize(item.size)}
      </QueltText>
    </View>
  );
}

/**
 * Tries a picture first, then a still for videos, then the file icon with its extension. A photo
 * without an address leaves the tile empty.
 */
function Tile({ item, kind }: { item: ChatMedia; kind: FileType }) {
  const { colors } = useTheme();
  // A hook has to run for every kind, so the kind is decided in the argument and not by skipping
  // the call.
  const page = usePdfThumbnail(kind === 'pdf' ? (item.url ?? '') : '');
  // Holds the address that failed, not a flag. If a thumbnail can't be drawn and the PDF page
  // arrives later, its address differs from this one and gets its own try.
  const [undrawable, setUndrawable] = useState<string>();
  const { thumbnailPath } = item.metadata ?? {};
  // The rendered page comes before the stored thumbnail, and the file itself is used for photos
  // only. A video without a thumbnail therefore ends up undefined and falls through to VideoStill.
  const picture = page ?? thumbnailPath ?? (kind === 'image' ? item.url : undefined);
  return (
    <View style={styles.tile}>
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
        // A photo that is still being copied has no picture yet: a file icon would only flash.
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

/**
 * The circle is 20 points wide, and the hitSlop of 8 on each side makes 36 points that can be
 * pressed.
 */
function RemoveButton({ label, onPress }: { label: string; onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <IconButton aria-label={label} hitSlop={8} onPress={onPress} style={[styles.remove, { backgroundColor: colors.figure_gray }]}>
      <Drawing path={marks.close} width={12} height={12} color={colors.fill_secondary} />
    </IconButton>
  );
}

/**
 * The tile clips its picture to the round corners, but the item around it must not clip: the
 * remove button sits 7 points outside and would be cut off.
 */
const styles = StyleSheet.create({
  // The remove buttons reach out of their tiles.
  row: { flexDirection: 'row', gap: SPACING_12, paddingTop: SPACING_12, paddingHorizontal: SPACING_16 },
  block: { flexWrap: 'wrap' },
  item: { flexDirection: 'row', borderRadius: SPACING_8 },
  about: { width: 128, justifyContent: 'center', paddingRight: SPACING_12 },
  tile: { width: '100%', height: '100%', borderRadius: SPACING_8, overflow: 'hidden', alignItems: 'center', justifyContent: 'center' },
  layer: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' },
  play: { backgroundColor: 'rgba(0, 0, 0, 0.2)' },
  // Over the file's extension, not over its icon.
  arriving: {
    position: 'absolute',
    left: 3,
    right: 3,
    bottom: 3,
  },
  remove: { position: 'absolute', top: -7, right: -7, width: 20, height: 20 },
});
