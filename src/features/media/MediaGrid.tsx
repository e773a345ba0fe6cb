/*
 * Lays out the attachments of a message, either as a grid of at most MOST_CELLS cells or, when
 * none of them is an image, a video or a GIF, as a list of all of them. Grid measures its room,
 * works out the cells from it and sends a press on to the preview screen or to openFile. Download
 * lies on top: it has the availability of all the media checked, starts the automatic download
 * where the preference allows it, and otherwise offers one by hand.
 */
import { useNavigation } from '@react-navigation/native';
import { useEffect, useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { useStore } from 'zustand';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { formatFileSize } from '@/chat/formats';
import type { MessageMedia } from '@/data/schema/messages';
import { isGif } from '@/messaging/media/attachment-address';
import type { Attachments } from '@/messaging/media/attachments';
import { loadMediaAutoDownloadPreference } from '@/messaging/media/auto-download';
import { useAttachments } from '@/messaging/media/use-attachments';
import { ROUTES } from '@/navigation/routes';
import { Touchable } from '@/platform/screen/touchable';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MivraText } from '@/ui/design/typography/MivraText';
import { MediaTile } from './MediaTile';
import { CURVE, GAP, getGridDimensions, MOST_CELLS, placeCells, widthInWindow } from './media-layout';
import { openFile } from './open-file';
import { offerOf } from './shown-media';
import { useMediaName } from './use-media-name';

type Props = { message: ChatMessage; media: MessageMedia[] };

/**
 * Decides two things: whether a press leads to the preview screen or to openFile, and whether the
 * message is a grid. One picture among documents is enough for a grid.
 */
const isViewed = (item: MessageMedia) => ['image', 'video'].includes(fileTypeOf(item)) || isGif(item);

/** The attachments of a message but for its voice notes. */
export function MediaGrid({ message, media }: Props) {
  const attachments = useAttachments();
  return attachments && media.length > 0 ? <Grid attachments={attachments} message={message} media={media} /> : null;
}

function Grid({ attachments, message, media }: Props & { attachments: Attachments }) {
  const navigation = useNavigation();
  const widest = widthInWindow(useWindowDimensions().width);
  // Among the pins a message has less room than in its conversation.
  const [room, setRoom] = useState(widest);
  // The first render takes the full width, and onLayout narrows it afterwards. The outer view is
  // styled with `widest` and not with this value, so that measuring can't feed back into itself.
  const width = Math.min(widest, room);
  // The cells are positioned absolutely and give their parent no height, so a grid needs this one.
  // A width of 300 with a ratio of 1.5 gives 200. A list leaves it out and grows with its rows.
  const height = Math.round(width / getGridDimensions(media).containerAspectRatio);
  // Documents are read by their names, which need the width.
  const isList = !media.some(isViewed);
  const places = placeCells(media.length, width, height);
  const nameOf = useMediaName();
  // How many items have no cell of their own. With two more than MOST_CELLS the last cell says +2;
  // the item beneath that count has a cell and isn't included. A list shows everything, so there
  // it is 0.
  const uncounted = isList ? 0 : Math.max(0, media.length - MOST_CELLS);

  const gotoMediaPreview = (index: number) =>
    navigation.navigate(ROUTES.MEDIA_PREVIEW_SCREEN, {
      conversationId: message.conversationId,
      messageId: message.id,
      mediaId: media[index]?.id,
    });
  // The cell with the count is handled before the check for a missing file. In the other order, a
  // missing item beneath the count would block the way to those that have no cell.
  const handleMediaClick = (index: number) => {
    const item = media[index];
    // What the last cell only counts is found beside it.
    if (!isList && index === MOST_CELLS - 1 && media.length > MOST_CELLS) return gotoMediaPreview(index);
    // The state is read at the moment of the press, so Grid needn't render again whenever a file
    // changes.
    if (!item || attachments.known.getState().files[item.id]?.availability === 'missing') return;
    if (isViewed(item)) gotoMediaPreview(index);
    else void openFile(attachments, message, item);
  };

  return (
    <View
      onLayout={({ nativeEvent }) => setRoom(Math.round(nativeEvent.layout.width))}
      style={{ width: widest, maxWidth: '100%', height: isList ? undefined : height, gap: GAP }}
    >
      {(isList ? media : media.slice(0, MOST_CELLS)).map((item, at) => (
        <Touchable
          key={item.id}
          aria-label={
            uncounted && at === MOST_CELLS - 1 ? `${nameOf(message, item) ?? item.name}, and ${uncounted} more` : nameOf(message, item)
          }
          activeOpacity={0.8}
          onPress={() => handleMediaClick(at)}
          style={isList ? styles.document : [styles.cell, places[at]]}
        >
          <MediaTile
            attachments={attachments}
            message={message}
            item={item}
            onOpen={() => handleMediaClick(at)}
            isRow={isList}
            isSmall={media.length > 1}
          />
          {uncounted > 0 && at === MOST_CELLS - 1 && (
            <View style={[styles.more, !isViewed(item) && styles.solid]}>
              <MivraText Title1_medium color="#fff">{`+${uncounted}`}</MivraText>
            </View>
          )}
        </Touchable>
      ))}
      <Download attachments={attachments} message={message} media={media} isList={isList} />
    </View>
  );
}

