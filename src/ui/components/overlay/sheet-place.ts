import { LIST_WIDTH, useIsSideBySide } from '@/platform/screen/screen-size';

/** How wide a sheet is where the window is wider. */
export const SHEET_WIDTH = 480;

/** Sheets stand over what is open, not across the border to the list beside it. */
export const useSheetPlace = () => useIsSideBySide() && { paddingLeft: LIST_WIDTH };
