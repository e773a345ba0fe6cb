/*
 * Draws a row of buttons for a conversation, chosen by its type and by whether its contact is
 * saved, both taken from the conversation info context. They all go through the local Button,
 * which draws nothing without a handler. The caller can therefore take away Mute, More or Video
 * Chat by leaving out the callback, while the type decides here which of them are possible at all.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS, type GlyphName, QueltText, SPACING_4, SPACING_8, useTheme } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';

type Action = (() => void) | undefined;
type Props = {
  isMuted?: boolean;
  onSearchPress: () => void;
  onSaveContactPress: () => void;
  /**
   * While true, Save Contact is disabled and shows a spinner in place of its glyph.
   */
  isSavingContact?: boolean;
  /** Buttons without something to do aren't shown. */
  onMutePress?: Action;
  onMorePress?: Action;
  /**
   * Has an effect in groups only; in other conversations the button is left out even if this is
   * given.
   */
  onVideoChatPress?: Action;
};

/** What is done most often with a conversation. */
export function ActionButtons({ isMuted = false, onSearchPress, onSaveContactPress, isSavingContact = false, ...others }: Props) {
  const { conversation, isContactSynced } = useConversationInfoContext();
  const isGroup = conversation.type === 'group';
  // Not simply the opposite of isGroup: a conversation of another type is neither, and gets Mute
  // and Search at most.
  const isDirect = conversation.type === 'direct';
  return (
    <View style={styles.row}>
      {isGroup && <Button glyph="video" label="Video Chat" onPress={others.onVideoChatPress} />}
      <Button glyph={isMuted ? 'bell-slash-fill' : 'bell'} label={isMuted ? 'Muted' : 'Mute'} onPress={others.onMutePress} />
      <Button glyph="magnifying-glass" label="Search" onPress={onSearchPress} />
      {isDirect && !isContactSynced && (
        <Button glyph="contact" label="Save Contact" isBusy={isSavingContact} onPress={onSaveContactPress} />
      )}
      {(isGroup || isDirect) && <Button glyph="ellipsis-1" label="More" onPress={others.onMorePress} />}
    </View>
  );
}

/**
 * A label of more than 8 characters gets 1.5 shares of the width instead of 1. In a direct
 * conversation Mute, Search, Save Contact and More make 1 + 1 + 1.5 + 1 = 4.5 shares, so Save
 * Contact takes about a third of the row.
 */
function Button({ glyph, label, isBusy = false, onPress }: { glyph: GlyphName; label: string; isBusy?: boolean; onPress: Action }) {
  const { colors } = useTheme();
  // Stands below useTheme because hooks must run in the same order on each render, and a mounted
  // button can gain or lose its handler.
  if (!onPress) return null;
  return (
    <Touchable
      activeOpacity={0.6}
      disabled={isBusy}
      onPress={onPress}
      style={[styles.button, label.length > 8 && styles.wide, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <View style={styles.glyph}>
        {isBusy ? (
          <ActivityIndicator aria-label="Loading" size="small" color={colors.blue} />
        ) : (
          <QueltText Title3_Regular aria-hidden color={colors.blue}>
            {GLYPHS[glyph].char}
          </QueltText>
        )}
      </View>
      <QueltText FootnoteRegular numberOfLines={1} color={isBusy ? colors.labels_tertiary : colors.blue}>
        {label}
      </QueltText>
    </Touchable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: SPACING_8 },
  button: {
    flex: 1,
    minWidth: 0,
    minHeight: 64,
    borderRadius: 16,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 2,
    paddingVertical: SPACING_8,
    paddingHorizontal: SPACING_4,
  },
  // A long label needs more than its share of a narrow row.
  wide: { flex: 1.5 },
  glyph: { height: 28, justifyContent: 'center' },
});
