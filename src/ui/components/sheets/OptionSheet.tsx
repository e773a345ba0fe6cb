import type { ReactNode } from 'react';
import { BottomSheetModal } from './BottomSheetModal';

type Props = { title: string; visible: boolean; onClose: () => void; initialHeight?: number; children: ReactNode };

/** A sheet with a list of options, which scrolls by itself. */
export const OptionSheet = ({ title, ...props }: Props) => (
  <BottomSheetModal
    {...props}
    headerTitle={title}
    isRenderBackdrop
    enableDynamicSizing={false}
    enableContentPanningGesture={false}
    animationDuration={100}
  />
);
