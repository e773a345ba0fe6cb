/*
 * Asks for a confirmation before messages are synced from another device, in a dialog laid over
 * the screen. It holds no state of its own: each way out calls onCancel or onStart, and the parent
 * has to unmount it afterwards. The dialog's ref, role and description sit on the outermost view,
 * which holds both the backdrop and the card.
 */
import { useId } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { AboveAll } from '@/platform/screen/above-all';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { useDialog } from '@/ui/components/overlay/use-dialog';
import { QueltText, SPACING_8, SPACING_12, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';

/**
 * The device is a name for display and is put into the text as it comes.
 */
type Props = { device: string; onCancel: () => void; onStart: () => void };

export function SyncConfirmation({ device, onCancel, onStart }: Props) {
  const { colors } = useTheme();
  // The dialog counts as open for as long as it is mounted, hence the constant true. The backdrop
  // and the Cancel button call the same onCancel that is given here.
  const box = useDialog(true, onCancel);
  // Links the dialog to the three pieces of text below, so that assistive technology can take them
  // as one description.
  const textId = useId();
  // The backdrop comes before the card, so the card is drawn over it and a press on the card
  // doesn't cancel. It is left out of the tab order because the Cancel button does the same.
  return (
    <AboveAll>
      <View ref={box} role="alertdialog" aria-modal aria-label="Sync from Device?" aria-describedby={textId} style={styles.layer}>
        <Pressable accessible={false} tabIndex={-1} onPress={onCancel} style={[StyleSheet.absoluteFill, styles.backdrop]} />
        <View style={[styles.card, { backgroundColor: colors.background_grouped_secondary }]}>
          <QueltText role="heading" Title3_Emphasized color={colors.labels_primary} style={styles.text}>
            Sync from Device?
          </QueltText>
          <View id={textId}>
            <QueltText BodyRegular color={colors.labels_secondary} style={styles.text}>
              This will sync all messages from
            </QueltText>
            <QueltText BodyEmphasized color={colors.labels_primary} style={styles.text}>
              {device}
            </QueltText>
            <QueltText BodyRegular color={colors.labels_secondary} style={styles.text}>
              to this device.
            </QueltText>
          </View>
          <View style={styles.buttons}>
            <ActionButton look="second" title="Cancel" onPress={onCancel} style={styles.half} />
            <ActionButton title="Start Sync" onPress={onStart} style={styles.half} />
          </View>
        </View>
      </View>
    </AboveAll>
  );
}

/**
 * The card fills the width up to 400, and flex 1 on both buttons splits their row evenly.
 */
const styles = StyleSheet.create({
  layer: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: SPACING_24 },
  backdrop: { backgroundColor: 'rgba(0, 0, 0, 0.5)' },
  card: { width: '100%', maxWidth: 400, borderRadius: 16, padding: SPACING_24, gap: SPACING_12 },
  text: CENTRED,
  buttons: { flexDirection: 'row', gap: SPACING_12, marginTop: SPACING_8 },
  half: { flex: 1 },
});
