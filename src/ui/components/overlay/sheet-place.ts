import { LIST_WIDTH, useIsSideBySide } from '@/platform/screen/screen-size';

/** How wide a sheet is where the window is wider. */
export const SHEET_WIDTH = 480;

/** In a wide window no thumb waits at the lower edge: sheets stand in the middle there, and nobody pulls them. */
export const useIsCentred = useIsSideBySide;

/** They stand over what is open, not across the border to the list beside it. */
export const useSheetPlace = () => useIsCentred() && ({ paddingLeft: LIST_WIDTH, justifyContent: 'center' } as const);
