/*
 * A round button opens a modal with a single row, and a press on that row shares the current
 * location. Only the open state is kept here. Permission to share and progress come from
 * useLocationShare, which also does the sending.
 */
import { useState } from 'react';
import { Keyboard, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { IconButton } from '@/ui/components/icons/IconButton';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { BottomContainerModal } from '@/ui/components/sheets/BottomContainerModal';
import { QueltText, SPACING_6, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { useLocationShare } from './use-location-share';

type Props = { size?: number; style?: StyleProp<ViewStyle> };

/** Sends where the person is, for composers without the sheet of all attachments. */
export function MessageComposerLocationButton({ size = SPACING_24 + SPACING_6, style }: Props) {
  const { colors } = useTheme();
  const [isOpen, setOpen] = useState(false);
  const { isEnabled, isLoading, handleShareCurrentLocation } = useLocationShare();
  // Both reasons disable and fade the button, but only loading turns the icon gray. A button that
  // isn't enabled keeps its blue icon at 0.6 opacity.
  const isDisabled = isLoading || !isEnabled;
  return (
    <>
      <IconButton
        aria-label="Share Location"
        disabled={isDisabled}
        hitSlop={8}
        onPress={() => {
          // The keyboard goes down before the modal comes up, so that it doesn't stay over the row
          // to be pressed.
          Keyboard.dismiss();
          setOpen(true);
        }}
        style={[{ width: size, height: size, backgroundColor: colors.fill_message_bubble, opacity: isDisabled ? 0.6 : 1 }, style]}
      >
        <AppIconComponent name="location" size={20} color={isLoading ? colors.figure_gray : colors.primary_blue} />
      </IconButton>
      <BottomContainerModal visible={isOpen} onRequestClose={() => setOpen(false)} headerTitle="Share Location">
        <ConversationBaseButton
          leftContent={<AppIconComponent name="location" size={24} />}
          onPress={() => {
            // The modal closes without waiting for the place to be found and sent. From then on
            // isLoading tells about the progress: it keeps the button disabled until the share has
            // ended, so a second press can't send the place again.
            setOpen(false);
            void handleShareCurrentLocation();
          }}
          style={[styles.row, { backgroundColor: colors.background_tertiary }]}
        >
          <QueltText BodyRegular>Share Current Location</QueltText>
          <QueltText FootnoteRegular color={colors.figure_secondary}>
            Share your current location
          </QueltText>
        </ConversationBaseButton>
      </BottomContainerModal>
    </>
  );
}

const styles = StyleSheet.create({
  row: { gap: SPACING_12, marginHorizontal: SPACING_16, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
