import { StyleSheet, View } from 'react-native';
import type { ChatMessage } from '@/chat/chat-message';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { fileTypeOf } from '@/chat/file-types';
import { useChatStore } from '@/chat/store/chat-store';
import type { MessageMedia } from '@/data/schema/messages';
import { isGif, previewOf } from '@/messaging/media/attachment-address';
import type { AttachmentState, Attachments } from '@/messaging/media/attachments';
import { useAttachment } from '@/messaging/media/use-attachments';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { QueltText, SPACING_4, SPACING_12, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MivraText } from '@/ui/design/typography/MivraText';
import { AnimatedGif } from './AnimatedGif';
import { FileCard } from './FileCard';
import { MissingNotice } from './MissingNotice';
import { Still } from './Still';
import { effectiveUrl } from './shown-media';

type Props = {
  attachments: Attachments;
  message: ChatMessage;
  item: MessageMedia;
  onOpen: () => void;
  /** in a list of documents, not in a grid */
  isRow?: boolean;
  /** There is room for one line of words. */
  isSmall?: boolean;
};

/** One attachment in the grid of its message, with what there is to say of its file. */
export function MediaTile(props: Props) {
  const { attachments, message, item } = props;
  const state = useAttachment(attachments, message, item);
  return (
    <>
      <Content {...props} state={state} isOwn={attachments.isOwn(message)} />
      {state.availability === 'missing' && <Missing isRow={props.isRow} isSmall={props.isSmall} />}
      {/* Where "Download" stood. */}
      {props.isRow && state.availability === 'available' && Boolean(item.metadata?.isReceiverDownload) && <Open />}
      <Sending id={item.id} />
    </>
  );
}

/**
 * The order of the cases matters. GIFs go first, whatever their file type says, then everything
 * that is neither image nor video becomes a card. Below that point `kind` can only be 'image' or
 * 'video', which Locked relies on.
 */
function Content({ item, state, isOwn, onOpen, isRow = false, isSmall }: Props & { state: AttachmentState; isOwn: boolean }) {
  const kind = fileTypeOf(item);
  if (isGif(item)) {
    // The metadata is checked by type before use. A duration of 3 is handed on as 6; 0, or
    // anything that isn't a number, becomes undefined. A press opens the preview only when the GIF
    // reports that it is playing.
    const { previewUrl, duration } = item.metadata ?? {};
    return (
      <AnimatedGif
        gifUrl={item.url ?? ''}
        previewUrl={typeof previewUrl === 'string' ? previewUrl : ''}
        duration={typeof duration === 'number' && duration ? duration * 2 : undefined}
        onPress={(isPlaying) => isPlaying && onOpen()}
      />
    );
  }
  if (kind !== 'image' && kind !== 'video')
    return <FileCard item={item} kind={kind} address={effectiveUrl(item, state, isOwn, false)} isCell={!isRow} />;
  const small = effectiveUrl(item, state, isOwn);
  // Most have a small picture, which is here in a moment.
  const isLocked = attachmentKeys(item) && state.availability === 'server' && (!previewOf(item) || state.preview === '');
  if (!small) return isLocked ? <Locked kind={kind} isSmall={isSmall} /> : <Waiting />;
  return (
    <>
      <Still item={item} state={state} isOwn={isOwn} />
      {kind === 'video' && (
        <View style={[styles.layer, styles.video]}>
          <Drawing path={mediaPaths.play} width={36} height={36} color="#fff" />
        </View>
      )}
    </>
  );
}

function Locked({ kind, isSmall }: Pick<Props, 'isSmall'> & { kind: 'image' | 'video' }) {
  const { colors } = useTheme();
  // A small cell has no room for the two lines of words, so the icon of the kind stands in for
  // them.
  if (isSmall)
    return (
      <View style={[styles.layer, { backgroundColor: colors.fill_quaternary }]}>
        <AppIconComponent name={kind} size={24} color={colors.labels_secondary} />
      </View>
    );
  return (
    <View style={[styles.layer, styles.words, styles.locked, { backgroundColor: colors.fill_quaternary }]}>
      <MivraText Callout_strong color={colors.labels_primary} style={styles.centred}>
        Encrypted Attachment
      </MivraText>
      <MivraText Footnote color={colors.labels_secondary} style={styles.centred}>
        Download to decrypt and view
      </MivraText>
    </View>
  );
}

/** Nothing moves while the file is looked for: most are here in a moment. */
function Waiting() {
  const { colors } = useTheme();
  return <View style={[styles.layer, { backgroundColor: colors.fill_quaternary }]} />;
}

/** Over a picture that isn't there; a document's name stays readable beside it. */
function Missing({ isRow, isSmall }: Pick<Props, 'isRow' | 'isSmall'>) {
  // A row counts as small even when it is the only attachment, since the notice then shares the
  // line with the document's name.
  return (
    <View style={[styles.layer, isRow ? styles.beside : styles.dark]}>
      <MissingNotice isSmall={isRow || isSmall} />
    </View>
  );
}

/** Says what a press on a document does. */
const Open = () => (
  <View aria-hidden style={styles.open}>
    <MivraText Footnote color="#fff">
      Open
    </MivraText>
  </View>
);

/** How far an attachment is on its way out. */
function Sending({ id }: { id: string }) {
  // Selects the progress of this attachment alone, so the sending of another one doesn't render
  // this tile again. An entry of 0 still shows as 0%; only a missing entry hides the badge.
  const percent = useChatStore((state) => state.mediaUploadProgress[id]);
  if (percent === undefined) return null;
  return (
    <View style={styles.sending} role="progressbar" aria-label="Sending" aria-valuenow={percent}>
      <QueltText Caption1Regular color="#fff">
        {`${percent}%`}
      </QueltText>
    </View>
  );
}

/**
 * The layers cover the tile by absolute position, so a later one lies over an earlier one. The
 * play sign and the two badges take no pointer events: a press on them goes through to what lies
 * beneath.
 */
const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
  video: { backgroundColor: 'rgba(0, 0, 0, 0.2)', pointerEvents: 'none' },
  words: { paddingHorizontal: SPACING_12, gap: SPACING_4, minHeight: 72 },
  // Below the middle, where the offer to download stands.
  locked: { justifyContent: 'flex-end', paddingBottom: SPACING_12 },
  centred: { textAlign: 'center' },
  dark: { backgroundColor: 'rgba(0, 0, 0, 0.7)' },
  beside: { alignItems: 'flex-end', justifyContent: 'flex-end', padding: 6 },
  open: {
    position: 'absolute',
    right: 6,
    bottom: 6,
    paddingHorizontal: 10,
    paddingVertical: 2,
    borderRadius: 12,
    borderWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.3)',
    backgroundColor: 'rgba(0, 0, 0, 0.8)',
    pointerEvents: 'none',
  },
  sending: {
    position: 'absolute',
    right: 8,
    bottom: 8,
    paddingHorizontal: 8,
    paddingVertical: 2,
    borderRadius: 10,
    backgroundColor: 'rgba(0, 0, 0, 0.55)',
    pointerEvents: 'none',
  },
});
