/*
 * Shows what has been shared in a conversation, as a grid of pictures and videos or as a list of
 * documents. Both go through `useShared`, which loads the pages for the given media types,
 * flattens them and drops what may not be shown. Each entry pairs the item with its message,
 * because opening and drawing it need both. Further pages are fetched only when somebody presses
 * the button at the end.
 */
import { useNavigation } from '@react-navigation/native';
import { StyleSheet, View } from 'react-native';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { formatFileSize } from '@/chat/formats';
import { isRequest } from '@/chat/may-write';
import { useConversationMediaQuery } from '@/data/conversations/conversation-queries';
import type { MessageMedia } from '@/data/schema/messages';
import { FileIcon } from '@/features/media/FileIcon';
import { FileName } from '@/features/media/FileName';
import { MediaTile } from '@/features/media/MediaTile';
import { openFile } from '@/features/media/open-file';
import { useMediaName } from '@/features/media/use-media-name';
import { useAttachments } from '@/messaging/media/use-attachments';
import { ROUTES } from '@/navigation/routes';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';
import { TabNote } from './TabNote';

/**
 * `item` is the media row without its message, which stands beside it instead.
 */
type Shared = { message: ChatMessage; item: MessageMedia };

/**
 * These go to the query as its `mediaTypes`. Being outside the components, the arrays stay the
 * same from render to render.
 */
const PICTURES = ['image', 'video'];
const DOCUMENTS = ['text', 'file', 'application'];

/**
 * `more` is there only while a further page exists, so the callers use it both as the sign to draw
 * the button and as what it does.
 */
function useShared(mediaTypes: string[]): { shared: Shared[]; isPending: boolean; more?: () => void } {
  const { conversation, currentUserId } = useConversationInfoContext();
  const conversationId = conversation.id;
  const own = conversation.participants?.find(({ userId }) => userId === currentUserId);
  // A hook can't be called conditionally, so the query stands before the check for a request,
  // which then replaces its pages with none.
  const { data, isPending, hasNextPage, fetchNextPage } = useConversationMediaQuery({ conversationId, mediaTypes });
  // Nothing that a stranger sent is loaded before the person lets them write.
  const pages = isRequest(conversation, own) ? [] : (data?.pages ?? []);
  // Flattens the pages and parts each row into message and item. A row without a message, or with
  // a deleted one, becomes an empty array that `flatMap` drops: of three rows with one deleted,
  // two remain.
  const shared = pages.flat().flatMap(({ message, ...item }) => (message && !message.deletedAt ? { message, item } : []));
  // The wrapper keeps the press event from reaching `fetchNextPage` as its options.
  return { shared, isPending, more: hasNextPage ? () => void fetchNextPage() : undefined };
}

/** The pictures and videos of a conversation, the newest first. */
export function SharedMedia() {
  const { shared, isPending, more } = useShared(PICTURES);
  const attachments = useAttachments();
  const navigation = useNavigation();
  const nameOf = useMediaName();
  // Past this line `attachments` is present, which every tile needs.
  if (!attachments || isPending || !shared.length) return <TabNote text="No media yet" isLoading={isPending} />;
  // One or two pictures get half a row each, three or more a third. With the gap of 1.5% that
  // makes 2 × 49 + 1.5 = 99.5 and 3 × 32 + 2 × 1.5 = 99, so both fit; wider tiles would wrap too
  // early.
  const width = shared.length > 2 ? '32%' : '49%';
  return (
    <View style={styles.grid}>
      {shared.map(({ message, item }) => {
        // Given to the tile as well as to the touchable around it, so that both lead to the same
        // preview.
        const open = () => navigation.navigate(ROUTES.MEDIA_PREVIEW_SCREEN, { conversationId: message.conversationId, mediaId: item.id });
        return (
          <Touchable key={item.id} aria-label={nameOf(message, item)} activeOpacity={0.8} onPress={open} style={[styles.tile, { width }]}>
            <MediaTile attachments={attachments} message={message} item={item} onOpen={open} isSmall />
          </Touchable>
        );
      })}
      {more && <More onPress={more} />}
    </View>
  );
}

/** The documents of a conversation, the newest first. */
export function SharedFiles() {
  const { shared, isPending, more } = useShared(DOCUMENTS);
  const attachments = useAttachments();
  const { colors } = useTheme();
  if (!attachments || isPending || !shared.length) return <TabNote text="No files yet" isLoading={isPending} />;
  return (
    <View style={[styles.list, { backgroundColor: colors.fill_primary }]}>
      {shared.map(({ message, item }) => (
        <Touchable key={item.id} onPress={() => void openFile(attachments, message, item)} style={styles.row}>
          <View style={[styles.badge, { backgroundColor: colors.fill_quaternary }]}>
            <FileIcon type={fileTypeOf(item)} size={22} />
          </View>
          <View style={styles.words}>
            <FileName BodyRegular color={colors.labels_primary} name={item.name} />
            <QueltText FootnoteRegular color={colors.labels_secondary}>
              {formatFileSize(item.size)}
            </QueltText>
          </View>
        </Touchable>
      ))}
      {more && <More onPress={more} />}
    </View>
  );
}

/**
 * Takes the full width, so that in the wrapping grid it gets a line of its own below the tiles.
 */
function More({ onPress }: { onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <Touchable onPress={onPress} style={styles.more}>
      <QueltText SubheadEmphasized color={colors.primary_accent_blue}>
        Show more
      </QueltText>
    </Touchable>
  );
}

/**
 * `aspectRatio` derives a tile's height from its width in per cent. `minWidth: 0` lets the words
 * shrink below the length of a long file name, which would otherwise push the row wider.
 */
const styles = StyleSheet.create({
  grid: { flexDirection: 'row', flexWrap: 'wrap', gap: '1.5%', rowGap: SPACING_8 },
  tile: { aspectRatio: 1, borderRadius: SPACING_8, overflow: 'hidden' },
  list: { borderRadius: SPACING_16, overflow: 'hidden' },
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, padding: SPACING_12 },
  badge: { width: 40, height: 40, borderRadius: 20, alignItems: 'center', justifyContent: 'center' },
  words: { flex: 1, minWidth: 0 },
  more: { width: '100%', alignItems: 'center', padding: SPACING_12 },
});
