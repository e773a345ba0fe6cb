/*
 * Plays one sound of a message inside its bubble. Player follows the state of the file: while it
 * is on the server, the controls get a download button and the sound player gets no address; once
 * an address is known, the same controls play it. A download starts by a press, or by itself where
 * the preference allows it. A file that is missing or can't be played is replaced by a short
 * notice.
 */
import { useEffect } from 'react';
import { ActivityIndicator, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useStore } from 'zustand';
import type { ChatMessage } from '@/chat/chat-message';
import { isVoiceNote } from '@/chat/file-types';
import type { MessageMedia } from '@/data/schema/messages';
import type { Attachments } from '@/messaging/media/attachments';
import { loadMediaAutoDownloadPreference } from '@/messaging/media/auto-download';
import { type SoundSlot, useSoundPlayer } from '@/messaging/media/sound-player';
import { useAttachment, useAttachments } from '@/messaging/media/use-attachments';
import { IconButton } from '@/ui/components/icons/IconButton';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { QueltText, SPACING_4, SPACING_8, SPACING_12, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { SoundControls } from './SoundControls';
import { effectiveUrl, offerOf } from './shown-media';

type Props = { message: ChatMessage; audioMedia: MessageMedia };

/** One note of a message plays at a time, wherever it is shown. */
const slot: SoundSlot = {};
const WIDEST = 287;

/** A voice note or a song: it is fetched when somebody wants to hear it, and played at three speeds. */
export function MessageBoxWaveformPlayer(props: Props) {
  const attachments = useAttachments();
  return attachments && <Player attachments={attachments} {...props} />;
}

function Player({ attachments, message, audioMedia: item }: Props & { attachments: Attachments }) {
  const { colors } = useTheme();
  const window = useWindowDimensions();
  const isOwn = attachments.isOwn(message);
  const state = useAttachment(attachments, message, item);
  // Any entry counts as fetching, also one that stands at 0.
  const isFetching = useStore(attachments.known, ({ downloads }) => downloads[item.id] !== undefined);
  const isOnServer = state.availability === 'server';
  // An empty address becomes undefined too, so the player is handed either a usable string or
  // nothing.
  const address = isOnServer ? undefined : effectiveUrl(item, state, isOwn, false) || undefined;
  const player = useSoundPlayer(slot, address, item.metadata ?? undefined);
  // A voice note goes without a name: the button then says "voice note", and the extra padding of
  // `named` is left out.
  const name = isVoiceNote(item) ? undefined : item.name;
  const ground = isOwn ? colors.fill_tertiary_t : colors.fill_tertiary;

  useEffect(() => {
    if (!isOnServer) return;
    // Set to false by the cleanup, so that a preference which loads after the note has gone, or
    // after its file has arrived, doesn't start a download.
    let isWanted = true;
    void loadMediaAutoDownloadPreference().then((isEnabled) => {
      if (isEnabled && isWanted) void attachments.downloadOnce(message, [item]);
    });
    return () => {
      isWanted = false;
    };
  }, [attachments, message, item, isOnServer]);

  // Comes after the hooks, which must run on each render, also when only the notice is shown.
  if (state.availability === 'missing' || player.isBroken)
    return (
      <View style={[styles.missing, { backgroundColor: colors.fill_quaternary }]}>
        <QueltText FootnoteRegular color={colors.labels_primary}>
          ⚠️ Audio not available
        </QueltText>
      </View>
    );
  // Takes 60% of the window up to WIDEST: a window of 400 gives 240, one of 500 would give 300 and
  // is held at 287.
  return (
    <View style={[styles.note, name && styles.named, { width: Math.min(WIDEST, window.width * 0.6) }]}>
      <SoundControls
        player={player}
        name={name}
        ground={ground}
        button={
          isOnServer && (
            <IconButton
              aria-label={`${offerOf(state.isDamaged)} ${name ?? 'voice note'}`}
              disabled={isFetching}
              onPress={() => void attachments.downloadAllMedia(message, [item])}
              style={[styles.button, { backgroundColor: ground }]}
            >
              {isFetching ? (
                <ActivityIndicator aria-label="Loading" size="small" color={colors.labels_secondary} />
              ) : (
                <Drawing path={mediaPaths.save} width={16} height={16} color={colors.labels_primary} />
              )}
            </IconButton>
          )
        }
      />
      {isOnServer && state.isDamaged && (
        <QueltText aria-hidden Caption1Regular color={colors.labels_secondary}>
          {offerOf(true)}
        </QueltText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  note: { paddingHorizontal: SPACING_4 },
  named: { paddingTop: SPACING_8, paddingLeft: SPACING_8 },
  button: { width: 32, height: 32 },
  missing: { borderRadius: 20, paddingHorizontal: SPACING_12, paddingVertical: SPACING_8, margin: SPACING_4 },
});
