import { useEffect, useRef } from 'react';
import { FlatList, StyleSheet, useWindowDimensions } from 'react-native';
import { fileTypeOf } from '@/chat/file-types';
import { FileSign } from '@/features/media/FileSign';
import { Still } from '@/features/media/Still';
import { effectiveUrl } from '@/features/media/shown-media';
import type { Attachments } from '@/messaging/media/attachments';
import { useAttachment } from '@/messaging/media/use-attachments';
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { SPACING_8, useTheme } from '@/ui/design';
import type { PreviewEntry } from './use-preview-entries';

const STRIP_HEIGHT = 60;
export const STRIP_SPACE = STRIP_HEIGHT + 2 * SPACING_8;
/** what a picture takes that isn't the current one, with the gap beside it */
const NARROW = (STRIP_HEIGHT * 2) / 3 + SPACING_8;

type Props = { attachments: Attachments; entries: PreviewEntry[]; index: number; onChoose: (index: number) => void };

/** Small pictures of all that can be looked at, to jump between them. */
export function PreviewStrip({ attachments, entries, index, onChoose }: Props) {
  const { width } = useWindowDimensions();
  const list = useRef<FlatList>(null);
  useEffect(() => list.current?.scrollToIndex({ index, viewPosition: 0.5 }), [index]);
  return (
    <FlatList
      ref={list}
      horizontal
      data={entries}
      extraData={index}
      keyExtractor={({ item }) => item.id}
      showsHorizontalScrollIndicator={false}
      getItemLayout={(_, at) => ({ length: NARROW, offset: NARROW * at, index: at })}
      contentContainerStyle={[styles.row, entries.length * NARROW < width && styles.centred]}
      style={styles.strip}
      renderItem={({ item: entry, index: at }) => (
        <GalleryItem
          attachments={attachments}
          entry={entry}
          isCurrent={at === index}
          label={`${at + 1} of ${entries.length}`}
          onPress={() => onChoose(at)}
        />
      )}
    />
  );
}

type ThumbnailProps = { attachments: Attachments; entry: PreviewEntry; isCurrent: boolean; label: string; onPress: () => void };

function GalleryItem({ attachments, entry: { message, item }, isCurrent, label, onPress }: ThumbnailProps) {
  const { colors } = useTheme();
  const state = useAttachment(attachments, message, item);
  const kind = fileTypeOf(item);
  const isOwn = attachments.isOwn(message);
  const hasPicture = (kind === 'image' || kind === 'video') && effectiveUrl(item, state, isOwn) !== '';
  const wanted = STRIP_HEIGHT * (isCurrent ? 1 : 2 / 3);
  const width = useSharedValue(wanted);
  useEffect(() => width.set(withTiming(wanted, { duration: 200 })), [width, wanted]);
  const shape = useAnimatedStyle(() => ({ width: width.get() }), [width]);
  return (
    <Animated.View style={[styles.thumbnail, { backgroundColor: colors.fill_tertiary }, shape]}>
      <Touchable aria-label={label} aria-current={isCurrent} onPress={onPress} style={styles.press}>
        {hasPicture ? <Still item={item} state={state} isOwn={isOwn} /> : <FileSign item={item} />}
      </Touchable>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  strip: { flexGrow: 0, height: STRIP_HEIGHT, marginVertical: SPACING_8 },
  row: { gap: SPACING_8, paddingHorizontal: SPACING_8 },
  centred: { flexGrow: 1, justifyContent: 'center' },
  thumbnail: { height: STRIP_HEIGHT, borderRadius: SPACING_8, overflow: 'hidden' },
  press: { width: '100%', height: '100%' },
});
