import { StatusBar } from 'react-native';

/** What is known of the choice of appearance before it has been read. */
export const chosenAppearance: string | undefined = undefined;

/** Whether the status bar's clock and signs are dark or light. */
export const setStatusBarContent = (style: 'dark-content' | 'light-content'): void => StatusBar.setBarStyle(style);
