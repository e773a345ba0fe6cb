import { StyleSheet, View } from 'react-native';
import { features } from '@/platform/basics/features';
import { alerts } from '@/platform/system/alerts';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { type AttachmentSource, type Picked, pickAttachments } from './pick-attachments';
import { useLocationShare } from './use-location-share';

type Props = {
  /** all, if not given */
  sources?: AttachmentSource[];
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
type Option = { id: AttachmentSource | 'location'; icon: string; label: string };

const files: Option[] = [
  { id: 'capture', icon: 'camera', label: 'Capture Photo' },
  { id: 'video', icon: 'video', label: 'Record Video' },
  { id: 'media', icon: 'image', label: 'Select Photos & Videos' },
  { id: 'files', icon: 'file', label: 'Select Files' },
];
const allOptions: Option[] = [...(features.media ? files : []), { id: 'location', icon: 'location', label: 'Share Current Location' }];

/** All that can be sent along. */
export function AttachmentChoices({ sources, allowMultiSelection, onMediaSelected, onClose, onPlaceSent, rowHeight, ...place }: Props) {
  const { colors } = useTheme();
  const { isEnabled, handleShareCurrentLocation } = useLocationShare(onPlaceSent);
  const options = sources ? allOptions.filter(({ id }) => id === 'location' || sources.includes(id)) : allOptions;

  const sharePlace = () => {
    if (!isEnabled) return alerts.show('Cannot Share Location', 'Please select a conversation first.');
    if (place.isLocating) return;
    place.setLocating(true);
    void handleShareCurrentLocation().finally(() => place.setLocating(false));
  };
  const choose = (source: Option['id']) => {
    onClose();
    if (source === 'location') sharePlace();
    else void pickAttachments(source, allowMultiSelection).then((picked) => picked.files.length && onMediaSelected?.(picked));
  };

  return (
    <View style={styles.list}>
      {options.map(({ id, icon, label }, at) => (
        <ConversationBaseButton
          key={id}
          aria-label={label}
          index={options.length === 1 ? undefined : at === options.length - 1 ? -1 : at}
          leftContent={<AppIconComponent name={icon} size={24} />}
          onPress={() => choose(id)}
          style={[styles.row, { height: rowHeight, backgroundColor: colors.fill_secondary }]}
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
