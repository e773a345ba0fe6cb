/*
 * Draws the voice parts of the composer: the record button, the running time and the list of
 * sounds waiting to be sent. Button and timer keep no state of their own and show what their props
 * say. The list reads the composer's media from the context and deletes through the composer, so
 * it has no copy that could differ from what will be sent.
 */
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import type { ChatMedia } from '@/chat/chat-message';
import { isVoiceNote } from '@/chat/file-types';
import { SoundControls } from '@/features/media/SoundControls';
import { type SoundSlot, useSoundPlayer } from '@/messaging/media/sound-player';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { GLYPHS, QueltText, SPACING_6, SPACING_8, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useMessageComposerContext } from '../message-composer-context';
import { Arriving } from './Arriving';
import { defaultFormatDuration } from './use-audio-recording';

type ButtonProps = {
  isRecording: boolean;
  /**
   * The result is ignored, so an asynchronous handler such as `handlePress` fits; it has to deal
   * with its own failures.
   */
  onPress: () => unknown;
  disabled?: boolean;
  size?: number;
  style?: StyleProp<ViewStyle>;
};

/**
 * `isRecording` switches label, fill and symbol together. The caller's `style` comes last in the
 * list and so wins over the size, the colours and the dimming of a disabled button.
 */
export function MessageComposerAudioButton({ isRecording, onPress, disabled = false, size = SPACING_24 + SPACING_6, style }: ButtonProps) {
  const { colors } = useTheme();
  return (
    <IconButton
      aria-label={isRecording ? 'Stop recording' : 'Record voice note'}
      disabled={disabled}
      hitSlop={8}
      onPress={() => void onPress()}
      style={[
        styles.button,
        {
          width: size,
          height: size,
          borderColor: colors.border_secondary,
          backgroundColor: isRecording ? colors.fill_secondary : colors.fill_primary,
        },
        disabled && { opacity: 0.4 },
        style,
      ]}
    >
      {isRecording ? (
        <View style={[styles.stop, { backgroundColor: colors.colors_red }]} />
      ) : (
        <QueltText SubheadEmphasized color={colors.labels_primary} style={{ pointerEvents: 'none' }}>
          {GLYPHS.waveform.char}
        </QueltText>
      )}
    </IconButton>
  );
}

type TimerProps = {
  /** in seconds */
  duration: number;
  /**
   * The default has no hours: 65 becomes "01:05" and 3600 becomes "60:00".
   */
  formatDuration?: (seconds: number) => string;
};

/**
 * The digits are tabular, all equally wide, so the pill doesn't change its width with each second.
 */
export function MessageComposerRecordingTimer({ duration, formatDuration = defaultFormatDuration }: TimerProps) {
  const { colors } = useTheme();
  return (
    <View role="timer" aria-label="Recording" style={[styles.timer, { backgroundColor: colors.fill_quaternary }]}>
      <View style={[styles.dot, { backgroundColor: colors.colors_red }]} />
      <QueltText FootnoteRegular color={colors.labels_primary} style={{ fontVariant: ['tabular-nums'] }}>
        {formatDuration(duration)}
      </QueltText>
    </View>
  );
}

/**
 * One object for the whole module, so every preview hands the same slot to `useSoundPlayer`, and
 * it survives renders. Created inside `Preview`, it would be a different one for each row.
 */
const slot: SoundSlot = {};

/** Recorded notes and other sounds, to be heard before they are sent. What is seen here is what is sent. */
export function MessageComposerAudioPreview() {
  const { composer } = useMessageComposerContext();
  // Goes by the start of the type: "audio/mp4" is listed, "image/png" is not.
  const notes = composer.media.filter(({ type }) => type.startsWith('audio/'));
  // Without sounds there is no scroll area at all, so no empty space is left in the composer.
  if (!notes.length) return null;
  return (
    <ScrollView keyboardShouldPersistTaps="handled" style={styles.sounds} contentContainerStyle={styles.rows}>
      {notes.map((note) => (
        <Preview key={note.id} note={note} onDelete={() => composer.removeMedia(note.id)} />
      ))}
    </ScrollView>
  );
}

function Preview({ note, onDelete }: { note: ChatMedia; onDelete: () => void }) {
  const { colors } = useTheme();
  // The address and metadata may be null, which is turned into undefined for the player.
  const player = useSoundPlayer(slot, note.url ?? undefined, note.metadata ?? undefined);
  // Voice notes are shown without their file name, and this also selects the label: a file
  // "song.mp3" gets "Remove song.mp3", a note gets "Delete voice note".
  const name = isVoiceNote(note) ? undefined : note.name;
  return (
    <View style={styles.preview}>
      <View style={styles.controls}>
        <SoundControls player={player} name={name} ground={colors.fill_quaternary} />
        <Arriving item={note} style={styles.arriving} />
      </View>
      <IconButton aria-label={name ? `Remove ${name}` : 'Delete voice note'} hitSlop={12} onPress={onDelete}>
        <Drawing path={marks.close} width={20} height={20} color={colors.figure_gray} />
      </IconButton>
    </View>
  );
}

/**
 * The list grows with its rows up to a height of 220 and scrolls from there. `arriving` is taken
 * out of the layout and lies over the top right corner of the controls, so they don't move when it
 * comes or goes.
 */
const styles = StyleSheet.create({
  button: { borderWidth: StyleSheet.hairlineWidth },
  stop: { width: 10, height: 10, borderRadius: 2 },
  timer: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'center',
    gap: SPACING_8,
    paddingHorizontal: SPACING_12,
    paddingVertical: 4,
    borderRadius: 14,
  },
  dot: { width: 8, height: 8, borderRadius: 4 },
  preview: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, paddingHorizontal: SPACING_16, paddingTop: SPACING_12 },
  controls: { flex: 1 },
  sounds: { flexGrow: 0, maxHeight: 220 },
  // The buttons can be pressed a little beyond their bounds, which is nothing to scroll to.
  rows: { overflow: 'hidden' },
  arriving: { position: 'absolute', right: 0, top: 0, paddingHorizontal: SPACING_8 },
});
