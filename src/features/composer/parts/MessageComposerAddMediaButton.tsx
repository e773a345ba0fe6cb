/*
 * Renders the round plus button and the bottom sheet it opens, with rows chosen by
 * attachmentOptions. Both states live here and not in the rows: the rows report through
 * setLocating, and the button can go on showing the spinner when the sheet has closed. The code of
 * the rows is a separate chunk, fetched early when the button mounts.
 */
import { useEffect, useState } from 'react';
import { ActivityIndicator, type StyleProp, type ViewStyle } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { whenIdle } from '@/platform/basics/clock';
import { once } from '@/platform/basics/once';
import { keyboard } from '@/platform/screen/keyboard';
import { IconButton } from '@/ui/components/icons/IconButton';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { later } from '@/ui/components/waiting/later';
import { GLYPHS, QueltText, SPACING_6, SPACING_24, useTheme } from '@/ui/design';
import { MessageComposerContext, useMessageComposerContext } from '../message-composer-context';
import { attachmentOptions } from './attachment-options';
import type { AttachmentSource, Picked } from './pick-attachments';

type Props = {
  /** all, if not given */
  sources?: AttachmentSource[];
  /**
   * This and onPlaceSent reach AttachmentChoices through the rest object `on`. A prop added to
   * this type goes there too, unless the button takes it out by name.
   */
  onMediaSelected?: (picked: Picked) => void;
  onPlaceSent?: () => void;
  allowMultiSelection?: boolean;
  size?: number;
  style?: StyleProp<ViewStyle>;
};

/**
 * Used twice, for the early fetch and for drawing. A module that has been imported is kept, so the
 * second call doesn't fetch it again. The early call swallows a failure, since nobody is waiting
 * for it yet.
 */
const load = () => import('../attaching').then((loaded) => loaded.AttachmentChoices);
const AttachmentChoices = later(load);
/** Whoever writes may want to attach something at once, or in a tunnel: the code comes with the first composer. */
const prepareAttaching = once(() => void whenIdle(() => void load().catch(() => {})));

/**
 * Goes to the rows as their height and into the sheet's initial height, so the two can't drift
 * apart.
 */
const ROW = 56;

/** Opens the sheet with all that can be sent along. */
export function MessageComposerAddMediaButton({ sources, allowMultiSelection = true, size = SPACING_24 + SPACING_6, style, ...on }: Props) {
  const context = useMessageComposerContext();
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const [isOpen, setOpen] = useState(false);
  const [isLocating, setLocating] = useState(false);
  // Their number sets the sheet's height: one extra row, a row for each option, one point between
  // neighbours and the bottom inset. Five options over an inset of 34 make 56 + 280 + 4 + 34 =
  // 374.
  const options = attachmentOptions(sources);
  useEffect(prepareAttaching, []);

  return (
    <>
      <IconButton
        aria-label="Add attachment"
        hitSlop={8}
        onPress={() => {
          // With real keys the sheet gives the focus back to the field.
          if (keyboard.isOnScreen) keyboard.dismiss();
          setOpen(true);
        }}
        style={[{ width: size, height: size, backgroundColor: colors.fills_primary }, style]}
      >
        {isLocating ? (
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
        {/* The sheet is drawn outside of the composer. */}
        <MessageComposerContext value={context}>
          <AttachmentChoices
            {...on}
            options={options}
            allowMultiSelection={allowMultiSelection}
            onClose={() => setOpen(false)}
            isLocating={isLocating}
            setLocating={setLocating}
            rowHeight={ROW}
          />
        </MessageComposerContext>
      </BottomSheetModal>
    </>
  );
}
