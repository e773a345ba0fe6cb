/*
 * Shows a modal sheet with a few emojis, reports the one that is pressed and asks to be closed. It
 * keeps no state of its own: it is open as long as the parent draws it, so onClose has to make the
 * parent leave it out. The close button, the backdrop, the modal's own close request and a choice
 * all end in that callback.
 */
import { Modal, Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Touchable } from '@/platform/screen/touchable';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { SHEET_WIDTH, useIsCentred, useSheetPlace } from '@/ui/components/overlay/sheet-place';
import { useDialog } from '@/ui/components/overlay/use-dialog';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MivraText } from '@/ui/design/typography/MivraText';
import { QUICK_EMOJIS } from '../lifted/FloatingEmojiPicker';

/**
 * There is no flag for being visible, since mounting opens the sheet. A caller's quickReactions
 * replace the default ones and aren't cut to six.
 */
type Props = { onClose: () => void; onSelectEmoji: (emoji: string) => void; quickReactions?: string[] };

/** A sheet with reactions to choose from. */
export const ReactionPicker = (props: Props) => (
  <Modal transparent visible statusBarTranslucent animationType="slide" onRequestClose={props.onClose}>
    <Sheet {...props} />
  </Modal>
);

/**
 * A component of its own inside the Modal, so that its hooks start and end with the modal's
 * content. Without quickReactions it offers the first six of QUICK_EMOJIS.
 */
function Sheet({ onClose, onSelectEmoji, quickReactions = QUICK_EMOJIS.slice(0, 6) }: Props) {
  const { colors } = useTheme();
  // Bounds the sheet: in a window 800 high it is at least 400 and at most 640 high.
  const { height } = useWindowDimensions();
  // Used as padding inside the sheet, so that its background reaches the lower edge while the
  // emojis stay clear of the system's bar.
  const { bottom } = useSafeAreaInsets();
  const box = useDialog(true, onClose);
  // A centred sheet gets four round corners. Otherwise it stands on the lower edge, and only the
  // upper two are round.
  const isCentred = useIsCentred();
  // The backdrop comes before the sheet and so lies under it: a press on the sheet doesn't close
  // it. It is kept from screen readers and the tab order, as the close button does the same for
  // them.
  return (
    <View ref={box} aria-label="Add Reaction" style={[styles.layer, useSheetPlace()]}>
      <Pressable accessible={false} tabIndex={-1} onPress={onClose} style={[StyleSheet.absoluteFill, styles.backdrop]} />
      <View
        style={[
          styles.sheet,
          { backgroundColor: colors.fill_primary, paddingBottom: bottom, minHeight: height * 0.5, maxHeight: height * 0.8 },
          isCentred && styles.whole,
        ]}
      >
        <View style={[styles.head, { borderBottomColor: colors.border_secondary }]}>
          <MivraText role="heading" color={colors.figure_gray} style={styles.title}>
            Add Reaction
          </MivraText>
          <IconButton aria-label="Close" hitSlop={10} onPress={onClose}>
            <Drawing path={marks.close} width={22} height={22} color={colors.figure_gray} />
          </IconButton>
        </View>
        <MivraText Body_strong color={colors.figure_gray} style={styles.heading}>
          Quick Reactions
        </MivraText>
        <View style={styles.strip}>
          {quickReactions.map((emoji) => (
            <Touchable
              key={emoji}
              aria-label={`React with ${emoji}`}
              onPress={() => {
                // One press makes one choice, and the sheet closes without waiting for a result.
                // From MessageReactions the handler is a toggle, so choosing an emoji one has
                // already given takes it back.
                onSelectEmoji(emoji);
                onClose();
              }}
              style={[styles.button, { backgroundColor: colors.fill_tertiary }]}
            >
              <MivraText style={styles.emoji}>{emoji}</MivraText>
            </Touchable>
          ))}
        </View>
      </View>
    </View>
  );
}

/**
 * Six buttons of 50 take 300. In a sheet 390 wide, 358 are left inside the padding, and
 * space-evenly shares the other 58 among seven gaps of about 8.
 */
const styles = StyleSheet.create({
  layer: { flex: 1, justifyContent: 'flex-end', alignItems: 'center' },
  backdrop: { backgroundColor: 'rgba(0, 0, 0, 0.5)' },
  sheet: { width: '100%', maxWidth: SHEET_WIDTH, borderTopLeftRadius: 20, borderTopRightRadius: 20 },
  whole: { borderRadius: 20 },
  head: { flexDirection: 'row', alignItems: 'center', padding: 16, borderBottomWidth: 1 },
  title: { flex: 1, fontSize: 18, lineHeight: 24, fontFamily: 'Quelt-Medium' },
  heading: { paddingHorizontal: 16, paddingTop: 16, paddingBottom: 12 },
  strip: { flexDirection: 'row', justifyContent: 'space-evenly', paddingHorizontal: 16, paddingBottom: 16 },
  button: { width: 50, height: 50, borderRadius: 25, alignItems: 'center', justifyContent: 'center' },
  emoji: { fontSize: 24, lineHeight: 32 },
});
