import { useState } from 'react';
import { ActivityIndicator, Keyboard, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { features } from '@/platform/basics/features';
import { alerts } from '@/platform/system/alerts';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { IconButton } from '@/ui/components/icons/IconButton';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { GLYPHS, QueltText, SPACING_6, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { type AttachmentSource, type Picked, pickAttachments } from './pick-attachments';
import { useLocationShare } from './use-location-share';

type Props = {
  /** all, if not given */
  sources?: AttachmentSource[];
  onMediaSelected?: (picked: Picked) => void;
  onPlaceSent?: () => void;
  allowMultiSelection?: boolean;
  size?: number;
  style?: StyleProp<ViewStyle>;
};
type Option = { id: AttachmentSource | 'location'; icon: string; label: string };

const files: Option[] = [
  { id: 'capture', icon: 'camera', label: 'Capture Photo' },
  { id: 'video', icon: 'video', label: 'Record Video' },
  { id: 'media', icon: 'image', label: 'Select Photos & Videos' },
  { id: 'files', icon: 'file', label: 'Select Files' },
];
const allOptions: Option[] = [...(features.media ? files : []), { id: 'location', icon: 'location', label: 'Share Current Location' }];

const ROW = 56;

/** Opens the sheet with all that can be sent along. */
export function MessageComposerAddMediaButton({
  sources,
  onMediaSelected,
  onPlaceSent,
  allowMultiSelection = true,
  size = SPACING_24 + SPACING_6,
  style,
}: Props) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const [isOpen, setOpen] = useState(false);
  const place = useLocationShare(onPlaceSent);
  const options = sources ? allOptions.filter(({ id }) => id === 'location' || sources.includes(id)) : allOptions;

  const choose = (source: Option['id']) => {
    setOpen(false);
    if (source === 'location') {
      if (place.isEnabled) void place.handleShareCurrentLocation();
      else alerts.show('Cannot Share Location', 'Please select a conversation first.');
      return;
    }
    void pickAttachments(source, allowMultiSelection).then((picked) => picked.files.length && onMediaSelected?.(picked));
  };

  return (
    <>
      <IconButton
        aria-label="Add attachment"
        hitSlop={8}
        onPress={() => {
          Keyboard.dismiss();
          setOpen(true);
        }}
        style={[{ width: size, height: size, backgroundColor: colors.fills_primary }, style]}
      >
        {place.isLoading ? (
          <ActivityIndicator aria-label="Finding your location" size="small" color={colors.labels_primary} />
        ) : (
          <QueltText SubheadEmphasized color={colors.labels_primary} style={{ pointerEvents: 'none' }}>
            {GLYPHS['plus.1'].char}
          </QueltText>
        )}
      </IconButton>
      <BottomSheetModal
        label="Add attachment"
        visible={isOpen}
        onClose={() => setOpen(false)}
        isRenderBackdrop
        enableContentPanningGesture={false}
        enableDynamicSizing={false}
        animationDuration={100}
        initialHeight={ROW + ROW * options.length + options.length - 1 + bottom}
        backgroundStyle={{ backgroundColor: colors.background_grouped_primary }}
      >
        <View style={styles.list}>
          {options.map(({ id, icon, label }, at) => (
            <ConversationBaseButton
              key={id}
              aria-label={label}
              index={options.length === 1 ? undefined : at === options.length - 1 ? -1 : at}
              leftContent={<AppIconComponent name={icon} size={24} />}
              onPress={() => choose(id)}
              style={[styles.row, { backgroundColor: colors.fill_secondary }]}
            >
              <QueltText BodyRegular color={colors.labels_primary}>
                {label}
              </QueltText>
            </ConversationBaseButton>
          ))}
        </View>
      </BottomSheetModal>
    </>
  );
}

const styles = StyleSheet.create({
  list: { gap: 1, paddingHorizontal: SPACING_16 },
  row: { height: ROW, paddingHorizontal: SPACING_16, paddingVertical: 0, gap: SPACING_12 },
});
