import { LIST_WIDTH, useIsSideBySide } from '@/platform/screen/screen-size';

/** How wide a sheet is where the window is wider. */
export const SHEET_WIDTH = 480;

/** In a wide window sheets stand in the middle and can't be dragged. */
export const useIsCentred = useIsSideBySide;

/** Beside the list of chats they are centred on the open screen, not on the window. */
export const useSheetPlace = () => useIsCentred() && ({ paddingLeft: LIST_WIDTH, justifyContent: 'center' } as const);
