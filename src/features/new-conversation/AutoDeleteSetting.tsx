/*
 * Joins a row that the caller draws to the auto-delete sheet and the settings of the new group.
 * The stored duration goes out as a label, `choose` opens the sheet, and the option pressed there
 * is written back, which gives the row its new label.
 */
import { type ReactNode, useState } from 'react';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { AutoDeleteModal, autoDeleteLabel } from './AutoDeleteModal';
import { useNewConversationSettings } from './use-new-conversation-settings';

type Props = { children: (label: string, choose: () => void) => ReactNode };

/** The new group's auto-delete time: `children` draws the row that shows it and opens the choice. */
export function AutoDeleteSetting({ children }: Props) {
  const { settings, change } = useNewConversationSettings();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      {children(autoDeleteLabel(settings.autoDeleteDuration), () => setOpen(true))}
      <BottomSheetModal
        visible={isOpen}
        onClose={() => setOpen(false)}
        headerTitle="Auto Delete Messages"
        isRenderBackdrop
        enableDynamicSizing={false}
        enableContentPanningGesture={false}
        animationDuration={100}
      >
        <AutoDeleteModal
          selectedAutoDeleteOption={settings.autoDeleteDuration}
          onSelectOption={({ value }) => {
            // The list in the sheet doesn't close anything itself. Without the second call the
            // sheet would stay open over the row that already shows the new time.
            change({ autoDeleteDuration: value });
            setOpen(false);
          }}
        />
      </BottomSheetModal>
    </>
  );
}
