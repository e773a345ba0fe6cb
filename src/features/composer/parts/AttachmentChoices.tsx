/*
 * Lists the ways to attach something and starts the chosen one. Each choice first calls `onClose`;
 * then the location goes through `useLocationShare`, and everything else through
 * `pickAttachments`, whose files are handed to `onMediaSelected`. Whether a location is being sent
 * is held by the parent.
 */
import { StyleSheet, View } from 'react-native';
import { alerts } from '@/platform/system/alerts';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { ConversationBaseButton, placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import type { AttachmentOption } from './attachment-options';
import { type Picked, pickAttachments } from './pick-attachments';
import { useLocationShare } from './use-location-share';

type Props = {
  options: AttachmentOption[];
  allowMultiSelection: boolean;
  onMediaSelected?: (picked: Picked) => void;
  /** Something was chosen. */
  onClose: () => void;
  /** The place is being looked for, and sent; that takes a while, and nobody wants to send it twice. */
  isLocating: boolean;
  setLocating: (isLocating: boolean) => void;
  onPlaceSent?: () => void;
  rowHeight: number;
};
/** All that can be sent along. */
export function AttachmentChoices({ options, allowMultiSelection, onMediaSelected, onClose, onPlaceSent, rowHeight, ...place }: Props) {
  const { colors } = useTheme();
  const { isEnabled, handleShareCurrentLocation } = useLocationShare(onPlaceSent);

  // Stops with an alert when sharing isn't enabled, and silently when a location is already under
  // way.
  const sharePlace = () => {
    if (!isEnabled) return alerts.show('Cannot Share Location', 'Please select a conversation first.');
    if (place.isLocating) return;
    place.setLocating(true);
    // `finally` also runs after a failure, so the lock is released and the location can be tried
    // again.
    void handleShareCurrentLocation().finally(() => place.setLocating(false));
  };
  const choose = (source: AttachmentOption['id']) => {
    onClose();
    // A location is sent from here and never reaches `onMediaSelected`. For the other sources, a
    // pick that ends with no files has a length of 0, and the callback isn't called.
    if (source === 'location') sharePlace();
    else void pickAttachments(source, allowMultiSelection).then((picked) => picked.files.length && onMediaSelected?.(picked));
  };

  return (
    <View style={styles.list}>
      {options.map(({ id, icon, label }, at) => (
        <ConversationBaseButton
          key={id}
          aria-label={label}
          index={placeAmong(at, options.length)}
          leftContent={<AppIconComponent name={icon} size={24} />}
          onPress={() => choose(id)}
          style={[styles.row, { height: rowHeight, backgroundColor: colors.background_grouped_secondary }]}
        >
          <QueltText BodyRegular color={colors.labels_primary}>
            {label}
          </QueltText>
        </ConversationBaseButton>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { gap: 1, paddingHorizontal: SPACING_16 },
  row: { paddingHorizontal: SPACING_16, paddingVertical: 0, gap: SPACING_12 },
});
