import { create } from 'zustand';
import { LIST_WIDTH, useIsSideBySide } from '@/platform/screen/screen-size';

/** How wide a sheet is where the window is wider. */
export const SHEET_WIDTH = 480;

/** In a wide window sheets stand in the middle and can't be dragged. */
export const useIsCentred = useIsSideBySide;

/** Whether the list of chats stands at the left just now. */
export const useIsListSeen = create(() => ({ isSeen: false }));

/** Beside the list of chats, sheets and questions are centred on the open screen, not on the window. */
export function useSheetPlace() {
  const { isSeen } = useIsListSeen();
  return useIsCentred() && ({ paddingLeft: isSeen ? LIST_WIDTH : 0, justifyContent: 'center' } as const);
}