/** Lies over the whole grid while something of it is only on the server. Beside documents it leaves their names readable. */
function Download({ attachments, message, media, isList }: Props & { attachments: Attachments; isList: boolean }) {
  // The first progress found in the order of the media stands for the whole message. It is
  // compared with undefined because 0 is a progress too: a download that has just begun shows 0%.
  const percent = useStore(attachments.known, ({ downloads }) => media.map(({ id }) => downloads[id]).find((known) => known !== undefined));
  // GIFs don't count here nor in the size below, so a message with nothing but GIFs on the server
  // gets no offer.
  const isOffered = useStore(attachments.known, ({ files }) =>
    media.some((item) => files[item.id]?.availability === 'server' && !isGif(item)),
  );
  const isDamaged = useStore(attachments.known, ({ files }) => media.some(({ id }) => files[id]?.isDamaged));
  const canDownload = isOffered && percent === undefined;
  // Adds up only what is still to be fetched: of two files of 2 MB and 3 MB, where the second is
  // already here, 2 MB are shown. The selector returns a number, so a change elsewhere in the
  // store that leaves the sum alone causes no render.
  const size = useStore(attachments.known, ({ files }) =>
    media.reduce((sum, item) => (files[item.id]?.availability === 'server' && !isGif(item) ? sum + item.size : sum), 0),
  );

  // Also those that the grid only counts.
  useEffect(() => {
    void attachments.checkAllMediaAvailability(message, media);
  }, [attachments, message, media]);

  useEffect(() => {
    if (!isOffered) return;
    // The preference arrives later. If the grid is gone by then, or its media have changed, the
    // cleanup has set this to false and the late answer starts nothing.
    let isWanted = true;
    void loadMediaAutoDownloadPreference().then((isEnabled) => {
      if (isEnabled && isWanted) void attachments.downloadOnce(message, media);
    });
    return () => {
      isWanted = false;
    };
  }, [attachments, message, media, isOffered]);

  // Stands below all the hooks, which have to run in the same order on each render. Without an
  // offer or a running download there is no layer, and presses reach the tiles.
  if (!isOffered && percent === undefined) return null;
  return (
    <Touchable
      disabled={!canDownload}
      onPress={() => void attachments.downloadAllMedia(message, media)}
      style={[styles.offer, isList ? styles.offerBeside : styles.veil]}
    >
      <View style={[styles.offerBox, isList && styles.smallBox]}>
        {canDownload && !isList && <Drawing path={mediaPaths.save} width={18} height={18} color="#fff" />}
        <MivraText Callout_strong={!isList} Footnote={isList} color="#fff">
          {canDownload ? offerOf(isDamaged) : `Downloading... ${percent}%`}
        </MivraText>
        {/* Documents have theirs beside their names. */}
        {canDownload && !isList && size > 0 && (
          <MivraText Subhead color="rgba(255, 255, 255, 0.85)">
            {formatFileSize(size)}
          </MivraText>
        )}
      </View>
    </Touchable>
  );
}

const styles = StyleSheet.create({
  cell: { position: 'absolute', overflow: 'hidden' },
  document: { borderRadius: CURVE, overflow: 'hidden' },
  more: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', backgroundColor: 'rgba(0, 0, 0, 0.65)' },
  // A document's name would be read through it.
  solid: { backgroundColor: '#3A3A3C' },
  offer: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: CURVE,
  },
  veil: { backgroundColor: 'rgba(0, 0, 0, 0.25)' },
  offerBeside: { alignItems: 'flex-end', justifyContent: 'flex-end', padding: 6 },
  offerBox: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    paddingHorizontal: 16,
    paddingVertical: 12,
    borderRadius: 14,
    borderWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.3)',
    backgroundColor: 'rgba(0, 0, 0, 0.8)',
  },
  smallBox: { paddingHorizontal: 10, paddingVertical: 2, borderRadius: 12 },
});
