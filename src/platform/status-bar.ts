import { StatusBar } from 'react-native';

/** Whether the status bar's clock and signs are dark or light. */
export const setStatusBarContent = (style: 'dark-content' | 'light-content'): void => StatusBar.setBarStyle(style);
